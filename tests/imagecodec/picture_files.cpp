/*
 * Draws a recorded picture from its handle, from an open file or through a data procedure, and
 * compares the pixels with an ordinary drawing. The fixture records the picture, writes it to a
 * file behind 512 bytes of filler, and keeps the handle, the bytes and the open reference for the
 * test. Drawing goes to the current port, and making a PaintedWorld makes it current, so the order
 * in which worlds are made decides where a call draws. Other tests let memory run short, stop the
 * work from a progress procedure, or trim and shrink the picture.
 */
#include "kinemo/picture_files.h"

#include <cstring>
#include <optional>
#include <string>

#include "descriptions.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/owned_world.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"
#include "kinemo/errors.h"
#include "kinemo/kinemo.h"
#include "painted_world.h"
#include "tests/support/host_folder.h"

namespace {

// Top, left, bottom, right: 100 rows of 120 columns, so the last pixel is at h 119, v 99.
constexpr Rect page{0, 0, 100, 120};

// Shapes, text, and images: plain, enlarged and compressed.
class PictureFiles : public ::testing::Test {
 protected:
  PictureFiles() {
    const PaintedWorld image({0, 0, 90, 100});
    const TestDescription description;
    std::string data(100000, '\0');
    EXPECT_EQ(CompressImage(image.pixels(), nullptr, 1024, 'rle ', description, data.data()), noErr);
    PixMap record{};
    SetCompressedPixMapInfo(&record, description, data.data(), 0, nullptr, nullptr);

    // Made after the image, so that this world is current while the picture is open.
    const PaintedWorld port(page, 32, false);
    picture = OpenPicture(&page);
    constexpr Rect box{5, 5, 30, 40}, part{3, 3, 23, 24}, enlarged{40, 2, 97, 70}, oval{60, 80, 95, 118};
    PaintRect(&box);
    CopyBits(*image.pixels(), *port.pixels(), &part, &enlarged, copyMode, nullptr);
    // 0x8000 is one half in 16.16 fixed point. Scaling comes first, or the move would be halved
    // too: the point h 100, v 90 goes to 50 + 65 = 115 and 45 + 4 = 49, which is still on the
    // page.
    MatrixRecord matrix = identityMatrix;
    ScaleMatrix(&matrix, 0x8000, 0x8000, 0, 0);
    TranslateMatrix(&matrix, 65 * 0x10000, 4 * 0x10000);
    StdPix(&record, &record.bounds, &matrix, copyMode, nullptr, nullptr, nullptr, 0);
    PaintOval(&oval);
    MoveTo(1, 99);
    LineTo(110, 1);
    LineTo(119, 50);
    FrameOval(&box);
    DrawText("Text", 0, 4);
    ClosePicture();

    const std::string path = scratchFolder() / "picture";
    FSSpec file;
    NativePathNameToFSSpec(path.c_str(), &file);  // there is none yet
    // A picture file starts with 512 bytes that do not belong to the picture. As they are not zero
    // here, a reader that took them for picture data would stumble.
    bytes = std::string(512, 'x');
    const auto handle = reinterpret_cast<Handle>(picture);
    bytes.append(*handle, static_cast<std::size_t>(GetHandleSize(handle)));
    EXPECT_EQ(FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false), noErr);
    EXPECT_EQ(FSpOpenDF(&file, openForReading, &reference), noErr);
  }
  // The fixture owns both, so a test must neither close the reference nor dispose of the picture.
  ~PictureFiles() override {
    FSCloseFork(reference);
    KillPicture(picture);
  }

  PicHandle picture;
  std::string bytes;  // of the file
  std::int16_t reference = 0;
};

// Compares colours exactly, over the page and not over the bounds of the worlds, so both worlds
// must cover the page. With a region, pixels outside it are not counted.
int differences(const PaintedWorld& a, const PaintedWorld& b, RgnHandle within = nullptr) {
  int count = 0;
  for (std::int16_t v = 0; v < page.bottom; ++v) {
    for (std::int16_t h = 0; h < page.right; ++h) {
      count += (!within || PtInRgn({v, h}, within)) && !(a.at(h, v) == b.at(h, v));
    }
  }
  return count;
}

}  // namespace

// Grevel itself cannot draw there.
TEST_F(PictureFiles, AreDrawnIntoWorldsOfEveryFormat) {
  const OwnedRgn part(NewRgn());
  // The order is left, top, right, bottom, unlike that of a Rect: columns 10 to 100, rows 10 to
  // 90.
  SetRectRgn(part.get(), 10, 10, 100, 90);
  for (const RgnHandle mask : {RgnHandle{nullptr}, part.get()}) {
    const PaintedWorld expected(page);
    ASSERT_EQ(DrawTrimmedPictureFile(reference, &page, mask, ditherAsRecorded, nullptr), noErr);
    for (const OSType format : {OSType{'BGRA'}, OSType{'b48r'}}) {
      GWorldPtr made = nullptr;
      ASSERT_EQ(KMNewGWorld(&made, format, &page, nullptr, nullptr, 0), noErr);
      const OwnedWorld world(made);
      // Lends its background to the new world and takes the drawing back afterwards. Thus pixels
      // that the mask keeps untouched must match as well.
      const PaintedWorld shown(page);
      CodecCopyBits(*shown.pixels(), *GetPortPixMap(made), &page, &page, copyMode, nullptr);
      // Making the world above has changed the current port, so it is set again before drawing.
      SetGWorld(made, nullptr);
      EXPECT_EQ(DrawTrimmedPictureFile(reference, &page, mask, ditherAsRecorded, nullptr), noErr);
      CodecCopyBits(*GetPortPixMap(made), *shown.pixels(), &page, &page, copyMode, nullptr);
      EXPECT_EQ(differences(shown, expected), 0) << std::hex << format;
    }
  }
}

TEST_F(PictureFiles, AreDrawnAlsoWhereMemoryIsShort) {
  Rect frame;
  RecordingParameters header;
  ASSERT_EQ(GetPictureFileHeader(reference, &frame, &header), noErr);
  EXPECT_EQ(frame, page);
  // 72 dots per inch in 16.16 fixed point.
  EXPECT_EQ(header.hRes, 72 << 16);
  EXPECT_EQ(GetPictureFileHeader(reference, nullptr, nullptr), paramErr);

  const PaintedWorld expected(page, 32, false);
  DrawPicture(picture, &page);
  // Serves the bytes of the file in three ways. A place with a count of zero asks for the length
  // and rewinds, which lets one record serve several drawings; a place with a count copies; no
  // place skips. The position is static because a lambda that becomes a plain function pointer
  // cannot capture.
  const ICMDataProcRecord fromMemory{[](Word place, Word count, Word refCon) -> ComponentResult {
                                       static std::size_t position;
                                       const std::string& all = *refCon.to<const std::string*>();
                                       auto* argument = place.to<PictureDataArgument*>();
                                       const auto size = count.to<std::size_t>();
                                       if (argument && size == 0) {
                                         argument->length = static_cast<Size>(all.size());
                                         position = 0;
                                         return noErr;
                                       }
                                       if (argument) std::memcpy(argument->to, all.data() + position, size);
                                       position += size;
                                       return noErr;
                                     },
                                     &bytes};
  // The first request is for all of the picture. Without it the picture is read while it is drawn.
  for (const auto& [from, failure] :
       {std::pair{reference, 0}, {reference, 1}, {std::int16_t{0}, 0}, {std::int16_t{0}, 1}}) {
    const PaintedWorld result(page, 32, false);
    std::optional<MemoryFailure> isShort;
    // Starts after the world is made, so that the first request counted is one of the drawing.
    if (failure) isShort.emplace(failure);
    SetFPos(reference, fromStart, 77);
    EXPECT_EQ(kmDoDrawPictureFile(nullptr, from, &page, ditherAsRecorded, nullptr, &fromMemory), noErr);
    isShort.reset();
    EXPECT_EQ(differences(expected, result), 0) << from << failure;
    std::int64_t mark = 0;
    GetFPos(reference, &mark);
    // Reading in one piece leaves the mark at the end of the file. Reading during the drawing puts
    // it back to 77, and the procedure does not touch the file at all.
    EXPECT_EQ(mark, failure || !from ? 77 : static_cast<std::int64_t>(bytes.size()));
    EXPECT_EQ(GetPortProcs(result), nullptr);
  }
  // 512 + 9 bytes: one less than the ten that a picture needs for its size and frame.
  bytes.resize(521);
  EXPECT_EQ(kmDoDrawPictureFile(nullptr, 0, &page, ditherAsRecorded, nullptr, &fromMemory), paramErr);
}

TEST_F(PictureFiles, ReportProgressThatTakesLongAndStop) {
  static StoppedClock* clock;
  StoppedClock stopped;
  clock = &stopped;
  struct Client {
    int stopsAt;
    std::string messages;
  };
  const auto draw = [&](Client& client) {
    const ICMProgressProcRecord progress{[](Word message, Word, Word refCon) -> ComponentResult {
                                           Client& told = *refCon.to<Client*>();
                                           told.messages += static_cast<char>('0' + message.to<int>());
                                           // True, which is 1, asks to stop. The count is at least
                                           // 1 here, so a client with stopsAt 0 goes on to the
                                           // end.
                                           return static_cast<int>(told.messages.size()) == told.stopsAt;
                                         },
                                         &client};
    // Every shape takes three seconds.
    const PaintedWorld port(page, 32, false);
    GVProcs procedures;
    SetStdCProcs(&procedures);
    // Moves the clock instead of drawing, so the time that passes does not depend on the machine.
    procedures.rect = [](std::int8_t, const Rect*) { clock->advance(3); };
    procedures.oval = procedures.rect;
    SetPortProcs(port, &procedures);
    const OSErr error = kmDoDrawPictureFile(picture, 0, &page, ditherAsRecorded, &progress, nullptr);
    // The drawing may put its own procedures in front, but has to give back those it found.
    EXPECT_EQ(GetPortProcs(port), &procedures);
    SetPortProcs(port, nullptr);
    return error;
  };
  Client patient{0, {}}, impatient{1, {}};
  EXPECT_EQ(draw(patient), noErr);
  // Opened, two updates, closed.
  EXPECT_EQ(patient.messages, "0112");
  EXPECT_EQ(draw(impatient), codecAborted);
  // Stopped at the first message, yet the closing one still arrives, so a client can rely on it to
  // clean up.
  EXPECT_EQ(impatient.messages, "02");
  clock = nullptr;
}

TEST_F(PictureFiles, AreTrimmedToAMask) {
  const OwnedRgn mask(NewRgn()), other(NewRgn());
  for (const Rect& area : {Rect{10, 30, 61, 95}, Rect{43, 11, 58, 33}, Rect{0, 100, 30, 120}}) {
    RectRgn(mask.get(), &area);
    // Lies within the second area only: rows 50 to 55 of 43 to 58, columns 20 to 25 of 11 to 33.
    // There the mask is no longer a rectangle; the other two areas stay as they are.
    constexpr Rect hole{50, 20, 55, 25};
    RectRgn(other.get(), &hole);
    DiffRgn(mask.get(), other.get(), mask.get());
    const PaintedWorld expected(page, 32, false);
    SetClip(mask.get());
    DrawPicture(picture, &page);
    for (const bool fromFile : {false, true}) {
      const PaintedWorld result(page, 32, false);
      EXPECT_EQ(fromFile ? DrawTrimmedPictureFile(reference, &page, mask.get(), ditherAsRecorded, nullptr)
                         : DrawTrimmedPicture(picture, &page, mask.get(), ditherAsRecorded, nullptr),
                noErr);
      EXPECT_EQ(differences(expected, result), 0);
      EXPECT_EQ(GetPortProcs(result), nullptr);
      PaintRect(&page);  // the clip is open again
      // None of the masks contains this corner, so it turns black only if the trimming has left no
      // clip behind.
      EXPECT_EQ(result.at(119, 99), (RGBColor{0, 0, 0}));
    }
  }
  EXPECT_EQ(DrawTrimmedPicture(nullptr, &page, mask.get(), ditherAsRecorded, nullptr), paramErr);
}

TEST_F(PictureFiles, HaveThumbnails) {
  const auto thumbnail = reinterpret_cast<PicHandle>(NewHandle(0));
  const PaintedWorld image({10, 20, 110, 220}), narrow({0, 0, 4, 2000}), indexed({0, 0, 30, 50}, 1);
  // Answers an empty frame after an error, so that a handle without a picture is not read.
  const auto frameOf = [&](OSErr error) {
    EXPECT_EQ(error, noErr);
    return error == noErr ? Rect((**thumbnail).frame) : Rect{};
  };
  const auto isCompressed = [&] {
    const auto handle = reinterpret_cast<Handle>(thumbnail);
    const std::string all(*handle, static_cast<std::size_t>(GetHandleSize(handle)));
    return all.find("rpza") != all.npos;
  };
  // The longer side becomes 80: 200 columns shrink by 2.5, and 100 rows become 40.
  EXPECT_EQ(frameOf(MakeThumbnailFromPixMap(image.pixels(), nullptr, 0, thumbnail, nullptr)),
            (Rect{0, 0, 40, 80}));
  EXPECT_TRUE(isCompressed());
  const PaintedWorld shown({0, 0, 40, 80}, 32, false);
  constexpr Rect all{0, 0, 40, 80};
  DrawPicture(thumbnail, &all);
  EXPECT_EQ(GVError(), noErr);
  // Pixel 1, 1 lies 2.5 pixels into the image, whose corner is at h 20, v 10: hence 22, 12.
  // Shrinking and compression both change colours, so the sum of the differences has some room.
  const RGBColor a = shown.at(1, 1), b = image.at(22, 12);
  EXPECT_LT(std::abs(a.red - b.red) + std::abs(a.green - b.green) + std::abs(a.blue - b.blue), 0x2000);

  // 4 rows divided by 25 would be none; a side is at least 1.
  EXPECT_EQ(frameOf(MakeThumbnailFromPixMap(narrow.pixels(), nullptr, 36, thumbnail, nullptr)),
            (Rect{0, 0, 1, 80}));
  EXPECT_FALSE(isCompressed());
  // Both sides are below 80 already, and nothing is enlarged.
  EXPECT_EQ(frameOf(MakeThumbnailFromPixMap(indexed.pixels(), nullptr, 0, thumbnail, nullptr)),
            (Rect{0, 0, 30, 50}));
  EXPECT_FALSE(isCompressed());
  SetFPos(reference, fromStart, 5);
  // 120 columns become 80, and 100 * 80 / 120 = 66.7 rows are rounded to 67. The mark of the file
  // is put back to 5.
  EXPECT_EQ(frameOf(MakeThumbnailFromPictureFile(reference, 0, thumbnail, nullptr)), (Rect{0, 0, 67, 80}));
  EXPECT_TRUE(isCompressed());
  std::int64_t mark = 0;
  EXPECT_EQ(GetFPos(reference, &mark), noErr);
  EXPECT_EQ(mark, 5);
  EXPECT_EQ(frameOf(MakeThumbnailFromPicture(picture, 2, thumbnail, nullptr)), (Rect{0, 0, 67, 80}));
  EXPECT_FALSE(isCompressed());
  EXPECT_EQ(MakeThumbnailFromPicture(picture, 3, thumbnail, nullptr), paramErr);
  {
    const MemoryFailure forItsColors(1);
    EXPECT_EQ(MakeThumbnailFromPicture(picture, 36, thumbnail, nullptr), memFullErr);
  }
  const ICMProgressProcRecord stop{[](Word, Word, Word) -> ComponentResult { return 1; }, 0};
  EXPECT_EQ(MakeThumbnailFromPicture(picture, 1, thumbnail, &stop), codecAborted);
  // The three failures before this have left the last good thumbnail in the handle.
  EXPECT_EQ(Rect((**thumbnail).frame), (Rect{0, 0, 67, 80}));
  KillPicture(thumbnail);
}

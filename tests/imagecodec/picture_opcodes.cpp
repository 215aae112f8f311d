/*
 * Records calls of StdPix into pictures, plays them back, and compares the result with the same
 * call drawn directly. Other tests look into the recorded bytes, change single numbers in them and
 * play the result, expecting an error or a harmless drawing. The last ones let requests for memory
 * fail in turn and read the data of an opcode through a small buffer. As drawing goes to the
 * current port, and a new PaintedWorld becomes current, SetGWorld is needed where another world
 * was made in between.
 */
#include <cstring>
#include <optional>
#include <string>

#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/picture_opcodes/streamed_data.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/single_images.h"
#include "recorded_picture.h"

namespace {

// The image has 33 rows of 50 columns; enlarged by 1.5 it still fits the page with 49.5 by 75.
constexpr Rect bounds{0, 0, 33, 50}, page{0, 0, 80, 80};

// A quarter turn sends h, v to -v, h, which is left of the page. The move by 60 and 5 brings the
// image back, to columns 27 to 60 and rows 5 to 55. It must come after the turn, or it would be
// turned as well.
MatrixRecord turned() {
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 90 * 0x10000, 0, 0);
  TranslateMatrix(&matrix, 60 * 0x10000, 5 * 0x10000);
  return matrix;
}

}  // namespace

TEST(PictureOpcodes, DrawAgainWhatWasDrawn) {
  MatrixRecord larger = identityMatrix;
  ScaleMatrix(&larger, 0x18000, 0x18000, 0, 0);
  const MatrixRecord matrices[] = {identityMatrix, larger, turned()};
  // Members left out in a case are false.
  const struct {
    OSType type;  // 0: plain pixels
    std::int16_t depth;
    bool hasMatte, hasMask;
  } cases[] = {{0, 1},
               {0, 8},
               {0, 16},
               {0, 32},
               {0, 32, true},
               {0, 8, false, true},
               {'rle ', 1},
               {'smc ', 8},
               {'rpza', 16},
               {'rle ', 32},
               {'rle ', 32, true},
               {'rle ', 32, false, true},
               {'raw ', 32, true, true}};
  for (const auto& [type, depth, hasMatte, hasMask] : cases) {
    const PaintedWorld original(bounds, depth), matte(bounds, 8, false);
    constexpr Rect dark{3, 5, 30, 31}, shown{10, 10, 50, 40};
    // The matte was made last and is current, so the dark box goes there and not into the image.
    PaintRect(&dark);
    const OwnedRgn mask(NewRgn());
    RectRgn(mask.get(), &shown);
    std::optional<Image> image;
    // Stays empty for plain pixels; the drawing below then takes those of the original.
    if (type) image.emplace(original, type);
    for (const MatrixRecord& matrix : matrices) {
      // The names from the structured binding are captured by copies, as C++17 does not let a
      // lambda capture them directly.
      const auto draw = [&, hasMask = hasMask, hasMatte = hasMatte] {
        StdPix(image ? &image->record : *original.pixels(), &bounds, &matrix, copyMode,
               hasMask ? mask.get() : nullptr, hasMatte ? *matte.pixels() : nullptr,
               hasMatte ? &bounds : nullptr, 0);
      };
      SCOPED_TRACE(testing::Message() << "type " << type << " depth " << depth << " matte " << hasMatte
                                      << " mask " << hasMask << " matrix " << GetMatrixType(&matrix));
      const Recorded picture(draw, page);
      const PaintedWorld expected(page, 32, false);
      draw();
      EXPECT_EQ(GVError(), noErr);
      const PaintedWorld result(page, 32, false), blank(page, 32, false);
      // The blank world was made last and would take the drawing otherwise.
      SetGWorld(result, nullptr);
      DrawPicture(picture, &page);
      EXPECT_EQ(GVError(), noErr);
      // Guards the comparison below: two worlds that both stayed empty would be equal too.
      EXPECT_GT(differences(expected, blank, page), 200);
      EXPECT_EQ(differences(expected, result, page), 0);
    }
  }
}

TEST(PictureOpcodes, KeepTheClipAndTheColoursOfEachImage) {
  const PaintedWorld original(bounds, 1);
  const Image image(original, 'rle ');
  const auto draw = [&] {
    // The first two overlap in rows 5 to 10 and columns 10 to 20, so the order of the images shows
    // too. Clip and colour belong to the port and not to the image; a recording that missed a
    // change would draw with the wrong ones.
    constexpr Rect clips[] = {{0, 0, 10, 20}, {5, 10, 30, 50}, {20, 0, 33, 9}};
    constexpr RGBColor colors[] = {{0xFFFF, 0, 0}, {0, 0xFFFF, 0}, {0, 0, 0xFFFF}};
    for (int i = 0; i < 3; ++i) {
      ClipRect(&clips[i]);
      RGBForeColor(&colors[i]);
      StdPix(&image.record, &bounds, nullptr, copyMode, nullptr, nullptr, nullptr, 0);
    }
  };
  const Recorded picture(draw, page);
  const PaintedWorld expected(page, 32, false), blank(page, 32, false);
  SetGWorld(expected, nullptr);
  draw();
  const PaintedWorld result(page, 32, false);
  DrawPicture(picture, &page);
  EXPECT_EQ(GVError(), noErr);
  EXPECT_GT(differences(expected, blank, page), 200);
  EXPECT_EQ(differences(expected, result, page), 0);
}

// Plain pixels behind a matte are drawn like the same image when it is compressed.
TEST(PictureOpcodes, TurnPixelsAlsoBehindAMatte) {
  const PaintedWorld original(bounds), matte(bounds, 8, false);
  constexpr Rect dark{3, 5, 30, 31};
  PaintRect(&dark);
  const Image image(original, 'rle ');
  const MatrixRecord matrix = turned();
  const auto draw = [&](const PixMap* source) {
    StdPix(source, &bounds, &matrix, copyMode, nullptr, *matte.pixels(), &bounds, 0);
  };
  const PaintedWorld blank(page, 32, false), expected(page, 32, false);
  // Goes to the expected world, which was made last; the next draw goes to the result for the same
  // reason.
  draw(&image.record);
  const PaintedWorld result(page, 32, false);
  draw(*original.pixels());
  EXPECT_GT(differences(blank, result, page), 500);
  EXPECT_EQ(differences(expected, result, page), 0);
}

namespace {

// The place of an opcode of ours in a picture, which is all even.
std::size_t placeOf(const std::string& bytes, std::uint16_t opcode) {
  for (std::size_t i = sizeof(PictureRecord); i + 1 < bytes.size(); i += 2) {
    if (*reinterpret_cast<const Big<std::uint16_t>*>(&bytes[i]) == opcode) return i;
  }
  return std::string::npos;
}
template <typename T>
T numberAt(const std::string& bytes, std::size_t place) {
  return *reinterpret_cast<const Big<T>*>(&bytes.at(place));
}

// The size is given because a plain conversion would end at the first zero byte.
std::string flat(const char* bytes, std::size_t size) { return {bytes, size}; }

// Draws the bytes as a picture, and answers the error.
OSErr play(const std::string& bytes, const Rect& to = page) {
  Handle picture = nullptr;
  PtrToHand(bytes.data(), &picture, static_cast<Size>(bytes.size()));
  DrawPicture(reinterpret_cast<PicHandle>(picture), &to);
  DisposeHandle(picture);
  return GVError();
}

}  // namespace

TEST(PictureOpcodes, SaySoWhereAnImageCannotBeDecompressed) {
  const TestDescription description('none', 60, 40, 32);
  // A Pascal string: the length 4, then the letters.
  std::memcpy(description->name, "\4Rare", 5);
  // Odd on purpose: the opcode then needs one byte of padding to end at an even place.
  description->dataSize = 1001;
  const std::string data(1001, 'x');
  PixMap record{};
  ASSERT_EQ(SetCompressedPixMapInfo(&record, description, data.data(), 0, nullptr, nullptr), noErr);
  const auto recorded = [&](std::int16_t flags) {
    return Recorded(
               [&] { StdPix(&record, &record.bounds, nullptr, copyMode, nullptr, nullptr, nullptr, flags); },
               page)
        .bytes();
  };
  // Its own opcode, and the one that ends it.
  const std::string plain = recorded(recordsNoLegend);
  const std::size_t place = placeOf(plain, 0x8200);
  ASSERT_NE(place, std::string::npos);
  // 68 bytes of fixed fields, 86 of the description, 1001 of data and one of padding make 1156.
  // The length does not count itself or the opcode, so the contents start at place + 6.
  EXPECT_EQ(numberAt<std::int32_t>(plain, place + 2), 86 + 1001 + 68 + 1);
  EXPECT_EQ(plain.substr(place + 6 + 68 + 86, 1001), data);
  EXPECT_EQ(plain.substr(place + 6 + 1156), flat("\0\0\0\xFF", 4));

  // The two recordings differ in the flags alone, so the image takes the same place in both.
  const std::string legend = recorded(0).substr(place + 6 + 1156);
  EXPECT_EQ(numberAt<std::uint16_t>(legend, 0), 0x0007);
  EXPECT_EQ(numberAt<std::uint16_t>(legend, 2), 174);
  // The number of bytes that follow, by which a reader can pass over the legend: without the 6
  // read here and the 2 of the closing opcode.
  EXPECT_EQ(numberAt<std::uint16_t>(legend, 4), legend.size() - 6 - 2);
  EXPECT_NE(legend.find("Rare"), std::string::npos);

  // The legend is drawn, and so is what follows it.
  const std::string whole = recorded(0);
  const PaintedWorld blank(page, 32, false), result(page, 32, false);
  EXPECT_EQ(play(whole), noErr);
  EXPECT_GT(differences(blank, result, {0, 0, 40, 60}), 20);
}

TEST(PictureOpcodes, RefuseDamagedData) {
  const PaintedWorld original(bounds), matte(bounds, 8);
  const Image image(original, 'rle ');
  const MatrixRecord matrix = turned();
  const auto drawImage = [&] {
    StdPix(&image.record, &bounds, nullptr, copyMode, nullptr, *matte.pixels(), &bounds, 0);
  };
  const auto drawPixels = [&] {
    StdPix(*original.pixels(), &bounds, &matrix, copyMode, nullptr, *matte.pixels(), &bounds, 0);
  };
  const std::string images = Recorded(drawImage, page).bytes(), pixels = Recorded(drawPixels, page).bytes();
  // Both point at the length behind the opcode, and contents start 4 bytes later. Hence + 72 is
  // the end of the 68 fixed bytes of an image, and + 54 that of the 50 for plain pixels.
  const std::size_t first = placeOf(images, 0x8200) + 2, second = placeOf(pixels, 0x8201) + 2;
  const std::size_t behind = second + 4 + static_cast<std::size_t>(numberAt<std::int32_t>(pixels, second));
  constexpr std::size_t dataSize = offsetof(ImageDescription, dataSize);
  // A value replaces four bytes. Lengths are tried just below the least that is possible, such as
  // 67 for 68 or 85 for 86, and far above what the picture holds. Where the field has two bytes,
  // the upper half of the value is what matters: 0x00A10000 puts the opcode 0x00A1 where the
  // pixels should follow.
  const struct {
    const std::string& bytes;
    std::size_t place;
    std::int32_t value;
    OSErr error;
  } cases[] = {
      {images, first, 67, memFullErr},
      {images, first, -2, memFullErr},
      {images, first + 68, 0x7FFFFFFF, memFullErr},             // the mask
      {images, first + 72, 85, -2001},                          // the matte's description
      {images, first + 72, 0x7FFFFFFF, memFullErr},             //
      {images, first + 72 + dataSize, -1, -3954},               // the matte's data
      {images, first + 72 + dataSize, 0x7FFFFFFF, memFullErr},  //
      {pixels, second, 49, pictureDamagedErr},                  //
      {pixels, second + 54, 0x7FFFFFFF, pictureDamagedErr},     //
      {pixels, second + 54 + dataSize, 0x7FFFFFFF, pictureDamagedErr},
      {pixels, behind, 0x00A10000, pictureDamagedErr},      // no pixels
      {pixels, behind + 6, 0x7FFF0000, pictureDamagedErr},  // the length of their rows
  };
  const PaintedWorld port(page, 32, false);
  // Unharmed, both play without error, so the errors below come from the changed number.
  EXPECT_EQ(play(images), noErr);
  EXPECT_EQ(play(pixels), noErr);
  for (const auto& each : cases) {
    std::string bytes = each.bytes;
    const Big<std::int32_t> value = each.value;
    std::memcpy(&bytes[each.place], &value, sizeof value);
    // An early return on damaged data must still dispose of what was made before it.
    const std::ptrdiff_t handles = HandlesInUse();
    EXPECT_EQ(play(bytes), each.error) << each.place << " " << each.value;
    EXPECT_EQ(HandlesInUse(), handles);
  }
  // A later version is passed over, with what replaces it.
  std::string later = images;
  // The low byte of the version, which follows the four bytes of the length.
  later[first + 5] = 1;
  const PaintedWorld result(page, 32, false), blank(page, 32, false);
  SetGWorld(result, nullptr);
  EXPECT_EQ(play(later), noErr);
  EXPECT_EQ(differences(result, blank, page), 0);
}

// More rows, or longer ones, than Grevel records in one piece, and more data than a small buffer takes.
TEST(PictureOpcodes, DrawLargeImages) {
  // Turned, the image covers columns 58 to 60 and rows 5 to 5005: 10000 pixels on a page 6 columns
  // wide.
  constexpr Rect wide{0, 0, 2, 5000}, turnedPage{0, 56, 5010, 62};
  const PaintedWorld original(wide);
  const MatrixRecord matrix = turned();
  const Image image(original, 'raw ');
  for (const PixMap* source : {static_cast<const PixMap*>(*original.pixels()), &image.record}) {
    const auto draw = [&] { StdPix(source, &wide, &matrix, copyMode, nullptr, nullptr, nullptr, 0); };
    const Recorded picture(draw, turnedPage);
    const PaintedWorld expected(turnedPage, 32, false), blank(turnedPage, 32, false);
    SetGWorld(expected, nullptr);
    draw();
    EXPECT_GT(differences(expected, blank, turnedPage), 9000);
    // One after the other, each request for memory fails: then the picture is drawn all the same, or an error
    // is answered. Nothing is lost or left behind.
    int drawnInPieces = 0;
    // Lets request n fail, or none for 0. The world is made before the failure starts and compared
    // after it has ended, so only requests of the drawing are hit. Answers whether there was a
    // request n at all.
    const auto drawWithout = [&](int n) {
      const PaintedWorld result(turnedPage, 32, false);
      std::optional<MemoryFailure> failure;
      if (n > 0) failure.emplace(n);
      DrawPicture(picture, &turnedPage);
      const bool happened = failure && failure->happened();
      failure.reset();
      CGrafPtr port;
      GetPort(&port);
      EXPECT_EQ(port, static_cast<CGrafPtr>(result));
      if (GVError() == noErr) {
        drawnInPieces += happened;
        EXPECT_EQ(differences(expected, result, turnedPage), 0) << n;
      }
      return happened;
    };
    // Played once before counting, so that anything kept from a first drawing is not taken for a
    // leak.
    drawWithout(0);
    const std::ptrdiff_t handles = HandlesInUse();
    // Ends by itself: if the drawing makes three requests, n = 4 finds nothing to fail.
    for (int n = 1; drawWithout(n); ++n) EXPECT_EQ(HandlesInUse(), handles) << n;
    EXPECT_GT(drawnInPieces, 0);
  }
}

// A decompressor may jump about in data that is still being read, also back where the picture allows it.
TEST(PictureOpcodes, LetDecompressorsMoveInTheirData) {
  // Static, as the procedures below become plain function pointers and cannot capture.
  static bool canSeek;
  const PaintedWorld port(page, 32, false);
  GVProcs procedures;
  SetStdCProcs(&procedures);
  // A count of zero is not a read: the pointer then leads to a SeekRequest, and its tag says
  // whether the request was granted.
  procedures.getPic = [](void* to, std::int16_t count) {
    GVProcs standard;
    SetStdCProcs(&standard);
    if (count > 0) standard.getPic(to, count);
    if (count == 0 && canSeek) static_cast<SeekRequest*>(to)->tag = SeekRequest::isDone;
  };
  // The value of a byte is its place in the data, so the expected numbers are positions. Ten bytes
  // are used up, then loading 16 shows 10 to 25; 17 are more than the buffer holds, and the
  // refusal changes nothing. Moving by 30 leads to 40, and back by 20 to 20, or nowhere without
  // seeking. The last move ends at 62 either way: 20 + 42 or 40 + 22.
  procedures.opcode = [](const Rect*, const Rect*, std::uint16_t) {
    char buffer[16];
    char* at = buffer;
    PictDataReader reader(buffer, sizeof buffer, 64);
    const ICMDataProcRecord loading = reader.procedure();
    const auto load = [&](int count) { return loading.procedure(&at, count, loading.refCon); };
    const auto move = [&](int distance) { return loading.procedure(nullptr, distance, loading.refCon); };
    EXPECT_EQ(load(4), noErr);
    EXPECT_EQ(*at, 0);
    at += 10;
    EXPECT_EQ(load(16), noErr);
    EXPECT_EQ(at[15], 25);
    EXPECT_EQ(load(17), paramErr);
    EXPECT_EQ(move(30), noErr);
    EXPECT_EQ(load(4), noErr);
    EXPECT_EQ(*at, 40);
    EXPECT_EQ(move(-20), canSeek ? noErr : paramErr);
    EXPECT_EQ(load(4), noErr);
    EXPECT_EQ(*at, canSeek ? 20 : 40);
    EXPECT_EQ(move(canSeek ? 42 : 22), noErr);
    EXPECT_EQ(load(4), noErr);
    EXPECT_EQ(std::string(at, 4), flat("\x3E\x3F\0\0", 4));  // behind the end are zeroes
    EXPECT_EQ(reader.left(), 0);
  };
  std::string bytes = Recorded([] {}, page).bytes();
  // Takes off the closing opcode, to put one more in front of it. No length is written before the
  // 64 bytes, so the procedure has to use them up exactly for the end to be found.
  bytes.resize(bytes.size() - 2);
  bytes += flat("\x83\0", 2);
  for (char i = 0; i < 64; ++i) bytes += i;
  bytes += flat("\0\xFF", 2);
  SetGWorld(port, nullptr);
  SetPortProcs(port, &procedures);
  for (const bool seeks : {false, true}) {
    canSeek = seeks;
    EXPECT_EQ(play(bytes), noErr);
  }
  // The procedures are destroyed before the port, which must not keep a pointer to them.
  SetPortProcs(port, nullptr);
}

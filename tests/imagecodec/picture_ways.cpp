// One image after the other on all ways that a picture can go.
#include <atomic>
#include <cstring>
#include <functional>
#include <optional>
#include <string_view>
#include <thread>
#include <vector>

#include "host/files.h"
#include "host/grevel/owned_rgn.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "recorded_picture.h"
#include "tests/support/host_folder.h"

namespace {

// One case of the table below. Flags left out there are false.
struct Drawn {
  OSType type;  // 0: plain pixels
  std::int16_t depth;
  bool hasMatte, hasMask, isTurned, isWide;
};

// A picture in a file, which is open.
class PictureFile {
 public:
  // Puts the 512 bytes that precede a picture in a file before a copy of the handle's contents.
  // The counter gives each object a file of its own, and is atomic because threads make such
  // objects at the same time. Writing is allowed too, as one of the ways compresses the file onto
  // itself.
  explicit PictureFile(PicHandle picture) : bytes(512, '\0') {
    const auto handle = reinterpret_cast<Handle>(picture);
    bytes.append(*handle, static_cast<std::size_t>(GetHandleSize(handle)));
    static std::atomic<int> count = 0;
    const std::string path = scratchFolder() / ("picture " + std::to_string(++count));
    FSSpec file;
    NativePathNameToFSSpec(path.c_str(), &file);
    EXPECT_EQ(FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false), noErr);
    EXPECT_EQ(FSpOpenDF(&file, openForReadingAndWriting, &reference), noErr);
  }
  ~PictureFile() { FSCloseFork(reference); }
  // A copy would close the same reference a second time.
  PictureFile(const PictureFile&) = delete;
  PictureFile& operator=(const PictureFile&) = delete;

  std::int16_t reference = 0;
  // Stays as it was recorded, even after the file has been compressed onto itself.
  std::string bytes;
  // Where readBytes goes on. Kept in the object, so that threads do not move each other's
  // position.
  std::size_t position = 0;
};

// Answers the length and rewinds if there is a place but a count of zero, copies if there are
// both, and skips without a place. The rewinding lets the same record serve one drawing after
// another. The 512 leading bytes are served as well, as from a file.
ComponentResult readBytes(Word place, Word count, Word refCon) {
  PictureFile& file = *refCon.to<PictureFile*>();
  auto* argument = place.to<PictureDataArgument*>();
  const auto size = count.to<std::ptrdiff_t>();
  if (argument && size == 0) {
    argument->length = static_cast<Size>(file.bytes.size());
    file.position = 0;
    return noErr;
  }
  if (argument) std::memcpy(argument->to, file.bytes.data() + file.position, static_cast<std::size_t>(size));
  file.position += static_cast<std::size_t>(size);
  return noErr;
}

// Everything that shows the picture in the end.
class Ways {
 public:
  // Draws into the port that is current at the time of the call, not when the way was made.
  struct Way {
    const char* name;
    std::function<OSErr()> draw;
    Rect area;  // where it shows
  };

  // Keeps the picture without owning it, so the caller's recording must outlive this object.
  Ways(PicHandle picture, const Rect& page) : page_(page), picture_(picture), file_(picture) {
    RectRgn(trimming_.get(), &part_);
  }
  // The ways hold this object's address, and the procedure that of its file, so a copy would still
  // work on the original.
  Ways(const Ways&) = delete;
  Ways& operator=(const Ways&) = delete;

  // The last way rewrites the file that the first one draws, which is why it comes at the end. The
  // functions are valid as long as this object lives.
  std::vector<Way> all() {
    return {
        {"file", [this] { return DrawPictureFile(file_.reference, &page_, nullptr); }, page_},
        {"procedure",
         [this] { return kmDoDrawPictureFile(nullptr, 0, &page_, ditherAsRecorded, nullptr, &procedure_); },
         page_},
        {"trimmed",
         [this] { return DrawTrimmedPicture(picture_, &page_, trimming_.get(), ditherAsRecorded, nullptr); },
         part_},
        {"compressed", [this] { return recompressed('rle '); }, page_},
        {"uncompressed", [this] { return recompressed(0); }, page_},
        {"file onto itself",
         [this] {
           // Source and destination are the same file. Drawing it afterwards shows whether
           // anything was overwritten before it had been read.
           const OSErr error = CompressPictureFile(file_.reference, file_.reference, 1024, 'rle ');
           return error == noErr ? DrawPictureFile(file_.reference, &page_, nullptr) : error;
         },
         page_}};
  }

 private:
  // Compresses the picture into a new handle and draws that; type 0 leaves the pixels
  // uncompressed. The handle is disposed of on every return, after the drawing.
  OSErr recompressed(OSType type) const {
    const OwnedHandle made(QRMemNewHandle(0));
    if (!made) return memFullErr;
    const auto result = reinterpret_cast<PicHandle>(Handle{made});
    const OSErr error = CompressPicture(picture_, result, 1024, type);
    return error == noErr ? kmDoDrawPictureFile(result, 0, &page_, ditherAsRecorded, nullptr, nullptr)
                          : error;
  }

  // Rows 8 to 31 and columns 7 to 36. Trimmed drawing leaves the rest of the page empty, so that
  // way is compared in here alone.
  static constexpr Rect part_{8, 7, 31, 36};
  const Rect page_;
  const PicHandle picture_;
  PictureFile file_;
  const ICMDataProcRecord procedure_{readBytes, &file_};
  const OwnedRgn trimming_{NewRgn()};
};

}  // namespace

TEST(PictureWays, AllShowTheSame) {
  constexpr Drawn all[] = {
      {0, 1},
      {0, 2},
      {0, 4},
      {0, 8},
      {0, 16},
      {0, 32},
      {0, 32, true},
      {0, 8, false, true},
      {0, 32, false, false, true},
      {0, 32, false, false, false, true},
      {'rle ', 1},
      {'smc ', 2},
      {'smc ', 4},
      {'rle ', 8},
      {'rpza', 16},
      {'rle ', 32},
      {'rle ', 32, true},
      {'rle ', 16, false, true},
      {'rle ', 32, false, false, true},
      {'rle ', 32, true, true},
      {'rle ', 32, false, true, true},
      {'rle ', 32, false, false, false, true},
  };
  const OwnedRgn mask(NewRgn());
  for (const Drawn& each : all) {
    SCOPED_TRACE(testing::Message() << "type " << each.type << " depth " << each.depth << " matte "
                                    << each.hasMatte << " mask " << each.hasMask << " turned "
                                    << each.isTurned << " wide " << each.isWide);
    // Either 33 rows of 50 columns, or 3 rows of 5000. The page is 10 columns wider, which leaves
    // room for the move by 4.
    const Rect bounds{0, 0, each.isWide ? std::int16_t{3} : std::int16_t{33},
                      each.isWide ? std::int16_t{5000} : std::int16_t{50}};
    const Rect page{0, 0, 60, static_cast<std::int16_t>(bounds.right + 10)};
    const PaintedWorld original(bounds, each.depth), matte(bounds, 8, false);
    constexpr Rect dark{3, 5, 30, 31}, shown{10, 10, 50, 40};
    // Goes into the matte, which was made last and is current.
    PaintRect(&dark);
    RectRgn(mask.get(), &shown);
    std::optional<Image> image;
    if (each.type) image.emplace(original, each.type);
    MatrixRecord matrix = identityMatrix;
    if (each.isTurned) RotateMatrix(&matrix, 90 * 0x10000, 0, 0);
    // After a quarter turn the image lies left of the page, at columns -33 to 0. Moved by 40 and 5
    // it covers columns 7 to 40 and rows 5 to 55 of the 60. The turn has to come first, as it
    // would turn the move too.
    TranslateMatrix(&matrix, (each.isTurned ? 40 : 4) * 0x10000, 5 * 0x10000);
    const auto draw = [&] {
      StdPix(image ? &image->record : *original.pixels(), &bounds, &matrix, copyMode,
             each.hasMask ? mask.get() : nullptr, each.hasMatte ? *matte.pixels() : nullptr,
             each.hasMatte ? &bounds : nullptr, 0);
    };
    const Recorded picture(draw, page);
    const PaintedWorld expected(page, 32, false);
    draw();

    Ways ways(picture, page);
    for (const Ways::Way& way : ways.all()) {
      const PaintedWorld result(page, 32, false);
      const OSErr error = way.draw();
      // Pixels without compression cannot be turned in a picture for everybody.
      constexpr OSErr cannotBeTurned = -8962;
      // Compared as a string_view, since == on two char pointers would compare addresses.
      if (each.isTurned && way.name == std::string_view("uncompressed")) {
        EXPECT_EQ(error, cannotBeTurned);
        continue;
      }
      EXPECT_EQ(error, noErr) << way.name;
      EXPECT_EQ(differences(expected, result, way.area), 0) << way.name;
    }
  }
}

namespace {

constexpr Rect smallPage{0, 0, 60, 60};

// Shapes, a compressed image behind a matte, and turned pixels.
void drawMuch(const PaintedWorld& image, const PaintedWorld& matte, const PixMap* compressed) {
  constexpr Rect bounds{0, 0, 20, 30}, box{40, 5, 55, 50};
  MatrixRecord matrix = identityMatrix;
  RotateMatrix(&matrix, 90 * 0x10000, 0, 0);
  TranslateMatrix(&matrix, 55 * 0x10000, 5 * 0x10000);
  PaintRect(&box);
  StdPix(compressed, &bounds, nullptr, copyMode, nullptr, *matte.pixels(), &bounds, 0);
  StdPix(*image.pixels(), &bounds, &matrix, copyMode, nullptr, nullptr, nullptr, 0);
}

}  // namespace

namespace {

// The pixels that are white in one of them only: other codecs may have served, with slightly other colours.
int gaps(const PaintedWorld& a, const PaintedWorld& b, const Rect& area) {
  constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF};
  int count = 0;
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) count += (a.at(h, v) == white) != (b.at(h, v) == white);
  }
  return count;
}

}  // namespace

TEST(PictureWays, LeaveEverythingAsItWasWhereMemoryIsShort) {
  constexpr Rect bounds{0, 0, 20, 30}, dark{2, 2, 18, 20};
  const PaintedWorld original(bounds), matte(bounds, 8, false);
  PaintRect(&dark);
  const Image image(original, 'rle ');
  const auto draw = [&] { drawMuch(original, matte, &image.record); };
  const Recorded picture(draw, smallPage);
  const PaintedWorld expected(smallPage, 32, false);
  draw();
  Ways ways(picture, smallPage);
  for (const Ways::Way& way : ways.all()) {
    // The pixels that drawMuch turns have no uncompressed form in such a picture, so this way
    // could not succeed.
    if (way.name == std::string_view("uncompressed")) continue;
    SCOPED_TRACE(way.name);
    ASSERT_EQ(way.draw(), noErr);  // from then on the codecs are known
    bool happened = true;
    // Tries every fifth request, to save time. With 12 requests, 1, 6 and 11 fail, and the round
    // with 16 finds nothing to fail: it is checked like the others and ends the loop.
    for (int n = 1; happened; n += 5) {
      // Counted before the world is made; the world is an optional so that it can go before the
      // second count.
      const std::ptrdiff_t handles = HandlesInUse();
      std::optional<PaintedWorld> result(std::in_place, smallPage, std::int16_t{32}, false);
      CGrafPtr port, portAfter;
      GDHandle device, deviceAfter;
      GetGWorld(&port, &device);
      OSErr error;
      {
        // Ends with this block, so the checks below have memory again.
        const MemoryFailure failure(n);
        error = way.draw();
        happened = failure.happened();
      }
      GetGWorld(&portAfter, &deviceAfter);
      // Success or not, the port, the device and the procedures must be those from before, or the
      // caller's next drawing would go astray.
      ASSERT_EQ(portAfter, port) << n;
      ASSERT_EQ(deviceAfter, device) << n;
      ASSERT_EQ(GetPortProcs(port), nullptr) << n;
      // After an error the world may be half drawn, so its pixels are not looked at.
      if (error == noErr) {
        ASSERT_EQ(gaps(expected, *result, way.area), 0) << n;
      }
      result.reset();
      ASSERT_EQ(HandlesInUse(), handles) << n;
    }
  }
}

TEST(PictureWaysThreads, GoTheirWaysAtOnce) {
  constexpr Rect bounds{0, 0, 20, 30}, dark{2, 2, 18, 20};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread has its own worlds, recording and files, and shares just the two constant
    // rectangles. The current port has to be separate for each thread, or drawings would land in
    // the worlds of others.
    threads.emplace_back([&] {
      const PaintedWorld original(bounds), matte(bounds, 8, false);
      PaintRect(&dark);
      const Image image(original, 'rle ');
      const auto draw = [&] { drawMuch(original, matte, &image.record); };
      const Recorded picture(draw, smallPage);
      const PaintedWorld expected(smallPage, 32, false);
      draw();
      Ways ways(picture, smallPage);
      for (const Ways::Way& way : ways.all()) {
        if (way.name == std::string_view("uncompressed")) continue;
        const PaintedWorld result(smallPage, 32, false);
        EXPECT_EQ(way.draw(), noErr) << way.name;
        EXPECT_EQ(differences(expected, result, way.area), 0) << way.name;
      }
    });
  }
  // Needed before the function returns: the threads refer to its rectangles, and destroying a
  // thread that was not joined ends the program.
  for (std::thread& thread : threads) thread.join();
}

// One image after the other on all ways that a picture can go.
#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <string_view>

#include "host/files.h"
#include "kinemo/kinemo.h"
#include "movie/owned_rgn.h"
#include "recorded_picture.h"
#include "tests/support/host_folder.h"

namespace {

struct Drawn {
  OSType type;  // 0: plain pixels
  std::int16_t depth;
  bool hasMatte, hasMask, isTurned, isWide;
};

// A picture in a file, which is open.
class PictureFile {
 public:
  explicit PictureFile(PicHandle picture) : bytes(512, '\0') {
    const auto handle = reinterpret_cast<Handle>(picture);
    bytes.append(*handle, static_cast<std::size_t>(GetHandleSize(handle)));
    const std::string path = scratchFolder() / "picture";
    FSSpec file;
    NativePathNameToFSSpec(path.c_str(), &file);
    EXPECT_EQ(FSReplaceData(&file, bytes.data(), static_cast<Size>(bytes.size()), false), noErr);
    EXPECT_EQ(FSpOpenDF(&file, openForReadingAndWriting, &reference), noErr);
  }
  ~PictureFile() { FSCloseFork(reference); }
  PictureFile(const PictureFile&) = delete;
  PictureFile& operator=(const PictureFile&) = delete;

  std::int16_t reference = 0;
  std::string bytes;
  std::size_t position = 0;
};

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
  const OwnedRgn mask(NewRgn()), trimming(NewRgn());
  for (const Drawn& each : all) {
    SCOPED_TRACE(testing::Message() << "type " << each.type << " depth " << each.depth << " matte "
                                    << each.hasMatte << " mask " << each.hasMask << " turned "
                                    << each.isTurned << " wide " << each.isWide);
    const Rect bounds{0, 0, each.isWide ? std::int16_t{3} : std::int16_t{33},
                      each.isWide ? std::int16_t{5000} : std::int16_t{50}};
    const Rect page{0, 0, 60, static_cast<std::int16_t>(bounds.right + 10)};
    const PaintedWorld original(bounds, each.depth), matte(bounds, 8, false);
    constexpr Rect dark{3, 5, 30, 31}, shown{10, 10, 50, 40};
    PaintRect(&dark);
    RectRgn(mask.get(), &shown);
    std::optional<Image> image;
    if (each.type) image.emplace(original, each.type);
    MatrixRecord matrix = identityMatrix;
    if (each.isTurned) RotateMatrix(&matrix, 90 * 0x10000, 0, 0);
    TranslateMatrix(&matrix, (each.isTurned ? 40 : 4) * 0x10000, 5 * 0x10000);
    const auto draw = [&] {
      StdPix(image ? &image->record : *original.pixels(), &bounds, &matrix, copyMode,
             each.hasMask ? mask.get() : nullptr, each.hasMatte ? *matte.pixels() : nullptr,
             each.hasMatte ? &bounds : nullptr, 0);
    };
    const Recorded picture(draw, page);
    PictureFile file(picture);
    const ICMDataProcRecord procedure{readBytes, &file};
    const PaintedWorld expected(page, 32, false);
    draw();

    const auto recompressed = [&](OSType type) {
      const OwnedHandle made(QRMemNewHandle(0));
      const auto result = reinterpret_cast<PicHandle>(Handle{made});
      const OSErr error = CompressPicture(picture, result, 1024, type);
      if (error == noErr) DrawPicture(result, &page);
      return error == noErr ? GVError() : error;
    };
    constexpr Rect part{8, 7, 31, 36};
    RectRgn(trimming.get(), &part);
    const struct {
      const char* name;
      std::function<OSErr()> draw;
      Rect area;
    } ways[] = {
        {"file", [&] { return DrawPictureFile(file.reference, &page, nullptr); }, page},
        {"spooled",
         [&] {
           const MemoryFailure failure(1);
           return DrawPictureFile(file.reference, &page, nullptr);
         },
         page},
        {"procedure",
         [&] { return kmDoDrawPictureFile(nullptr, 0, &page, ditherAsRecorded, nullptr, &procedure); }, page},
        {"trimmed",
         [&] { return DrawTrimmedPicture(picture, &page, trimming.get(), ditherAsRecorded, nullptr); }, part},
        {"compressed", [&] { return recompressed('rle '); }, page},
        {"uncompressed", [&] { return recompressed(0); }, page},
        {"file onto itself",
         [&] {
           const OSErr error = CompressPictureFile(file.reference, file.reference, 1024, 'rle ');
           return error == noErr ? DrawPictureFile(file.reference, &page, nullptr) : error;
         },
         page},
    };
    for (const auto& way : ways) {
      const PaintedWorld result(page, 32, false);
      const OSErr error = way.draw();
      // Pixels without compression cannot be turned in a picture for everybody.
      constexpr OSErr cannotBeTurned = -8962;
      if (each.isTurned && way.name == std::string_view("uncompressed")) {
        EXPECT_EQ(error, cannotBeTurned);
        continue;
      }
      EXPECT_EQ(error, noErr) << way.name;
      EXPECT_EQ(differences(expected, result, way.area), 0) << way.name;
    }
  }
}

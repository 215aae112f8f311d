// TIFF files that picture_files leaves alone: compressed, in tiles, or in other colours. libtiff reads them.
#include <tiffio.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "host/grevel/worlds.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "picture_files/orientation.h"
#include "picture_files/picture_file.h"

namespace {

constexpr OSErr badFile = paramErr;  // somebody else may read it
constexpr OSErr damaged = damagedFrame;
constexpr std::uint32_t longestSide = 0x7FFF;

// --- What libtiff asks for

struct Source {
  const FilePart& file;
  std::int64_t place = 0;
};

tmsize_t readBytes(thandle_t handle, void* to, tmsize_t count) {
  Source& source = *static_cast<Source*>(handle);
  const std::int64_t there = std::clamp<std::int64_t>(source.file.size() - source.place, 0, count);
  if (source.file.read(source.place, to, there) != noErr) return 0;
  source.place += there;
  return there;
}
tmsize_t writeNothing(thandle_t, void*, tmsize_t) { return 0; }
toff_t seek(thandle_t handle, toff_t offset, int from) {
  Source& source = *static_cast<Source*>(handle);
  const std::int64_t start = from == SEEK_CUR ? source.place : from == SEEK_END ? source.file.size() : 0;
  const std::int64_t place = start + static_cast<std::int64_t>(offset);
  if (place < 0) return static_cast<toff_t>(-1);
  return static_cast<toff_t>(source.place = place);
}
int closeNothing(thandle_t) { return 0; }
toff_t sizeOf(thandle_t handle) { return static_cast<toff_t>(static_cast<Source*>(handle)->file.size()); }

// The program may use libtiff itself, so what is said of these files is kept from it file by file.
int saysNothing(TIFF*, void*, const char*, const char*, va_list) { return 1; }

struct Close {
  void operator()(TIFF* tiff) const { TIFFClose(tiff); }
  void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};
using OwnedTIFF = std::unique_ptr<TIFF, Close>;

OwnedTIFF open(Source* source) {
  const std::unique_ptr<TIFFOpenOptions, Close> options(TIFFOpenOptionsAlloc());
  if (!options) return nullptr;
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), saysNothing, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), saysNothing, nullptr);
  constexpr const char* readsWithoutMapping = "rm";
  return OwnedTIFF(TIFFClientOpenExt("", readsWithoutMapping, source, readBytes, writeNothing, seek,
                                     closeNothing, sizeOf, nullptr, nullptr, options.get()));
}

// --- The image

// One colour and alpha. libtiff itself passes over the alpha of colours from a table and of grey in 16 bits, and does
// not multiply grey in 8 bits with it.
template <typename Sample>
void putWithAlpha(TIFFRGBAImage* image, std::uint32_t* to, std::uint32_t, std::uint32_t,
                  std::uint32_t columns, std::uint32_t rows, std::int32_t skippedFrom, std::int32_t skippedTo,
                  unsigned char* stored) {
  constexpr int belowUpperByte = 8 * (sizeof(Sample) - 1);
  const auto* from = reinterpret_cast<const Sample*>(stored);
  for (; rows > 0; --rows, from += 2 * std::ptrdiff_t{skippedFrom}, to += skippedTo) {
    for (std::uint32_t h = 0; h < columns; ++h, from += 2, ++to) {
      const std::uint32_t sample = from[0] >> belowUpperByte, alpha = from[1] >> belowUpperByte;
      const auto seen = [&](std::uint32_t color) {
        return image->alpha == EXTRASAMPLE_UNASSALPHA ? (color * alpha + 127) / 255 : color;
      };
      if (image->photometric == PHOTOMETRIC_PALETTE) {
        *to = alpha << 24 | seen(image->bluecmap[sample]) << 16 | seen(image->greencmap[sample]) << 8 |
              seen(image->redcmap[sample]);
      } else {
        const bool isInverted = image->photometric == PHOTOMETRIC_MINISWHITE;
        *to = alpha << 24 | seen(isInverted ? 255 - sample : sample) * 0x10101;
      }
    }
  }
}

// How libtiff makes pixels of an image. There is none for some that it can unpack.
class Conversion {
 public:
  explicit Conversion(TIFF* tiff) {
    constexpr int stopsAtErrors = 1;
    char why[1024];
    isThere_ = TIFFRGBAImageOK(tiff, why) && TIFFRGBAImageBegin(&image_, tiff, stopsAtErrors, why);
    if (!isThere_ || !image_.alpha || !image_.isContig || image_.samplesperpixel != 2 ||
        image_.photometric > PHOTOMETRIC_PALETTE)
      return;
    if (image_.bitspersample == 8) image_.put.contig = putWithAlpha<std::uint8_t>;
    if (image_.bitspersample == 16) image_.put.contig = putWithAlpha<std::uint16_t>;
  }
  ~Conversion() {
    if (isThere_) TIFFRGBAImageEnd(&image_);
  }
  Conversion(const Conversion&) = delete;
  Conversion& operator=(const Conversion&) = delete;
  explicit operator bool() const { return isThere_; }

  // Some rows, in the order in which they are stored: turning the image is left to us.
  bool read(std::uint32_t first, std::uint32_t count, std::uint32_t* pixels) {
    image_.req_orientation = image_.orientation;
    image_.row_offset = static_cast<int>(first);
    return TIFFRGBAImageGet(&image_, pixels, image_.width, count);
  }

 private:
  TIFFRGBAImage image_{};
  bool isThere_ = false;
};

struct Image {
  std::uint32_t columns = 0, rows = 0;
  std::uint16_t orientation = ORIENTATION_TOPLEFT;
  // Behind the colours lies something else than how much is seen, such as a selection that was saved with the picture.
  // libtiff takes it for that.
  bool isOpaque = false;

  OSErr look(TIFF* tiff, std::int64_t fileSize) {
    std::uint16_t compression = COMPRESSION_NONE;
    if (!tiff || !TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &columns) ||
        !TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &rows) ||
        !TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &compression) ||
        !TIFFIsCODECConfigured(compression)) {
      return badFile;
    }
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &orientation);
    std::uint16_t more = 0;
    const std::uint16_t* kinds = nullptr;
    isOpaque = TIFFGetField(tiff, TIFFTAG_EXTRASAMPLES, &more, &kinds) && more > 0 &&
               kinds[0] == EXTRASAMPLE_UNSPECIFIED;
    if (columns == 0 || columns > longestSide || rows == 0 || rows > longestSide) return badFile;
    // A few bytes can claim to be a picture for which there is no memory. Nothing is packed more than this.
    constexpr std::int64_t densest = 10'000;
    const bool canBe = std::int64_t{rows} * TIFFScanlineSize(tiff) / densest < fileSize;
    return canBe && Conversion(tiff) ? OSErr{noErr} : badFile;
  }
  Rect frame() const {
    const auto width = static_cast<std::int16_t>(columns), height = static_cast<std::int16_t>(rows);
    return Orientation(orientation).isTurned ? Rect{0, 0, width, height} : Rect{0, 0, height, width};
  }
};

OSErr getFrame(const FilePart& file, Rect* frame) {
  Source source{file};
  Image image;
  const OSErr error = image.look(open(&source).get(), file.size());
  *frame = image.frame();
  return error;
}

// Photos are large, so only some rows are unpacked at a time: whole strips or tiles, which else were unpacked again.
std::uint32_t rowsAtOnce(TIFF* tiff, std::uint32_t all) {
  std::uint32_t together = all;
  TIFFGetFieldDefaulted(tiff, TIFFIsTiled(tiff) ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &together);
  constexpr std::uint32_t enough = 64;
  if (together == 0 || together >= all) return all;
  return std::min(all, (enough + together - 1) / together * together);
}

OSErr read(const FilePart& file, GWorldPtr* world) {
  Source source{file};
  const OwnedTIFF tiff = open(&source);
  Image image;
  if (const OSErr error = image.look(tiff.get(), file.size())) return error;
  Conversion conversion(tiff.get());
  if (!conversion) return damaged;
  const Rect frame = image.frame();
  if (const OSErr error = KMNewGWorld(world, 32, &frame, nullptr, nullptr, 0)) return error;
  const PixMapHandle map = GetPortPixMap(*world);
  char* const pixels = GetPixBaseAddr(map);
  const std::ptrdiff_t rowBytes = KMGetPixMapHandleRowBytes(map);
  const Orientation orientation(image.orientation);
  const auto columns = static_cast<std::int32_t>(image.columns), rows = static_cast<std::int32_t>(image.rows);
  const std::uint32_t atOnce = rowsAtOnce(tiff.get(), image.rows);
  std::vector<std::uint32_t> stored(std::size_t{image.columns} * atOnce);
  const std::uint32_t* next = nullptr;
  for (std::int32_t v = 0; v < rows; ++v) {
    if (const auto row = static_cast<std::uint32_t>(v); row % atOnce == 0) {
      if (!conversion.read(row, std::min(atOnce, image.rows - row), stored.data())) return damaged;
      next = stored.data();
    }
    for (std::int32_t h = 0; h < columns; ++h, ++next) {
      const Point place = orientation.place(h, v, columns, rows);
      // On white. Its colours are multiplied by how much is seen.
      const std::uint32_t white = image.isOpaque ? 0 : 255 - TIFFGetA(*next);
      const auto mixed = [&](std::uint32_t color) { return std::min(color + white, 255u); };
      reinterpret_cast<Big<std::uint32_t>*>(pixels + place.v * rowBytes)[place.h] =
          mixed(TIFFGetR(*next)) << 16 | mixed(TIFFGetG(*next)) << 8 | mixed(TIFFGetB(*next));
    }
  }
  return noErr;
}

constexpr DeclaredType types[] = {{'mime', "image/tiff"}, {'ext ', "tif,tiff"}, {'desc', "TIFF"}};
constexpr PictureFormat anyTIFF{getFrame, nullptr, read, types};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  constexpr std::uint32_t flags = componentIsThreadSafe | validatesFiles | declaresMIMETypes;
  static const ComponentRegistration registration{
      {'grip', 'TIFF', 'vlmr', flags}, 1, "TIFF", importerOperations<anyTIFF>()};
  *count = 1;
  return &registration;
}

// TIFF files: images described by numbered fields. What is read here is not compressed; libtiff reads all others
// where it is installed (tiff_files).
#include <algorithm>
#include <array>
#include <vector>

#include "host/grevel/errors.h"
#include "host/grevel/ports.h"
#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "orientation.h"
#include "picture_file.h"

namespace {

// Sides are kept as signed 16-bit numbers, like those of a Rect, in which a larger one would turn
// negative.
constexpr int longestSide = 0x7FFF;
constexpr std::uint32_t mostSamples = 8;  // of a pixel

enum Field : std::uint16_t {
  widthField = 256,
  heightField,
  bitsField,
  compressionField,
  colorsField = 262,
  stripOffsetsField = 273,
  orientationField,
  samplesField = 277,
  rowsInStripField,
  layoutField = 284,
  paletteField = 320,
  moreSamplesField = 338,
  numbersField,
};
// The values are those in the file. Their order matters too: `colors_ <= zeroIsBlack` is the test
// for grey.
enum Colors : std::uint32_t { zeroIsWhite, zeroIsBlack, directColors, indexedColors };
enum Alpha : std::uint32_t { noAlpha, multipliedAlpha, separateAlpha };

// Numbers have the order that the first two bytes name: "II" for little-endian, "MM" for big-endian.
class Fields {
 public:
  explicit Fields(const FilePart& file) : file_(file) {}

  // Reads the header, then the table of fields that it points to. It has to succeed before get()
  // is of use: until then the table is empty, and a field counts as missing.
  OSErr open() {
    std::array<std::uint8_t, 8> head;
    if (const OSErr error = file_.read(0, head.data(), head.size())) return error;
    // Set before the first call of number(), which depends on it even for the mark.
    isLittle_ = head[0] == 'I';
    constexpr std::uint32_t mark = 42;
    if (head[0] != head[1] || (head[0] != 'I' && head[0] != 'M') || number(&head[2], 2) != mark)
      return badFile;
    const std::uint32_t place = number(&head[4], 4);
    std::uint8_t count[2];
    if (const OSErr error = file_.read(place, count, sizeof count)) return error;
    entries_.resize(number(count, 2) * entrySize);
    return file_.read(place + std::int64_t{sizeof count}, entries_.data(),
                      static_cast<std::int64_t>(entries_.size()));
  }

  // All numbers of a field, `usual` for one that is missing. At most `most` of them.
  OSErr get(Field field, std::vector<std::uint32_t>* values, std::size_t most) const {
    // The first entry of a field decides. Without one, the values that the caller put in stay as
    // they are, and that is no error.
    for (std::size_t at = 0; at < entries_.size(); at += entrySize) {
      if (number(&entries_[at], 2) != field) continue;
      // Indexed by the type in the entry: 1, 3 and 4 are whole numbers of 1, 2 and 4 bytes. A size
      // of 0 marks a type that is refused.
      constexpr std::size_t sizes[] = {0, 1, 0, 2, 4};
      const std::uint32_t type = number(&entries_[at + 2], 2), count = number(&entries_[at + 4], 4);
      const std::size_t size = type < std::size(sizes) ? sizes[type] : 0;
      // The count comes from the file, so it is limited before memory is made for it.
      if (size == 0 || count == 0 || count > most) return badFile;
      std::vector<std::uint8_t> bytes(size * count);
      // Up to four bytes lie in the entry itself, from its ninth byte on, as two 16-bit numbers
      // do. For more, the entry has their offset in the file.
      if (bytes.size() <= 4) {
        std::copy_n(&entries_[at + 8], bytes.size(), bytes.data());
      } else if (const OSErr error = file_.read(number(&entries_[at + 8], 4), bytes.data(),
                                                static_cast<std::int64_t>(bytes.size()))) {
        return error;
      }
      values->resize(count);
      for (std::size_t i = 0; i < count; ++i) (*values)[i] = number(&bytes[i * size], size);
      return noErr;
    }
    return noErr;
  }
  // For fields of one number. An entry that cannot be used, because of its type or a count above
  // 1, gives the usual value as well.
  std::uint32_t get(Field field, std::uint32_t usual) const {
    std::vector<std::uint32_t> values{usual};
    return get(field, &values, 1) == noErr ? values[0] : usual;
  }

  std::uint32_t number(const std::uint8_t* bytes, std::size_t size) const {
    std::uint32_t value = 0;
    // Little-endian bytes are taken from the last to the first: 2A 00 becomes 0x00 << 8 | 0x2A,
    // which is 42.
    for (std::size_t i = 0; i < size; ++i) value = value << 8 | bytes[isLittle_ ? size - 1 - i : i];
    return value;
  }

  static constexpr OSErr badFile = paramErr;

 private:
  static constexpr std::size_t entrySize = 12;

  // Not a copy: the file part has to outlive this object.
  const FilePart& file_;
  bool isLittle_ = false;
  std::vector<std::uint8_t> entries_;
};

// open() takes the fields and checks them against each other. The methods for rows and pixels rely
// on that and check nothing again, so a new kind of image has to be admitted there and handled in
// colorAt().
class Image {
 public:
  explicit Image(const FilePart& file) : file_(file), fields_(file) {}

  OSErr open();
  // A few bytes can claim to be a picture for which there is no memory.
  bool isWhole() const {
    // Looks at the end of the last row. Whether the other strips can be read shows in decode().
    return placeOf(static_cast<std::uint32_t>(rows_ - 1)) + static_cast<std::int64_t>(rowSize()) <=
           file_.size();
  }
  OSErr decode(GWorldPtr world) const;
  // As it is seen.
  Rect frame() const {
    return orientation_.isTurned ? Rect{0, 0, columns_, rows_} : Rect{0, 0, rows_, columns_};
  }

 private:
  std::uint32_t sampleAt(const std::uint8_t* row, std::size_t place) const;
  std::uint32_t colorAt(const std::uint8_t* row, std::size_t h) const;
  // Behind the colours of a pixel comes how much of it is seen, or what is of no use here.
  std::uint32_t colorsInPixel() const { return colors_ == directColors ? 3 : 1; }
  // Rounded up, as a row begins at a whole byte: 10 pixels of one bit take (10 + 7) / 8 = 2 bytes.
  std::size_t rowSize() const { return (static_cast<std::size_t>(columns_) * bits_ * samples_ + 7) / 8; }
  // With 8 rows in a strip, row 19 lies 3 rows behind the offset strips_[2].
  std::int64_t placeOf(std::uint32_t row) const {
    return strips_[row / rowsInStrip_] + row % rowsInStrip_ * static_cast<std::int64_t>(rowSize());
  }

  const FilePart& file_;
  Fields fields_;
  std::int16_t columns_ = 0, rows_ = 0;
  Orientation orientation_;
  std::uint32_t bits_ = 1, samples_ = 1, colors_ = zeroIsBlack, rowsInStrip_ = 0, alpha_ = noAlpha;
  std::vector<std::uint32_t> strips_, palette_;
};

OSErr Image::open() {
  if (const OSErr error = fields_.open()) return error;
  const std::uint32_t columns = fields_.get(widthField, 0), rows = fields_.get(heightField, 0);
  // Checked before the sides are narrowed to 16 bits.
  if (columns == 0 || columns > longestSide || rows == 0 || rows > longestSide) return Fields::badFile;
  columns_ = static_cast<std::int16_t>(columns);
  rows_ = static_cast<std::int16_t>(rows);
  orientation_ = Orientation(fields_.get(orientationField, 1));
  samples_ = fields_.get(samplesField, 1);
  colors_ = fields_.get(colorsField, zeroIsBlack);
  // At least 1, because placeOf() divides by it. At most the rows of the image, because files may
  // give a huge number for a single strip, and the rounding up below would overflow.
  rowsInStrip_ = std::clamp<std::uint32_t>(fields_.get(rowsInStripField, rows), 1, rows);
  std::vector<std::uint32_t> bits{1};
  std::vector<std::uint32_t> more{noAlpha};
  OSErr error = fields_.get(bitsField, &bits, mostSamples);
  if (error == noErr) error = fields_.get(moreSamplesField, &more, mostSamples);
  if (error == noErr) error = fields_.get(stripOffsetsField, &strips_, rows);
  if (error == noErr) error = fields_.get(paletteField, &palette_, 3 * 256);
  if (error != noErr) return error;
  bits_ = bits[0];
  // Without a sample behind the colours the field is ignored, or colorAt() would take its alpha
  // from the next pixel. This needs colors_ to be set already.
  if (samples_ > colorsInPixel()) alpha_ = more[0];
  // Not compressed, and with the samples of a pixel side by side, which is how sampleAt() looks
  // for them.
  const bool isPlain = fields_.get(compressionField, 1) == 1 && fields_.get(layoutField, 1) == 1;
  constexpr std::uint32_t wholeNumbers = 1;  // others have a sign or a fraction
  std::vector<std::uint32_t> numbers{wholeNumbers};
  error = fields_.get(numbersField, &numbers, mostSamples);
  const bool isWholeNumbers = error == noErr && numbers[0] == wholeNumbers;
  const bool hasBytes = bits_ == 8 || bits_ == 16;
  const bool isDirect = colors_ == directColors && hasBytes;
  const bool isGrey = colors_ <= zeroIsBlack && (hasBytes || bits_ == 1 || bits_ == 2 || bits_ == 4);
  // The test of bits_ comes first, as it limits the shift. For 8 bits the palette needs 3 << 8 =
  // 768 numbers, so that no sample can point behind it.
  const bool isIndexed = colors_ == indexedColors && (bits_ == 2 || bits_ == 4 || bits_ == 8) &&
                         palette_.size() == std::size_t{3} << bits_;
  const bool hasColors = samples_ >= colorsInPixel() && samples_ <= mostSamples;
  // Rounded up for a shorter last strip: 20 rows in strips of 8 need 3 offsets. Without the field
  // strips_ is empty, which fails here.
  const bool isWhole = strips_.size() >= (rows + rowsInStrip_ - 1) / rowsInStrip_;
  return isPlain && isWholeNumbers && isWhole && hasColors && (isDirect || isGrey || isIndexed)
             ? noErr
             : Fields::badFile;
}

// Its upper 8 bits, or all when it has fewer.
std::uint32_t Image::sampleAt(const std::uint8_t* row, std::size_t place) const {
  if (bits_ == 16) return fields_.number(row + 2 * place, 2) >> 8;
  const std::size_t bit = place * bits_;
  // The first pixel has the highest bits of a byte. With 2 bits, place 1 is shifted by 8 - 2 - 2 =
  // 4.
  return row[bit / 8] >> (8 - bits_ - bit % 8) & ((1u << bits_) - 1);
}

// On white, as pictures cannot keep how much of a pixel is seen.
std::uint32_t Image::colorAt(const std::uint8_t* row, std::size_t h) const {
  const std::size_t first = h * samples_;
  // The largest value that sampleAt() can return: 15 for 4 bits, 255 for both 8 and 16.
  const std::uint32_t last = bits_ < 8 ? (1u << bits_) - 1 : 255;
  const auto seen = alpha_ == noAlpha ? last : sampleAt(row, first + colorsInPixel());
  const auto mixed = [&](std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
    std::uint32_t all = 0;
    for (std::uint32_t color : {red, green, blue}) {
      // Colours that are already multiplied only get their share of white. A separate 200 with 128
      // of 255 seen becomes 100 here, then 100 + 255 - 128 = 227. The limit of 255 is for
      // multiplied colours that are larger than their alpha.
      if (alpha_ == separateAlpha) color = (color * seen + last / 2) / last;
      all = all << 8 | std::min(color + 255 - seen * 255 / last, 255u);
    }
    return all;
  };
  const std::uint32_t value = sampleAt(row, first);
  if (colors_ == directColors) return mixed(value, sampleAt(row, first + 1), sampleAt(row, first + 2));
  if (colors_ == indexedColors) {
    // The palette has its reds first, then the greens, then the blues, in 16 bits each. With 8
    // bits, value 5 takes the numbers at 5, 261 and 517.
    return mixed(palette_[value] >> 8, palette_[value + last + 1] >> 8,
                 palette_[value + 2 * (last + 1)] >> 8);
  }
  // Spread over 0 to 255: with 4 bits, 5 becomes 5 * 255 / 15 = 85, or 170 where zero is white.
  const std::uint32_t grey = (colors_ == zeroIsWhite ? last - value : value) * 255 / last;
  return mixed(grey, grey, grey);
}

OSErr Image::decode(GWorldPtr world) const {
  const PixMapHandle pixels = GetPortPixMap(world);
  const auto pixelAt = [&](Point place) -> Big<std::uint32_t>& {
    char* const row = GetPixBaseAddr(pixels) + std::ptrdiff_t{place.v} * KMGetPixMapHandleRowBytes(pixels);
    return reinterpret_cast<Big<std::uint32_t>*>(row)[place.h];
  };
  std::vector<std::uint8_t> row(rowSize());
  for (std::int16_t v = 0; v < rows_; ++v) {
    const std::int64_t place = placeOf(static_cast<std::uint32_t>(v));
    if (const OSErr error = file_.read(place, row.data(), static_cast<std::int64_t>(row.size())))
      return error;
    // Rows are read as the file stores them, and each pixel goes to the place where it is seen.
    // The world therefore needs the bounds of frame(), with the sides exchanged for a turned
    // image.
    for (std::int16_t h = 0; h < columns_; ++h)
      pixelAt(orientation_.place(h, v, columns_, rows_)) = colorAt(row.data(), static_cast<std::size_t>(h));
  }
  return noErr;
}

// The frame is set after an error too. It is empty when open() failed before it accepted the
// sides.
OSErr getTaggedFrame(const FilePart& file, Rect* frame) {
  Image image(file);
  const OSErr error = image.open();
  *frame = image.frame();
  return error;
}

OSErr readTagged(const FilePart& file, GWorldPtr* world) {
  Image image(file);
  if (const OSErr error = image.open()) return error;
  if (!image.isWhole()) return Fields::badFile;
  const Rect frame = image.frame();
  // decode() writes 32 bits for each pixel, so the depth cannot be changed here alone.
  const OSErr error = NewGWorld(world, 32, &frame, nullptr, nullptr, 0);
  return error == noErr ? image.decode(*world) : error;
}

constexpr DeclaredType taggedTypes[] = {{'mime', "image/tiff"}, {'ext ', "tif,tiff"}, {'desc', "TIFF"}};

}  // namespace

const PictureFormat taggedFiles{getTaggedFrame, nullptr, readTagged, taggedTypes};

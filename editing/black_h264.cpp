#include "editing/black_h264.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <optional>

namespace {

// Bits of a parameter set. Behind its end there are zeros.
class Bits {
 public:
  // With a byte of 3 behind two zeros, which only keeps these from looking like the beginning of something.
  explicit Bits(std::string_view stored) {
    int zeros = 0;
    for (const char byte : stored) {
      const bool isGuard = zeros >= 2 && byte == 3;
      zeros = byte == 0 ? zeros + 1 : 0;
      if (!isGuard) bytes_ += byte;
    }
  }
  std::uint32_t read(int count) {
    std::uint32_t value = 0;
    for (; count > 0; --count, ++place_) {
      const std::size_t byte = place_ / 8;
      const int bit = byte < bytes_.size() ? bytes_[byte] >> (7 - place_ % 8) & 1 : 0;
      value = value << 1 | static_cast<std::uint32_t>(bit);
    }
    return value;
  }
  bool flag() { return read(1); }
  // A number behind as many zeros as it has further bits.
  std::uint32_t number() {
    int zeros = 0;
    while (zeros < 31 && !flag()) ++zeros;
    return (1U << zeros) - 1 + read(zeros);
  }
  std::int32_t signedNumber() {
    const auto value = static_cast<std::int64_t>(number());
    return static_cast<std::int32_t>(value % 2 ? (value + 1) / 2 : -value / 2);
  }

 private:
  std::string bytes_;
  std::size_t place_ = 0;
};

class BitWriter {
 public:
  void write(std::uint32_t value, int count) {
    while (count-- > 0) bit(value >> count & 1);
  }
  void number(std::uint32_t value) {
    const int bits = std::bit_width(value + 1);
    write(0, bits - 1);
    write(value + 1, bits);
  }
  void bit(std::uint32_t value) {
    if (used_ % 8 == 0) bytes_ += '\0';
    bytes_.back() = static_cast<char>(bytes_.back() | static_cast<char>(value << (7 - used_ % 8)));
    ++used_;
  }
  void fill(std::uint32_t value) {
    while (used_ % 8 != 0) bit(value);
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  std::size_t used_ = 0;
};

// What the two parameter sets say that matters for a frame without light.
struct Settings {
  bool isKnown = true;
  int frameNumberBits = 0, orderBits = 0;
  bool hasOrderOffsets = false, hasFields = false;
  std::uint32_t width = 0, height = 0;  // in blocks of 16 pixels
  std::uint32_t id = 0;
  bool usesArithmetic = false, hasBottomOrder = false, hasFilter = false, hasRedundancy = false;
  int quantizer = 0;
};

void skipScaling(Bits& bits, int lists) {
  for (int list = 0; list < lists; ++list) {
    if (!bits.flag()) continue;
    const int size = list < 6 ? 16 : 64;
    for (int i = 0, last = 8, next = 8; i < size && next != 0; ++i) {
      next = (last + bits.signedNumber() + 256) % 256;
      last = next ? next : last;
    }
  }
}

void readSequence(std::string_view stored, Settings* settings) {
  Bits bits(stored.substr(std::min<std::size_t>(stored.size(), 1)));
  const std::uint32_t profile = bits.read(8);
  bits.read(16);
  bits.number();
  constexpr std::array high = {100U, 110U, 122U, 244U, 44U, 83U, 86U, 118U, 128U};
  if (std::ranges::find(high, profile) != high.end()) {
    const bool hasHalfColors = bits.number() == 1;
    const bool hasEightBits = (bits.number() | bits.number()) == 0;
    settings->isKnown = hasHalfColors && hasEightBits;
    bits.flag();
    if (bits.flag()) skipScaling(bits, 8);
  }
  settings->frameNumberBits = static_cast<int>(std::min(bits.number(), 255U)) + 4;
  const std::uint32_t order = bits.number();
  if (order == 0) settings->orderBits = static_cast<int>(std::min(bits.number(), 255U)) + 4;
  if (order == 1) {
    settings->hasOrderOffsets = !bits.flag();
    bits.number();
    bits.number();
    for (std::uint32_t left = std::min(bits.number(), 255U); left > 0; --left) bits.number();
  }
  bits.number();
  bits.flag();
  settings->width = bits.number() + 1;
  settings->height = bits.number() + 1;
  settings->hasFields = !bits.flag();
  if (!settings->hasFields) return;
  settings->height *= 2;
  if (bits.flag()) settings->isKnown = false;  // each pair of blocks may be fields
}

void readPicture(std::string_view stored, Settings* settings) {
  Bits bits(stored.substr(std::min<std::size_t>(stored.size(), 1)));
  settings->id = bits.number();
  bits.number();
  settings->usesArithmetic = bits.flag();
  settings->hasBottomOrder = bits.flag();
  if (bits.number() != 0) settings->isKnown = false;  // blocks in another order
  bits.number();
  bits.number();
  bits.read(3);
  settings->quantizer = std::clamp(bits.signedNumber() + 26, 0, 51);
  bits.number();
  bits.number();
  settings->hasFilter = bits.flag();
  bits.flag();
  settings->hasRedundancy = bits.flag();
}

// Pictures count from a key frame in the order of decoding, and in that of showing.
struct Place {
  std::uint32_t decoded = 0, shown = 0;
};

Place placeOf(std::string_view picture, const Settings& settings) {
  Bits bits(picture.substr(1, 64));
  bits.number();
  bits.number();
  bits.number();
  Place place;
  place.decoded = bits.read(settings.frameNumberBits);
  if (settings.hasFields && bits.flag()) bits.flag();
  place.shown = bits.read(settings.orderBits);
  return place;
}

void writeHead(const Settings& settings, std::optional<std::uint32_t> keyNumber, Place place,
               BitWriter* out) {
  constexpr std::uint32_t onlyKeyBlocks = 7;
  out->number(0);
  out->number(onlyKeyBlocks);
  out->number(settings.id);
  out->write(place.decoded, settings.frameNumberBits);
  if (settings.hasFields) out->bit(0);
  if (keyNumber) out->number(*keyNumber);
  out->write(place.shown, settings.orderBits);
  const bool hasOrder = settings.orderBits > 0 || settings.hasOrderOffsets;
  if (settings.hasOrderOffsets) out->number(0);
  if (hasOrder && settings.hasBottomOrder) out->number(0);
  if (settings.hasRedundancy) out->number(0);
  out->write(0, keyNumber ? 2 : 1);
  out->number(0);
  if (settings.hasFilter) out->number(1);  // it is not needed
}

// The first block has its pixels, and each other one is like its neighbours.
void writePixels(BitWriter* out) {
  constexpr std::uint32_t black = 16, noColor = 128;
  out->fill(0);
  for (int i = 0; i < 256; ++i) out->write(black, 8);
  for (int i = 0; i < 128; ++i) out->write(noColor, 8);
}

void writePlainBlocks(const Settings& settings, BitWriter* out) {
  constexpr std::uint32_t ownPixels = 25, likeNeighbours = 3;
  out->number(ownPixels);
  writePixels(out);
  for (std::uint32_t i = 1; i < settings.width * settings.height; ++i) {
    out->number(likeNeighbours);
    out->number(0);
    out->number(0);
    // Nothing is added, which is written otherwise beside the block with pixels.
    const bool isBesideFirst = i == 1 ? settings.width > 1 : i == settings.width;
    isBesideFirst || (i == 1 && settings.width == 1) ? out->write(3, 6) : out->write(1, 1);
  }
  out->bit(1);
  out->fill(0);
}

// --- The same by arithmetic coding, in which a bit takes the less room the more it is expected

struct Expectation {
  int state;    // 0 to 62, the more the surer
  bool likely;  // which bit it is
};

Expectation beginning(int slope, int offset, int quantizer) {
  const int value = std::clamp((slope * quantizer >> 4) + offset, 1, 126);
  return value < 64 ? Expectation{63 - value, false} : Expectation{value - 64, true};
}

constexpr std::uint8_t unlikelyRanges[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2}};
constexpr std::uint8_t statesAfterUnlikely[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63};

class ArithmeticWriter {
 public:
  explicit ArithmeticWriter(BitWriter* out) : out_(out) {}

  void write(bool bit, Expectation& expected) {
    const std::uint32_t unlikely = unlikelyRanges[expected.state][range_ >> 6 & 3];
    range_ -= unlikely;
    if (bit == expected.likely) {
      expected.state = std::min(expected.state + 1, 62);
    } else {
      low_ += range_;
      range_ = unlikely;
      if (expected.state == 0) expected.likely = !expected.likely;
      expected.state = statesAfterUnlikely[expected.state];
    }
    renew();
  }
  // Whether something ends here; then all that was held back is written.
  void writeEnd(bool isEnd) {
    range_ -= 2;
    if (isEnd) {
      low_ += range_;
      range_ = 2;
    }
    renew();
    if (!isEnd) return;
    put(low_ >> 9 & 1);
    out_->write((low_ >> 7 & 3) | 1, 2);
    low_ = 0;
    range_ = 510;
    isFirst_ = true;
  }

 private:
  void renew() {
    for (; range_ < 256; range_ <<= 1, low_ <<= 1) {
      if (low_ < 256) {
        put(0);
      } else if (low_ >= 512) {
        low_ -= 512;
        put(1);
      } else {
        low_ -= 256;
        ++open_;
      }
    }
  }
  void put(std::uint32_t bit) {
    if (!isFirst_) out_->bit(bit);
    isFirst_ = false;
    for (; open_ > 0; --open_) out_->bit(1 - bit);
  }

  BitWriter* const out_;
  std::uint32_t low_ = 0, range_ = 510;
  int open_ = 0;
  bool isFirst_ = true;
};

void writeArithmeticBlocks(const Settings& settings, BitWriter* out) {
  const auto begin = [&](int slope, int offset) { return beginning(slope, offset, settings.quantizer); };
  // By how many neighbours, on the left and above, are of such kinds too.
  Expectation isWhole[] = {begin(20, -15), begin(2, 54), begin(3, 74)};
  Expectation addsLight = begin(-28, 127), addsColor = begin(-23, 104);
  Expectation kindHigh = begin(-1, 54), kindLow = begin(7, 51);
  Expectation colorKind = begin(-9, 83), quantizerChange = begin(0, 41);
  Expectation addsLevel[] = {begin(-17, 123), begin(-12, 115), begin(-16, 122), begin(-11, 115)};

  out->fill(1);
  ArithmeticWriter writer(out);
  writer.write(true, isWhole[0]);
  writer.writeEnd(true);
  writePixels(out);
  const std::uint32_t count = settings.width * settings.height;
  for (std::uint32_t i = 1; i < count; ++i) {
    writer.writeEnd(false);
    const bool hasLeft = i % settings.width != 0, hasAbove = i >= settings.width;
    writer.write(true, isWhole[hasLeft + hasAbove]);
    writer.writeEnd(false);
    writer.write(false, addsLight);
    writer.write(false, addsColor);
    writer.write(true, kindHigh);
    writer.write(false, kindLow);
    writer.write(false, colorKind);
    writer.write(false, quantizerChange);
    // The block with pixels counts as one with a level, and so does what lies outside.
    const bool leftAdds = !hasLeft || i == 1, aboveAdds = !hasAbove || i == settings.width;
    writer.write(false, addsLevel[leftAdds + 2 * aboveAdds]);
  }
  writer.writeEnd(true);
  out->fill(0);
}

// What could be taken for the beginning of something gets a byte in between.
std::string guarded(const std::string& bytes) {
  std::string result;
  int zeros = 0;
  for (const char byte : bytes) {
    if (zeros >= 2 && static_cast<std::uint8_t>(byte) <= 3) {
      result += '\3';
      zeros = 0;
    }
    zeros = byte == 0 ? zeros + 1 : 0;
    result += byte;
  }
  return result;
}

// The first of some parameter sets, each behind its length; the rest begins behind them.
std::string_view firstSet(std::string_view* rest, int countMask) {
  std::string_view first;
  if (rest->empty()) return first;
  const auto byteAt = [&](std::size_t place) { return static_cast<std::uint8_t>((*rest)[place]); };
  int count = byteAt(0) & countMask;
  rest->remove_prefix(1);
  for (bool isFirst = true; count > 0 && rest->size() >= 2; --count, isFirst = false) {
    const std::size_t size = static_cast<std::size_t>(byteAt(0)) << 8 | byteAt(1);
    rest->remove_prefix(2);
    if (isFirst) first = rest->substr(0, size);
    rest->remove_prefix(std::min(size, rest->size()));
  }
  return first;
}

constexpr std::size_t headSize = 4;  // of stored settings
constexpr int keyFrame = 5;          // a kind of part

// The first part of a stored frame that has pixels.
std::string_view pictureIn(std::string_view frame, std::string_view stored) {
  if (stored.size() <= headSize) return "";
  const std::size_t lengthSize = (stored[headSize] & 3) + 1U;
  while (frame.size() > lengthSize) {
    std::size_t size = 0;
    for (std::size_t i = 0; i < lengthSize; ++i) size = size << 8 | static_cast<std::uint8_t>(frame[i]);
    frame.remove_prefix(lengthSize);
    constexpr int picture = 1, firstPart = 2;
    const int type = frame[0] & 0x1F;
    if (type == keyFrame || type == picture || type == firstPart) return frame;
    frame.remove_prefix(std::min(frame.size(), size));
  }
  return "";
}

Settings readSettings(std::string_view stored) {
  Settings settings;
  settings.isKnown = false;
  if (stored.size() <= headSize + 1) return settings;
  std::string_view rest = stored.substr(headSize + 1);
  const std::string_view sequence = firstSet(&rest, 0x1F), picture = firstSet(&rest, 0xFF);
  if (sequence.empty() || picture.empty()) return settings;
  settings.isKnown = true;
  readSequence(sequence, &settings);
  readPicture(picture, &settings);
  constexpr std::uint32_t most = 1 << 10;  // blocks on each side
  settings.isKnown &= settings.width <= most && settings.height <= most && settings.frameNumberBits <= 16 &&
                      settings.orderBits <= 16;
  return settings;
}

std::string blackFrame(std::string_view stored, const Settings& settings,
                       std::optional<std::uint32_t> keyNumber, Place place) {
  BitWriter out;
  writeHead(settings, keyNumber, place, &out);
  settings.usesArithmetic ? writeArithmeticBlocks(settings, &out) : writePlainBlocks(settings, &out);
  constexpr char isNeeded = 0x60, picture = 1;
  const std::string frame =
      static_cast<char>(isNeeded | (keyNumber ? keyFrame : picture)) + guarded(out.bytes());
  std::string result;
  for (int i = stored[headSize] & 3; i >= 0; --i) result += static_cast<char>(frame.size() >> 8 * i);
  return result + frame;
}

}  // namespace

bool beginsAnewInH264(std::string_view frame, std::string_view settings) {
  const std::string_view picture = pictureIn(frame, settings);
  return picture.empty() || (picture[0] & 0x1F) == keyFrame;
}

std::string blackPictureOfH264(std::string_view stored, std::uint32_t number) {
  const Settings settings = readSettings(stored);
  return settings.isKnown ? blackFrame(stored, settings, number, {}) : "";
}

std::string blackHalfwayInH264(std::string_view next, std::string_view stored) {
  const Settings settings = readSettings(stored);
  const std::string_view picture = pictureIn(next, stored);
  if (!settings.isKnown || settings.orderBits == 0 || picture.empty()) return "";
  const Place place = placeOf(picture, settings);
  const std::uint32_t half = 1U << (settings.orderBits - 1),
                      before = (place.decoded - 1) & ((1U << settings.frameNumberBits) - 1);
  return place.shown > half ? blackFrame(stored, settings, std::nullopt, {before, half}) : "";
}

/*
 * Builds black H.264 frames bit by bit from stored decoder settings. readSettings takes the first
 * sequence set and the first picture set apart into Settings, whose isKnown tells whether such a
 * decoder can be served. blackFrame then writes a head, the blocks in the coding the settings ask
 * for, and the length in front. Head and blocks must keep exactly to the fields and widths that
 * the sets announce, since a decoder finds a field only by its place behind the others.
 */
#include "editing/black_h264.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "editing/coded_bits.h"

namespace {

// What the two parameter sets say that matters for a frame without light.
struct Settings {
  bool isKnown = true;
  int frameNumberBits = 0, orderBits = 0;
  bool hasOrderOffsets = false, hasFields = false, isFullRange = false;
  std::uint32_t width = 0, height = 0;  // in blocks of 16 pixels
  std::uint32_t id = 0;
  bool usesArithmetic = false, hasBottomOrder = false, hasFilter = false, hasRedundancy = false;
  int quantizer = 0;
};

void skipScaling(BitReader& bits, int lists) {
  for (int list = 0; list < lists; ++list) {
    if (!bits.flag()) continue;
    const int size = list < 6 ? 16 : 64;
    // A list ends early when a step leads to 0, for then no more steps are stored: a first step of
    // -8 gives (8 - 8 + 256) % 256 = 0, and reading stops after one number.
    for (int i = 0, last = 8, next = 8; i < size && next != 0; ++i) {
      next = (last + bits.signedNumber() + 256) % 256;
      last = next ? next : last;
    }
  }
}

void readSequence(std::string_view stored, Settings* settings) {
  BitReader bits(stored.substr(std::min<std::size_t>(stored.size(), 1)));
  const std::uint32_t profile = bits.read(8);
  bits.read(16);
  bits.number();
  constexpr std::array high = {100U, 110U, 122U, 244U, 44U, 83U, 86U, 118U, 128U};
  if (std::ranges::find(high, profile) != high.end()) {
    const bool hasHalfColors = bits.number() == 1;
    // With | instead of || both numbers are read in any case, so the reader stays in step.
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
  if (settings->hasFields) {
    // Where fields are possible the stored height counts pairs of rows: 34 of them are 68 rows of
    // blocks, or 1088 pixels.
    settings->height *= 2;
    if (bits.flag()) settings->isKnown = false;  // each pair of blocks may be fields
  }
  bits.flag();
  if (bits.flag()) {
    for (int side = 0; side < 4; ++side) bits.number();
  }
  settings->isFullRange = readsFullRange(bits);
}

void readPicture(std::string_view stored, Settings* settings) {
  BitReader bits(stored.substr(std::min<std::size_t>(stored.size(), 1)));
  settings->id = bits.number();
  bits.number();
  settings->usesArithmetic = bits.flag();
  settings->hasBottomOrder = bits.flag();
  if (bits.number() != 0) settings->isKnown = false;  // blocks in another order
  bits.number();
  bits.number();
  bits.read(3);
  // Stored as the distance from 26, so -3 means 23. The head adds 0 to it, and the arithmetic
  // coder derives its first expectations from it, so these must agree.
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
  // The caller makes sure that the picture is not empty, as substr would throw otherwise. The
  // layout read is that of a picture which is no key frame.
  BitReader bits(picture.substr(1, 64));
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
  // A key frame has two flags about keeping older pictures, another needed picture has one; here
  // they are 0.
  out->write(0, keyNumber ? 2 : 1);
  out->number(0);
  if (settings.hasFilter) out->number(1);  // it is not needed
}

// The first block has its pixels, and each other one is like its neighbours.
void writePixels(const Settings& settings, BitWriter* out) {
  const std::uint32_t black = settings.isFullRange ? 0 : 16;
  constexpr std::uint32_t noColor = 128;
  out->fill(0);
  for (int i = 0; i < 256; ++i) out->write(black, 8);
  for (int i = 0; i < 128; ++i) out->write(noColor, 8);
}

void writePlainBlocks(const Settings& settings, BitWriter* out) {
  constexpr std::uint32_t ownPixels = 25, likeNeighbours = 3;
  out->number(ownPixels);
  writePixels(settings, out);
  for (std::uint32_t i = 1; i < settings.width * settings.height; ++i) {
    // Kind 3 predicts the whole block from the mean of its neighbours' edges. The zeros ask the
    // same for the colours and leave the quantizer unchanged.
    out->number(likeNeighbours);
    out->number(0);
    out->number(0);
    // Nothing is added, which is written otherwise beside the block with pixels.
    const bool isBesideFirst = i == 1 ? settings.width > 1 : i == settings.width;
    // The code for no levels depends on how many the neighbours have, and raw pixels count as 16.
    // So the blocks right of and below the first need the six-bit code, while the others take a
    // single 1. In a picture one block wide, block 1 is the one below.
    isBesideFirst || (i == 1 && settings.width == 1) ? out->write(3, 6) : out->write(1, 1);
  }
  out->bit(1);
  out->fill(0);
}

// The same by arithmetic coding.
void writeArithmeticBlocks(const Settings& settings, BitWriter* out) {
  const auto begin = [&](int slope, int offset) { return expectationAt(slope, offset, settings.quantizer); };
  // By how many neighbours, on the left and above, are of such kinds too.
  Expectation isWhole[] = {begin(20, -15), begin(2, 54), begin(3, 74)};
  Expectation addsLight = begin(-28, 127), addsColor = begin(-23, 104);
  Expectation kindHigh = begin(-1, 54), kindLow = begin(7, 51);
  Expectation colorKind = begin(-9, 83), quantizerChange = begin(0, 41);
  Expectation addsLevel[] = {begin(-17, 123), begin(-12, 115), begin(-16, 122), begin(-11, 115)};

  out->fill(1);
  ArithmeticWriter writer(out);
  // True and then an end announce raw pixels. Arithmetic coding stops for them and goes on behind
  // them with the same expectations, so isWhole[0] keeps what it learned here.
  writer.write(true, isWhole[0]);
  writer.writeEnd(true);
  writePixels(settings, out);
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
    // In a picture 120 blocks wide, block 1 gets index 3, block 2 gets 2, block 240 gets 1 and
    // block 121 gets 0.
    writer.write(false, addsLevel[leftAdds + 2 * aboveAdds]);
  }
  writer.writeEnd(true);
  // The end of arithmetic coding has already written the closing 1 that writePlainBlocks adds
  // itself.
  out->fill(0);
}

// The first of some parameter sets, each behind its length; the rest begins behind them.
std::string_view firstSet(std::string_view* rest, int countMask) {
  std::string_view first;
  if (rest->empty()) return first;
  const auto byteAt = [&](std::size_t place) { return static_cast<std::uint8_t>((*rest)[place]); };
  int count = byteAt(0) & countMask;
  rest->remove_prefix(1);
  // The loop passes over the other sets too, so that rest stands at what follows them. Sizes are
  // cut to what is there, so truncated settings give a shorter set.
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
  // The order matters: the first call moves rest on to the picture sets.
  const std::string_view sequence = firstSet(&rest, 0x1F), picture = firstSet(&rest, 0xFF);
  if (sequence.empty() || picture.empty()) return settings;
  settings.isKnown = true;
  readSequence(sequence, &settings);
  readPicture(picture, &settings);
  constexpr std::uint32_t most = 1 << 10;  // blocks on each side
  // These limits keep width * height at 2^20 or less, and the shifts by these bit counts inside 32
  // bits.
  settings.isKnown &= settings.width <= most && settings.height <= most && settings.frameNumberBits <= 16 &&
                      settings.orderBits <= 16;
  return settings;
}

std::string blackFrame(std::string_view stored, const Settings& settings,
                       std::optional<std::uint32_t> keyNumber, Place place) {
  BitWriter out;
  writeHead(settings, keyNumber, place, &out);
  settings.usesArithmetic ? writeArithmeticBlocks(settings, &out) : writePlainBlocks(settings, &out);
  // The first byte becomes 0x65 for a key frame and 0x61 for another picture.
  constexpr char isNeeded = 0x60, picture = 1;
  const std::string frame =
      static_cast<char>(isNeeded | (keyNumber ? keyFrame : picture)) + guarded(out.bytes());
  std::string result;
  // The length counts the guarded bytes, highest byte first: 300 in four bytes is 0, 0, 1, 44.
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
  // With 8 bits half is 128. The decoding number steps back by one and wraps: with 4 bits, 0
  // becomes 15.
  const std::uint32_t half = 1U << (settings.orderBits - 1),
                      before = (place.decoded - 1) & ((1U << settings.frameNumberBits) - 1);
  // Seen from 0, a number up to 128 counts as later, but 200 would count as earlier. A black
  // picture at 128 divides the way, for 200 is only 72 further on.
  return place.shown > half ? blackFrame(stored, settings, std::nullopt, {before, half}) : "";
}

/*
 * Makes a black H.265 frame out of independent parts, one for each row of largest blocks within
 * each tile. For each part, writeHead tells the place and the quantizer, a new BlackRow codes the
 * blocks, and the bytes are joined behind their length in the order of decoding. The first piece
 * of a part carries the one level that takes half light down to black. Both writers must follow
 * the settings field by field, as many flags exist only where these say so.
 */
#include "editing/black_h265.h"

#include <bit>
#include <cstdint>
#include <utility>
#include <vector>

#include "editing/coded_bits.h"
#include "editing/settings_of_h265.h"

namespace {

// With it each step of light is a whole number of steps in what is coded, whatever the size of the block and the depth.
constexpr int evenQuantizer = 28;

// Slope and offset are packed into one byte: 154 holds 9 and 10, hence a slope of 0 and an offset
// of 64. writeHead must set this same quantizer, since decoders derive their expectations from it.
Expectation expect(int value) {
  return expectationAt((value >> 4) * 5 - 45, ((value & 15) << 3) - 16, evenQuantizer);
}

// A row of largest blocks, which knows nothing of others. Pixels are what their neighbours are, so only the first ones are
// coded: there are none beside them, and half the light is expected.
class BlackRow {
 public:
  BlackRow(const SettingsOfH265& settings, BitWriter* out)
      : settings_(settings), writer_(out), above_(static_cast<std::size_t>(settings.width) / smallest) {}

  void write(int row, int firstColumn, int endColumn) {
    for (int column = firstColumn; column < endColumn; ++column) {
      writeBlock(column << settings_.largestBlock, row << settings_.largestBlock, settings_.largestBlock, 0);
      writer_.writeEnd(column + 1 == endColumn);
    }
  }

 private:
  static constexpr int smallest = 8;

  void writeBlock(int x, int y, int size, int splits) {
    const int length = 1 << size;
    if (x >= settings_.width || y >= settings_.height) return;
    const bool fits = x + length <= settings_.width && y + length <= settings_.height;
    const auto column = static_cast<std::size_t>(x / smallest),
               line = static_cast<std::size_t>(y / smallest % 8);
    if (fits && size > settings_.smallestBlock)
      writer_.write(false, isSplit_[(left_[line] > splits) + (above_[column] > splits)]);
    // A block across the border must be split, so no flag says so. With 1080 lines and blocks of
    // 64, the last row at 1024 splits down to 8 pixels at 1072, and the pieces from 1080 on are
    // left out.
    if (!fits && size > settings_.smallestBlock) {
      for (int part = 0; part < 4; ++part)
        writeBlock(x + (part % 2) * length / 2, y + (part / 2) * length / 2, size - 1, splits + 1);
      return;
    }
    for (std::size_t i = 0; i < static_cast<std::size_t>(length / smallest); ++i)
      left_[line + i] = above_[column + i] = splits;

    if (settings_.canBeExact) writer_.write(false, isExact_);
    if (size == settings_.smallestBlock) writer_.write(true, isWhole_);
    if (size >= settings_.smallestRaw && size <= settings_.largestRaw) writer_.writeEnd(false);
    writer_.write(true, isLikeNeighbours_);
    writer_.writeEven(0, 1);
    if (settings_.colors > 0) writer_.write(false, hasOwnColors_);
    writePart(size, 0);
  }

  void writePart(int size, int splits) {
    // Above the largest size a split goes without saying and is not written; from there down the
    // flag refuses one.
    const bool isSplit = size > settings_.largestPart;
    if (!isSplit && size > settings_.smallestPart && splits < settings_.mostSplits)
      writer_.write(false, isPartSplit_[5 - size]);
    const bool hasTwice = settings_.colors == 2 && !isSplit;
    // Colour flags stand only at the top: once they are false there, deeper parts do not repeat
    // them.
    for (std::uint32_t i = 0; splits == 0 && settings_.colors > 0 && i < (hasTwice ? 4U : 2U); ++i)
      writer_.write(false, addsColor_);
    for (int part = 0; isSplit && part < 4; ++part) writePart(size - 1, splits + 1);
    if (isSplit) return;
    const bool isFirst = std::exchange(isFirst_, false);
    writer_.write(isFirst, addsLight_[splits == 0]);
    if (isFirst) writeLight(size);
  }

  // How much less it is than half the light, in all pixels alike.
  void writeLight(int size) {
    if (settings_.changesQuantizer) writer_.write(false, quantizerChange_);
    // Ending at the first place across and down leaves a single level, the mean of the part.
    writer_.write(false, lastAcross_[size - 3]);
    writer_.write(false, lastDown_[size - 3]);
    writer_.write(true, isMoreThanOne_);
    writer_.write(true, isMoreThanTwo_);
    writer_.writeEven(1, 1);
    // A step is 16 of 256 values: 128 - 7 * 16 is 16, and 128 - 8 * 16 is 0.
    const std::uint32_t steps = settings_.isFullRange ? 8 : 7;
    // The level is steps << size. The flags above tell 3 of it, and the shortest codes, not used
    // here, would cover 3 more. For size 5 and 8 steps, 256 - 6 = 250; taking off 1, 2, 4 and so
    // on up to 64 leaves 123 and 7 bits, so 2046 is written in 11 bits and 123 in 7.
    std::uint32_t rest = (steps << size) - 3 - 3;
    int bits = 0;
    for (; rest >= 1U << bits; ++bits) rest -= 1U << bits;
    writer_.writeEven((1U << (4 + bits)) - 2, 4 + bits);
    writer_.writeEven(rest, bits);
  }

  const SettingsOfH265& settings_;
  ArithmeticWriter writer_;
  bool isFirst_ = true;
  // Depth 0 also stands for a neighbour outside this part, since neither is ever greater than
  // splits.
  int left_[8] = {};        // how often the neighbours were split
  std::vector<int> above_;  // in this row
  Expectation isSplit_[3] = {expect(139), expect(141), expect(157)};
  Expectation isExact_ = expect(154), isWhole_ = expect(184), isLikeNeighbours_ = expect(184),
              hasOwnColors_ = expect(63);
  Expectation isPartSplit_[3] = {expect(153), expect(138), expect(138)};
  Expectation addsColor_ = expect(94), addsLight_[2] = {expect(111), expect(141)},
              quantizerChange_ = expect(154);
  // Where what is coded ends, for each size.
  Expectation lastAcross_[3] = {expect(125), expect(125), expect(111)},
              lastDown_[3] = {expect(125), expect(125), expect(111)};
  Expectation isMoreThanOne_ = expect(92), isMoreThanTwo_ = expect(138);
};

void writeHead(const SettingsOfH265& settings, int address, BitWriter* out) {
  constexpr std::uint32_t onlyKeyBlocks = 2;
  out->bit(address == 0);
  out->bit(0);
  out->number(settings.id);
  if (address > 0) {
    if (settings.hasDependentParts) out->bit(0);
    const int count = settings.columns.back() * settings.rows.back();
    // The address takes as many bits as the highest one: for 510 blocks, 509 needs 9.
    out->write(static_cast<std::uint32_t>(address), std::bit_width(static_cast<unsigned>(count - 1)));
  }
  out->write(0, settings.extraBits);
  out->number(onlyKeyBlocks);
  if (settings.tellsWhetherShown) out->bit(1);
  if (settings.hasOffsets) out->write(0, settings.colors > 0 ? 2 : 1);
  out->signedNumber(evenQuantizer - settings.quantizer);
  if (settings.hasColorQuantizers) out->number(0), out->number(0);
  if (settings.canChangeFilter) out->bit(0);
  if (settings.filtersAcrossParts) out->bit(0);
  if (settings.hasEntries) out->number(0);
  if (settings.hasExtension) out->number(0);
  out->bit(1);
  out->fill(0);
}

}  // namespace

// Each row of a tile is a part of its own: so it does not matter whether decoders are to work on several at once.
std::string blackPictureOfH265(std::string_view stored) {
  const SettingsOfH265 settings = readSettingsOfH265(stored);
  if (!settings.isKnown) return "";
  constexpr std::size_t lengthPlace = 21;
  std::string all;
  const auto add = [&](int row, int first, int end) {
    BitWriter out;
    writeHead(settings, row * settings.columns.back() + first, &out);
    BlackRow(settings, &out).write(row, first, end);
    out.fill(0);
    constexpr std::string_view keyFrame = "\x28\1";
    const std::string part = std::string(keyFrame) + guarded(out.bytes());
    for (int i = stored[lengthPlace] & 3; i >= 0; --i) all += static_cast<char>(part.size() >> 8 * i);
    all += part;
  };
  // Tiles come one after the other, each with its rows. With column borders 0, 10 and 20 the
  // addresses run 0, 20, 40 to the tile's last row, and only then 10, 30, 50.
  for (std::size_t tileRow = 1; tileRow < settings.rows.size(); ++tileRow) {
    for (std::size_t column = 1; column < settings.columns.size(); ++column) {
      for (int row = settings.rows[tileRow - 1]; row < settings.rows[tileRow]; ++row)
        add(row, settings.columns[column - 1], settings.columns[column]);
    }
  }
  return all;
}

/*
 * Finds the first sequence set and the first picture set in the stored record and reads the
 * settings from them bit by bit. The fields carry no marks, so even what nobody wants has to be
 * read past in its exact order and length. The sequence comes first, as its size in blocks gives
 * the outer edges that the tiles of the picture set divide. What can't be read or isn't supported
 * clears isKnown, so callers have to look at that before the other settings.
 */
#include "editing/settings_of_h265.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "editing/coded_bits.h"

namespace {

// The profile and level of the whole stream take 96 bits. With further layers, eight pairs of
// flags follow, however many layers there are; a pair with both set means 96 more bits behind the
// flags.
void skipProfile(BitReader& bits, int layers) {
  constexpr int profile = 88, level = 8;
  bits.skip(profile + level);
  std::uint32_t size = 0;
  for (int i = 0; layers > 0 && i < 8; ++i) {
    if (bits.flag()) size += profile;
    if (bits.flag()) size += level;
  }
  bits.skip(static_cast<int>(size));
}

// Which pictures others may build upon: by how much earlier or later each is shown. Most lists only say how they differ from
// the one before.
void skipReferences(BitReader& bits) {
  constexpr std::uint32_t mostLists = 64, mostPictures = 16;
  std::vector<std::int64_t> last;
  const std::uint32_t lists = std::min(bits.number(), mostLists);
  for (std::uint32_t list = 0; list < lists; ++list) {
    std::vector<std::int64_t> pictures;
    if (list > 0 && bits.flag()) {
      const bool isEarlier = bits.flag();
      const std::int64_t by = std::int64_t{bits.number()} + 1, difference = isEarlier ? -by : by;
      // The picture that the last list belongs to can be listed too; it comes after the others, at
      // distance 0.
      last.push_back(0);
      for (const std::int64_t each : last) {
        // The second flag is stored only where the first is not set, so the short cut of || is
        // what keeps the place in the bits.
        const bool isListed = bits.flag() || bits.flag();
        // A sum of 0 would be the picture itself. From -1, -3, 2 and the added 0, all listed, a
        // difference of -1 makes -2, -4, 1 and -1, sorted to -1, -2, -4, 1.
        if (isListed && each + difference != 0) pictures.push_back(each + difference);
      }
      // In the order in which the next list names them.
      std::ranges::sort(pictures, [](std::int64_t a, std::int64_t b) {
        return (a < 0) != (b < 0) ? a < 0 : std::abs(a) < std::abs(b);
      });
    } else {
      const std::uint32_t earlier = std::min(bits.number(), mostPictures),
                          later = std::min(bits.number(), mostPictures);
      for (std::uint32_t i = 0; i < earlier + later; ++i) {
        const std::int64_t by = std::int64_t{bits.number()} + 1;
        // Distances add up from one picture to the next, but the later ones start from 0 again and
        // not from the last earlier one.
        const std::int64_t before = i == 0 || i == earlier ? 0 : pictures.back();
        pictures.push_back(i < earlier ? before - by : before + by);
        bits.flag();
      }
    }
    last = std::move(pictures);
  }
}

// The cap keeps sums of such numbers small, even from damaged data.
int smallNumber(BitReader& bits) { return static_cast<int>(std::min(bits.number(), 255U)); }

void readSequence(std::string_view stored, SettingsOfH265* settings) {
  BitReader bits(stored);
  bits.skip(16 + 4);
  const int layers = static_cast<int>(bits.read(3));
  bits.flag();
  skipProfile(bits, layers);
  bits.number();
  settings->colors = bits.number();
  // This sets isKnown anew, so it has to stay ahead of the lines that clear it.
  settings->isKnown = settings->colors <= 2;
  // A capped size of 65536 is still beyond what readSettingsOfH265 accepts, so it is refused and
  // not mistaken for a real one.
  settings->width = static_cast<int>(std::min(bits.number(), 1U << 16));
  settings->height = static_cast<int>(std::min(bits.number(), 1U << 16));
  // Margins to cut off are passed over: width and height stay those of the coded picture.
  if (bits.flag()) {
    for (int side = 0; side < 4; ++side) bits.number();
  }
  bits.number();
  bits.number();
  const int orderBits = smallNumber(bits) + 4;
  // Three numbers for each layer, or for the highest one alone: with layers at 2, three rounds if
  // the flag is set and else one.
  for (int layer = bits.flag() ? 0 : layers; layer <= layers; ++layer) {
    for (int i = 0; i < 3; ++i) bits.number();
  }
  // Sizes are stored as exponents, the larger one as a difference: 0 and 3 give 3 and 6, which are
  // blocks of 8 to 64 pixels.
  settings->smallestBlock = smallNumber(bits) + 3;
  settings->largestBlock = settings->smallestBlock + smallNumber(bits);
  settings->smallestPart = smallNumber(bits) + 2;
  settings->largestPart = settings->smallestPart + smallNumber(bits);
  bits.number();
  settings->mostSplits = smallNumber(bits);
  if (bits.flag() && bits.flag()) settings->isKnown = false;  // what it leaves out
  bits.flag();
  settings->hasOffsets = bits.flag();
  if (bits.flag()) {
    bits.read(8);
    settings->smallestRaw = smallNumber(bits) + 3;
    settings->largestRaw = settings->smallestRaw + smallNumber(bits);
    bits.flag();
  }
  skipReferences(bits);
  if (bits.flag()) {
    // An entry is an order number and one flag, so 9 bits when orderBits is 8.
    for (std::uint32_t left = std::min(bits.number(), 32U); left > 0; --left) bits.skip(orderBits + 1);
  }
  bits.read(2);
  settings->isFullRange = readsFullRange(bits);
}

// Rounds the places and not the widths, so that the last one is exactly the size: 3 parts of 10
// give 0, 3, 6, 10.
std::vector<int> evenPlaces(int count, int size) {
  std::vector<int> places;
  for (int i = 0; i <= count; ++i) places.push_back(i * size / count);
  return places;
}

// Expects the outer edges at the end of columns and rows, where readSettingsOfH265 puts them
// beforehand.
void readTiles(BitReader& bits, SettingsOfH265* settings) {
  const int columns = smallNumber(bits) + 1, rows = smallNumber(bits) + 1;
  const int width = settings->columns.back(), height = settings->rows.back();
  if (bits.flag()) {
    settings->columns = evenPlaces(columns, width);
    settings->rows = evenPlaces(rows, height);
  } else {
    const auto read = [&](int count, int end, std::vector<int>* places) {
      *places = {0};
      // The last part has no stored width, as it reaches to the end: 3 parts of 10 with the
      // numbers 2 and 3 give 0, 3, 7, 10.
      for (; count > 1; --count) places->push_back(places->back() + smallNumber(bits) + 1);
      places->push_back(end);
    };
    read(columns, width, &settings->columns);
    read(rows, height, &settings->rows);
  }
  bits.flag();
  const auto areInOrder = [](const std::vector<int>& places) {
    // Equal neighbours count as disorder too: 4 even parts of 3 blocks would give 0, 0, 1, 2, 3,
    // with an empty tile.
    return std::ranges::adjacent_find(places, std::greater_equal<>()) == places.end();
  };
  settings->isKnown &= areInOrder(settings->columns) && areInOrder(settings->rows);
}

void readPicture(std::string_view stored, SettingsOfH265* settings) {
  BitReader bits(stored);
  bits.skip(16);
  settings->id = bits.number();
  bits.number();
  settings->hasDependentParts = bits.flag();
  settings->tellsWhetherShown = bits.flag();
  settings->extraBits = static_cast<int>(bits.read(3));
  bits.read(2);
  bits.number();
  bits.number();
  settings->quantizer = 26 + bits.signedNumber();
  bits.read(2);
  settings->changesQuantizer = bits.flag();
  if (settings->changesQuantizer) bits.number();
  bits.number();
  bits.number();
  settings->hasColorQuantizers = bits.flag();
  bits.read(2);
  settings->canBeExact = bits.flag();
  const bool hasTiles = bits.flag(), isInRows = bits.flag();
  settings->hasEntries = hasTiles || isInRows;
  settings->isKnown &= !hasTiles || !isInRows;  // decoders don't know both together
  if (hasTiles) readTiles(bits, settings);
  settings->filtersAcrossParts = bits.flag();
  if (bits.flag()) {
    settings->canChangeFilter = bits.flag();
    // The stored flag says that the filter is off; its two numbers follow only when it is on.
    const bool hasFilter = !bits.flag();
    settings->filtersAcrossParts &= hasFilter;
    if (hasFilter) bits.number(), bits.number();
  }
  if (bits.flag()) settings->isKnown = false;  // what it leaves out
  bits.flag();
  bits.number();
  settings->hasExtension = bits.flag();
  if (bits.flag() && bits.flag()) settings->isKnown = false;  // more ways to code colours
}

// The first set of a kind.
std::string_view setIn(std::string_view stored, int kind) {
  std::size_t place = 22;
  // The highest byte comes first. Bytes past the end count as 0, so a record that was cut off ends
  // the loops below.
  const auto number = [&](int size) {
    std::size_t value = 0;
    for (; size > 0; --size, ++place)
      value = value << 8 | (place < stored.size() ? static_cast<std::uint8_t>(stored[place]) : 0U);
    return value;
  };
  for (std::size_t kinds = number(1); kinds > 0 && place < stored.size(); --kinds) {
    const bool isWanted = (number(1) & 0x3F) == static_cast<std::size_t>(kind);
    for (std::size_t count = number(2); count > 0 && place < stored.size(); --count) {
      const std::size_t size = number(2);
      // The check matters because substr throws for a place beyond the end; a size that is too
      // large is merely cut.
      if (isWanted && place < stored.size()) return stored.substr(place, size);
      place += size;
    }
  }
  return "";
}

}  // namespace

SettingsOfH265 readSettingsOfH265(std::string_view stored) {
  constexpr int ofSequence = 33, ofPicture = 34;
  const std::string_view sequence = setIn(stored, ofSequence), picture = setIn(stored, ofPicture);
  SettingsOfH265 settings;
  if (!sequence.empty()) readSequence(sequence, &settings);
  constexpr int longest = 1 << 14;
  // The exponent can be far above 6 in damaged data, and shifting an int that far is undefined.
  const int smallest = 1 << std::min(settings.smallestBlock, 6);
  settings.isKnown &= !picture.empty() && settings.width > 0 && settings.height > 0 &&
                      settings.width <= longest && settings.height <= longest &&
                      settings.width % smallest == 0 && settings.height % smallest == 0 &&
                      settings.largestBlock >= 4 && settings.largestBlock <= 6 && settings.largestPart >= 3 &&
                      settings.largestPart <= 5;
  if (!settings.isKnown) return settings;
  const auto blocks = [&](int size) {
    // Rounds up, since a block at the edge may be filled in part: 1080 pixels in blocks of 64 are
    // 17.
    return (size + (1 << settings.largestBlock) - 1) >> settings.largestBlock;
  };
  settings.columns = {0, blocks(settings.width)};
  settings.rows = {0, blocks(settings.height)};
  readPicture(picture, &settings);
  return settings;
}

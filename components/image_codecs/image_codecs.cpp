// Compressors and decompressors for images of every depth: 'rle ', 'rpza' and 'smc ' (formats.md).
#include "host/components.h"
#include "kinds.h"
#include "shared/big_endian.h"

namespace {

// What the search for a chain of codecs reads: each depth comes out as it is, and something else has to move,
// cut and convert it.
std::string abilitiesOf(const ImageKind& kind) {
  constexpr std::uint32_t drawsInPlace = 1, isNeverLastOnScreen = 0x20;
  std::string all;
  for (const std::int16_t depth : allDepths) {
    if (!hasDepth(kind, depth)) continue;
    const auto format = static_cast<std::uint32_t>(pixelFormatOf(depth));
    std::string one = atom('srct', words({kind.type, static_cast<std::uint32_t>(depth)})) +
                      atom('dstp', words({format})) + atom('mtrx', words({drawsInPlace}));
    if (kind.hasDifferences) one += atom('requ', words({isNeverLastOnScreen}));
    all += atom('cha ', one);
  }
  return atom('chrs', all) + words({8, 0});
}

// Those that keep the most come first, since sessions take the first one.
std::string formatsOf(const ImageKind& kind) {
  std::string formats;
  for (const std::int16_t depth : {32, 16, 8, 4, 2, 1, 40, 36, 34, 33}) {
    if (hasDepth(kind, depth)) append(&formats, static_cast<std::uint32_t>(depth));
  }
  return formats;
}

template <const ImageKind& kind>
struct Registrations {
  const std::string abilities = abilitiesOf(kind), formats = formatsOf(kind);
  const ComponentResource reads[1] = {{'ccha', 1, abilities}}, writes[1] = {{'cpix', 1, formats}};
  static constexpr std::uint32_t flags =
      componentIsThreadSafe | (kind.hasDifferences ? compressesTemporally : 0);
  const ComponentRegistration decompressor{
      {'imdc', kind.type, 'vlmr', flags, 0}, 1, kind.name, decompressorOperations<kind>(), reads};
  const ComponentRegistration compressor{
      {'imco', kind.type, 'vlmr', flags, 0}, 1, kind.name, compressorOperations<kind>(), writes};
};

struct Codecs {
  const Registrations<runs> first{};
  const Registrations<colorCells> second{};
  const Registrations<indexCells> third{};
  const ComponentRegistration all[6] = {first.decompressor, first.compressor,   second.decompressor,
                                        second.compressor,  third.decompressor, third.compressor};
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const Codecs& codecs = *new Codecs;
  *count = std::size(codecs.all);
  return codecs.all;
}

// Compressors and decompressors for images of every depth (formats.md).
#include <array>
#include <string>
#include <vector>

#include "host/components.h"
#include "kinds.h"
#include "kinemo/own_plug_ins/codec_abilities.h"
#include "shared/big_endian.h"

namespace {

// What the search for a chain of codecs reads: each depth comes out as it is, and something else has to move,
// cut and convert it.
std::string abilitiesOf(const ImageKind& kind) {
  constexpr std::uint32_t drawsInPlace = 1;
  std::string all;
  for (const std::int16_t depth : allDepths) {
    if (!hasDepth(kind, depth)) continue;
    const auto format = static_cast<std::uint32_t>(pixelFormatOf(depth));
    std::string one = atom(wayFrom, words({kind.type, static_cast<std::uint32_t>(depth)})) +
                      atom(wayTo, words({format})) + atom(wayMatrices, words({drawsInPlace}));
    if (kind.hasDifferences) one += atom(wayRequirements, words({isNeverLastOnScreen}));
    all += atom(codecWay, one);
  }
  return atom(listOfWays, all) + words({8, 0});
}

// Those that keep the most come first, since sessions take the first one.
std::string formatsOf(const ImageKind& kind) {
  std::string formats;
  for (const std::int16_t depth : {32, 16, 8, 4, 2, 1, 40, 36, 34, 33}) {
    if (hasDepth(kind, depth)) append(&formats, static_cast<std::uint32_t>(depth));
  }
  return formats;
}

struct Texts {
  std::string abilities, formats;
  ComponentResource reads, writes;
};

std::vector<ComponentRegistration> registrations() {
  // The registry reads them later.
  static auto& texts = *new std::array<Texts, std::size(kinds)>;
  std::vector<ComponentRegistration> all;
  for (std::size_t i = 0; i < std::size(kinds); ++i) {
    const ImageKind& kind = kinds[i];
    Texts& own = texts[i];
    own.abilities = abilitiesOf(kind);
    own.formats = formatsOf(kind);
    own.reads = {codecWays, 1, own.abilities};
    own.writes = {codecFormats, 1, own.formats};
    const std::uint32_t flags = componentIsThreadSafe | (kind.hasDifferences ? compressesTemporally : 0);
    all.push_back(
        {{'imdc', kind.type, 'vlmr', flags, 0}, 1, kind.name, decompressorOperations(i), {&own.reads, 1}});
    all.push_back(
        {{'imco', kind.type, 'vlmr', flags, 0}, 1, kind.name, compressorOperations(i), {&own.writes, 1}});
  }
  return all;
}

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const auto& all = *new std::vector(registrations());
  *count = all.size();
  return all.data();
}

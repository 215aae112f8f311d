/*
 * Turns the bytes in which decompressors describe themselves into CodecAbilities, and caches the
 * result for all of them. A request for the cache compares the registry's seed and, if that has
 * changed, goes through the registered decompressors. For each one the bytes come from its own
 * resource or else from a table of supplied ones, and are then read as nested atoms: groups, ways
 * within them, and leaves that each fill in part of a way. Reading is strict, so one bad leaf
 * costs the codec its whole characterization. The cache is shared by all threads under the codec
 * manager's characterisationLock.
 */
#include "imagesequence/chain/abilities.h"

#include <algorithm>
#include <span>

#include "foundation/mutexes.h"
#include "foundation/resource_file.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"

namespace {

struct AtomHead {
  Big<std::int32_t> size;  // counts the head
  Big<OSType> type;
};

// Goes through the atoms that stand one behind the other.
class Atoms {
 public:
  explicit Atoms(std::string_view bytes) : rest_(bytes) {}

  // False at the end, and before an atom that does not fit.
  bool next() {
    if (rest_.empty() || isBroken_) return false;
    const auto* head = reinterpret_cast<const AtomHead*>(rest_.data());
    // The length is tested first, so that `size` is not read beyond the end. A size below 8 is
    // refused, as 0 would never advance and a negative one would turn huge when cast. With 20
    // bytes left, a size of 12 gives 4 bytes of data and leaves 8.
    isBroken_ = rest_.size() < sizeof *head || head->size < static_cast<std::int32_t>(sizeof *head) ||
                static_cast<std::size_t>(head->size) > rest_.size();
    if (isBroken_) return false;
    type = head->type;
    data = rest_.substr(sizeof *head, static_cast<std::size_t>(head->size) - sizeof *head);
    rest_.remove_prefix(static_cast<std::size_t>(head->size));
    return true;
  }
  // Tells, after next() has returned false, whether the list was cut short or simply ended.
  bool isBroken() const { return isBroken_; }
  // An atom without a type ends a list at the top, whatever its size says.
  bool isAtEndMark() const {
    // Must be asked before next(), which would take a mark of size 0 for a broken atom. A rest
    // shorter than a head is no mark, and next() then finds it broken.
    const auto* head = reinterpret_cast<const AtomHead*>(rest_.data());
    return rest_.size() >= sizeof *head && head->type == 0;
  }

  OSType type = 0;
  std::string_view data;

 private:
  std::string_view rest_;
  bool isBroken_ = false;
};

using Words = std::span<const Big<std::uint32_t>>;

std::vector<OSType> listOf(Words words) { return {words.begin(), words.end()}; }

// The optional fields get a value only here, so an atom with 0 differs from a missing atom.
template <auto field>
bool readNumber(Words words, CodecAbilities& way) {
  way.*field = +words[0];
  return true;
}
// Only the lowest bit counts: 2 reads as false, 3 as true.
template <auto field>
bool readFlag(Words words, CodecAbilities& way) {
  way.*field = words[0] & 1;
  return true;
}

// Nine coefficients and then the processor make up the 10 words that knownLeaves demands. A
// coefficient with its top bit set becomes negative and is refused. Each atom adds another model,
// whereas a repeated atom of the other types overwrites.
bool readCosts(Words words, CodecAbilities& way) {
  CostModel model;
  for (std::size_t i = 0; i < std::size(model.coefficients); ++i) {
    model.coefficients[i] = static_cast<std::int32_t>(+words[i]);
    if (model.coefficients[i] < 0) return false;
  }
  model.processor = words[std::size(model.coefficients)];
  way.costs.push_back(model);
  return true;
}

struct Leaf {
  OSType type;
  // readLeaf checks this before it calls `read`, so the readers may index that many words without
  // a test of their own.
  std::size_t leastWords;
  bool (*read)(Words words, CodecAbilities& way);  // false when they make no sense
  bool isList = false;                             // of whole words
};
constexpr Leaf knownLeaves[] = {
    {wayFrom, 1,
     [](Words words, CodecAbilities& way) {
       way.source = words[0];
       // May be empty, as only the source is demanded.
       way.forms = listOf(words.subspan(1));
       return true;
     },
     true},
    {wayTo, 0, [](Words words, CodecAbilities& way) { return way.formats = listOf(words), true; }, true},
    {wayModes, 0, [](Words words, CodecAbilities& way) { return way.modes = listOf(words), true; }, true},
    {wayCosts, 10, readCosts},
    {wayAccuracy, 2,
     [](Words words, CodecAbilities& way) {
       way.leastAccuracy = words[0];
       way.mostAccuracy = words[1];
       // Bounds such as 0 and 1024 pass, while 600 and 500 are refused. The fields are already
       // changed by then, which does no harm because the whole result is dropped.
       return way.leastAccuracy <= way.mostAccuracy && way.mostAccuracy <= 1024;
     }},
    {waySizes, 2,
     [](Words words, CodecAbilities& way) {
       way.widthMultiple = static_cast<std::int32_t>(+words[0]);
       way.heightMultiple = static_cast<std::int32_t>(+words[1]);
       return true;
     }},
    {wayMatrices, 1, readNumber<&CodecAbilities::matrices>},
    {wayClip, 1, readNumber<&CodecAbilities::clip>},
    {wayMasks, 1, readNumber<&CodecAbilities::masks>},
    {wayRequirements, 1, readNumber<&CodecAbilities::requirements>},
    {wayFields, 1, readNumber<&CodecAbilities::fields>},
    {wayDithering, 1, readNumber<&CodecAbilities::dithering>},
    {wayExtracts, 1, readFlag<&CodecAbilities::extracts>},
    {wayIsForPreferred, 1, readFlag<&CodecAbilities::isOnlyForPreferred>},
    {wayShowsOverlay, 1, readFlag<&CodecAbilities::showsOverlay>},
    {wayIsIndirect, 1, readFlag<&CodecAbilities::isIndirect>},
    {wayTakesAnyBit, 1, readFlag<&CodecAbilities::takesAnyBit>},
    {wayWritesColors, 1, readFlag<&CodecAbilities::writesDestinationColors>},
    {wayIsFreeOnScreen, 1, readFlag<&CodecAbilities::costsNothingOnScreen>},
};

// One that nobody knows is passed over.
bool readLeaf(OSType type, std::string_view data, CodecAbilities* way) {
  const Leaf* const leaf = std::ranges::find(knownLeaves, type, &Leaf::type);
  if (leaf == std::end(knownLeaves)) return true;
  // Bytes after the last whole word are left out. Ten bytes thus make two words, enough for a
  // number, but a list of ten bytes is refused below. Surplus words of a leaf that is no list are
  // ignored.
  const Words words(reinterpret_cast<const Big<std::uint32_t>*>(data.data()), data.size() / 4);
  if (words.size() < leaf->leastWords || (leaf->isList && data.size() % 4 != 0)) return false;
  return leaf->read(words, *way);
}

// The leaves may come in any order, but the source and the formats must both be there. An empty
// list of formats is enough.
bool readWay(std::string_view bytes, CodecAbilities* way) {
  bool hasSource = false, hasFormats = false;
  Atoms leaves(bytes);
  while (leaves.next()) {
    if (!readLeaf(leaves.type, leaves.data, way)) return false;
    hasSource |= leaves.type == wayFrom;
    hasFormats |= leaves.type == wayTo;
  }
  return !leaves.isBroken() && hasSource && hasFormats;
}

// --- What the library knows of codecs that say nothing themselves

struct SuppliedCharacterization {
  Big<OSType> type, subtype, manufacturer;
  Big<std::uint32_t> flags, mask;
  Big<std::uint32_t> lowestVersion, highestVersion;
  Big<OSType> resourceType;
  Big<std::int16_t> resourceId;
  std::uint8_t unused[2];

  bool suits(Component codec, const ComponentDescription& description) const {
    // The three types must be equal, with 0 as no wildcard. Flags are compared only where `mask`
    // has a bit, so a mask of 0 accepts any flags.
    if (type != description.type || subtype != description.subtype ||
        manufacturer != description.manufacturer || ((flags ^ description.flags) & mask) != 0) {
      return false;
    }
    const std::uint32_t version = GetComponentVersion(codec);
    return version >= lowestVersion && version <= highestVersion;
  }
};
// The entries are read in place from the resource, so a change of layout would shift every entry
// after the first.
static_assert(sizeof(SuppliedCharacterization) == 36);

Handle suppliedCharacterization(Component codec) {
  constexpr std::int16_t tableId = -19135;
  OSErr error;
  const OwnedHandle table(KMGetDorvikResource_priv('ccst', tableId, 0, &error));
  ComponentDescription description;
  if (!table || GetComponentInfo(codec, &description, nullptr) != noErr) return nullptr;
  const std::string_view bytes = bytesIn(table);
  if (bytes.size() < sizeof(Big<std::int32_t>)) return nullptr;
  const std::int32_t stated = *reinterpret_cast<const Big<std::int32_t>*>(bytes.data());
  const auto* const first = reinterpret_cast<const SuppliedCharacterization*>(bytes.data() + sizeof stated);
  const auto there = static_cast<std::int32_t>((bytes.size() - sizeof stated) / sizeof *first);
  // The stated count is limited to the entries that fit: with 80 bytes there is room for (80 - 4)
  // / 36 = 2, even if 100 are stated, and a negative count gives none. The first entry that suits
  // wins.
  const auto* const end = first + std::clamp(stated, 0, there);
  const auto* const entry =
      std::find_if(first, end, [&](const auto& e) { return e.suits(codec, description); });
  return entry == end ? nullptr : KMGetDorvikResource_priv(entry->resourceType, entry->resourceId, 0, &error);
}

std::shared_ptr<const CodecCharacterizations> readAll() {
  auto all = std::make_shared<CodecCharacterizations>();
  // Flags of 0 with this bit in the mask ask for decompressors in which the bit is clear.
  constexpr ComponentDescription decompressors{'imdc', 0, 0, 0, componentIsMissingSoftware};
  for (Component codec = FindNextComponent(nullptr, &decompressors); codec;
       codec = FindNextComponent(codec, &decompressors)) {
    const OwnedHandle bytes = characterizationOf(codec);
    if (!bytes) continue;
    // Bytes that break the rules still make an entry, with NULL as its value. A codec without
    // bytes has no entry, so users must reckon with both.
    all->emplace(codec, readCharacterization(bytesIn(bytes)));
  }
  return all;
}

}  // namespace

// Collects the ways of all the groups in one list; atoms of other types are passed over at both
// levels. Empty input gives an empty list, not NULL.
CodecCharacterization readCharacterization(std::string_view bytes) {
  auto ways = std::make_unique<std::vector<CodecAbilities>>();
  Atoms groups(bytes);
  while (!groups.isAtEndMark() && groups.next()) {
    if (groups.type != listOfWays) continue;
    Atoms all(groups.data);
    while (all.next()) {
      if (all.type == codecWay && !readWay(all.data, &ways->emplace_back())) return nullptr;
    }
    if (all.isBroken()) return nullptr;
  }
  return groups.isBroken() ? nullptr : std::move(ways);
}

OwnedHandle characterizationOf(Component codec) {
  Handle bytes = nullptr;
  if (GetComponentPublicResource(codec, codecWays, 1, &bytes) == noErr && bytes) return OwnedHandle(bytes);
  return OwnedHandle(suppliedCharacterization(codec));
}

std::shared_ptr<const CodecCharacterizations> startUsingCachedCodecCharacterizations() {
  struct Cache {
    std::uint32_t seed = 0;
    std::shared_ptr<const CodecCharacterizations> all;
  };
  // Never destroyed, so it can still be used while the program's static objects are being
  // destroyed.
  static Cache& cache = *new Cache;
  KMMLMutex* const lock = InitCodecManager()->characterisationLock;
  // Reading takes the registry's own time, and happens outside the lock; what two threads read is the same.
  const std::uint32_t seed = GetComponentTypeModSeed('imdc');
  {
    const MutexHold hold(lock);
    if (cache.all && cache.seed == seed) return cache.all;
  }
  const auto all = readAll();
  const MutexHold hold(lock);
  // Replaces only the cache's own reference; searches that hold the former map keep it alive.
  cache = {seed, all};
  return all;
}

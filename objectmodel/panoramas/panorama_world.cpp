/*
 * Takes node IDs, texts and hot spots out of atom containers. dataOf finds the bytes of an atom
 * and numberAt picks numbers from them, so a NULL container and a missing or short atom end as 0,
 * an empty text or an empty list, not as an error. What the readers return is copied and does not
 * depend on the container any more.
 */
#include "objectmodel/panoramas/panorama_world.h"

#include <string_view>

#include "foundation/atoms.h"
#include "host/counting.h"
#include "host/errors.h"

namespace {

// The bytes of a child with the ID 1.
std::string_view dataOf(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id = 1) {
  const KMAtom atom = container ? KMFindChildByID_priv(container, parent, type, id, nullptr) : 0;
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || KMGetAtomDataPtr_priv(container, atom, &size, &data) != noErr) return {};
  // Not a copy: the view is good only while the container stays as it is.
  return {static_cast<const char*>(data), static_cast<std::size_t>(size)};
}

// A number at an offset, or 0 when the data ends before it.
template <typename T>
T numberAt(std::string_view data, std::size_t offset) {
  Big<T> number = 0;
  // With 10 bytes, a number of 4 bytes at offset 8 would end at 12, so the result stays 0.
  if (offset + sizeof number <= data.size())
    data.copy(reinterpret_cast<char*>(&number), sizeof number, offset);
  return number;
}

std::vector<std::uint32_t> childIDs(KMAtomContainer container, KMAtomType parentType, KMAtomType type) {
  std::vector<std::uint32_t> ids;
  const KMAtom parent = container ? KMFindChildByID_priv(container, rootAtom, parentType, 1, nullptr) : 0;
  const std::int16_t count = parent ? KMCountChildrenOfType_priv(container, parent, type) : std::int16_t{0};
  for (const std::int16_t i : upTo(count)) {
    KMAtomID id = 0;
    if (KMFindChildByIndex_priv(container, parent, type, i, &id))
      ids.push_back(static_cast<std::uint32_t>(id));
  }
  return ids;
}

// A string by its number, looked for below several parents.
std::string readText(KMAtomContainer container, std::initializer_list<KMAtom> parents, std::int32_t id) {
  // 0 means that there is no such string, as when the header with its number is missing.
  if (id == 0) return {};
  for (const KMAtom parent : parents) {
    const std::string_view data = dataOf(container, parent, 'vrsg', id);
    // The length is at offset 2 and the text begins at 4. An atom of fewer than 4 bytes is passed
    // over, as substr would throw. A length of 20 with only 6 bytes left gives those 6.
    if (data.size() >= 4) return std::string(data.substr(4, numberAt<std::uint16_t>(data, 2)));
  }
  return {};
}

}  // namespace

std::vector<std::uint32_t> readNodeIDs(KMAtomContainer world) { return childIDs(world, 'vrnp', 'vrni'); }

std::uint32_t readDefaultNodeID(KMAtomContainer world) {
  return numberAt<std::uint32_t>(dataOf(world, rootAtom, 'vrsc'), 8);
}

PanoramaText readNodeText(KMAtomContainer node) {
  const std::string_view header = dataOf(node, rootAtom, 'ndhd');
  return {readText(node, {rootAtom}, numberAt<std::int32_t>(header, 12)),
          readText(node, {rootAtom}, numberAt<std::int32_t>(header, 16))};
}

std::vector<HotSpot> readHotSpots(KMAtomContainer node) {
  std::vector<HotSpot> hotSpots;
  // The order of this list is what hot spots are numbered by. It is empty for a NULL container, so
  // the lookups in the loop never see one.
  for (const std::uint32_t id : childIDs(node, 'hspa', 'hots')) {
    const KMAtom all = KMFindChildByID_priv(node, rootAtom, 'hspa', 1, nullptr);
    const KMAtom atom = KMFindChildByID_priv(node, all, 'hots', static_cast<KMAtomID>(id), nullptr);
    HotSpot hotSpot{id};
    const std::string_view info = dataOf(node, atom, 'hsin');
    // Without any data the type stays 'undf' instead of becoming 0.
    if (!info.empty()) hotSpot.type = numberAt<OSType>(info, 4);
    // The hot spot's own strings come before those shared by all.
    hotSpot.text = {readText(node, {atom, all}, numberAt<std::int32_t>(info, 8)),
                    readText(node, {atom, all}, numberAt<std::int32_t>(info, 12))};
    const std::string_view link = dataOf(node, atom, 'link');
    // A link wins over a URL: node 12 becomes the text "12".
    hotSpot.destination = link.empty() ? std::string(dataOf(node, atom, 'url '))
                                       : std::to_string(numberAt<std::uint32_t>(link, 4));
    hotSpots.push_back(hotSpot);
  }
  return hotSpots;
}

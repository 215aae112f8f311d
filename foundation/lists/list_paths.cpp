// Paths of elements, such as "track.3.name[2]", and what is matched by them.
#include <algorithm>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "host/text.h"

namespace {

bool beginsWithDigit(std::string_view text) { return !text.empty() && text[0] >= '0' && text[0] <= '9'; }

OSErr findChild(const AtomView& view, KMAtom element, std::string_view segment, KMAtom* child) {
  const KMAtom children = childrenOf(view, element);
  if (beginsWithDigit(segment)) {
    double index = 0;
    scanDecimal(segment.data(), static_cast<Size>(segment.size()), &index, nullptr);
    if (index < 1) return paramErr;
    const std::vector<KMAtom> all = itemsIn(view, children, elements);
    if (index >= static_cast<double>(all.size() + 1)) return listItemNotFound;
    *child = all[static_cast<std::size_t>(index) - 1];
    return noErr;
  }
  std::string_view name;
  std::int32_t index = 0;
  *child = splitIndexedName(segment, &name, &index) ? findNamedItem(view, children, elements, name, index)
                                                    : findNamedItem(view, children, elements, segment, 1);
  return *child ? noErr : listItemNotFound;
}

// What leads to a child among its siblings.
std::string segmentOf(const AtomView& view, KMAtom children, KMAtom child, bool byIndex) {
  if (byIndex) return std::to_string(itemIndex(view, children, elements, child));
  const std::string_view name = itemName(view, child, elements);
  int count = 1;
  for (KMAtom sibling : AtomChildren(view, children)) {
    if (sibling == child) break;
    if (view.at(sibling).type == elements.item && itemName(view, sibling, elements) == name) ++count;
  }
  return count == 1 ? std::string(name) : std::string(name) + "[" + std::to_string(count) + "]";
}

OSErr findPath(const AtomView& view, KMAtom base, KMAtom element, bool byIndex, std::string* path) {
  std::vector<KMAtom> around;
  if (!findEnclosingAtoms(view, element, &around)) return listItemNotFound;
  if (base == rootAtom) base = rootOffset;
  std::vector<std::string> segments;
  KMAtom at = element ? element : rootOffset;
  while (at != base) {
    // The parent, its atom with the children, and then the element.
    if (around.size() < 2) return listItemNotFound;
    const KMAtom children = around.back(), parent = around[around.size() - 2];
    if (parent != rootOffset && view.at(parent).type != elements.item) return listItemNotFound;
    segments.push_back(segmentOf(view, children, at, byIndex));
    around.resize(around.size() - 2);
    at = parent;
  }
  for (auto segment = segments.rbegin(); segment != segments.rend(); ++segment) {
    if (segment != segments.rbegin()) *path += '.';
    *path += *segment;
  }
  return noErr;
}

struct Leaf {
  std::string path;
  OSType type;
  std::string value;
};

// All elements without children below one, or that one itself.
std::vector<Leaf> findLeaves(KMList list, KMAtom element) {
  const AtomView view(list);
  std::vector<Leaf> leaves;
  std::vector<KMAtom> waiting{element};
  while (!waiting.empty()) {
    const KMAtom next = waiting.back();
    waiting.pop_back();
    const std::vector<KMAtom> children = itemsIn(view, childrenOf(view, next), elements);
    waiting.insert(waiting.end(), children.rbegin(), children.rend());
    if (!children.empty()) continue;
    Leaf leaf;
    std::int32_t size = 0;
    getItemTypeAndSize(list, next, elements, &leaf.type, &size);
    if (findPath(view, element, next, false, &leaf.path) != noErr) continue;
    if (size > 0) {
      const char* value = view.contents(firstChildOfType(view, next, elements.data));
      leaf.value.assign(value, static_cast<std::size_t>(size));
    }
    leaves.push_back(std::move(leaf));
  }
  return leaves;
}

}  // namespace

OSErr KMListFindChildElementByPathName_priv(KMListElementRef element, const char* path,
                                            KMListElementRef found) {
  if (!element || !path || !found || element->list != found->list) return paramErr;
  *found = *element;
  const AtomView view(element->list);
  std::string_view rest = path;
  while (true) {
    const std::string_view segment = rest.substr(0, rest.find('.'));
    if (segment.empty()) return noErr;
    KMAtom child = 0;
    if (const OSErr error = findChild(view, found->atom, segment, &child); error != noErr) return error;
    found->atom = child;
    rest.remove_prefix(std::min(rest.size(), segment.size() + 1));
  }
}

OSErr KMListGetElementPathName_priv(KMListElementRef base, KMListElementRef element, bool byIndex,
                                    Handle path) {
  if (!element || !path) return paramErr;
  if (const OSErr error = QRMemPtrToXHand("", path, 1); error != noErr) return error;
  if (base && base->list != element->list) return paramErr;
  std::string text;
  const OSErr error =
      findPath(AtomView(element->list), base ? base->atom : rootAtom, element->atom, byIndex, &text);
  return error != noErr ? error : QRMemPtrToXHand(text.c_str(), path, static_cast<Size>(text.size() + 1));
}

OSErr KMListSetMatchingElementData_priv(KMListElementRef from, KMListElementRef to) {
  if (!from || !to) return paramErr;
  // All are read first: both may lie in the same list.
  for (const Leaf& leaf : findLeaves(from->list, from->atom)) {
    KMListElement target = *to;
    if (KMListFindChildElementByPathName_priv(to, leaf.path.c_str(), &target) != noErr) continue;
    OSType type = 0;
    getItemTypeAndSize(target.list, target.atom, elements, &type, nullptr);
    if (type != leaf.type && type != emptyElement) continue;
    if (leaf.value.empty()) return paramErr;
    const OSErr error = storeItemData(target.list, target.atom, elements, leaf.type,
                                      static_cast<std::int32_t>(leaf.value.size()), leaf.value.data());
    if (error != noErr) return error;
  }
  return noErr;
}

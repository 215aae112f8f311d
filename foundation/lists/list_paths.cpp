// Paths of elements, such as "track.3.name[2]", and what is matched by them.
#include <algorithm>
#include <deque>
#include <map>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "host/text.h"

namespace {

// findChild and needsNumber share this test, so a name that would be read as a number is not put
// into a path as it stands.
bool beginsWithDigit(std::string_view text) { return !text.empty() && text[0] >= '0' && text[0] <= '9'; }

OSErr findChild(const AtomView& view, KMAtom element, std::string_view segment, KMAtom* child) {
  const KMAtom children = childrenOf(view, element);
  if (beginsWithDigit(segment)) {
    double index = 0;
    scanDecimal(segment.data(), static_cast<Size>(segment.size()), &index, nullptr);
    // Children count from 1, so "0" is a bad path and not a missing child.
    if (index < 1) return paramErr;
    const std::vector<KMAtom> all = itemsIn(view, children, elements);
    // Compared as a double before the conversion, so a huge number never reaches the cast. With 2
    // children the limit is 3: "2" gives all[1], "3" is not found.
    if (index >= static_cast<double>(all.size() + 1)) return listItemNotFound;
    *child = all[static_cast<std::size_t>(index) - 1];
    return noErr;
  }
  std::string_view name;
  // Brackets that yield no index belong to the name: "a[0]" looks for the first child called
  // "a[0]".
  std::int32_t index = 0;
  *child = splitIndexedName(segment, &name, &index) ? findNamedItem(view, children, elements, name, index)
                                                    : findNamedItem(view, children, elements, segment, 1);
  return *child ? noErr : listItemNotFound;
}

// Whether a path with this name would be read as something else.
bool needsNumber(std::string_view name) {
  std::string_view first;
  std::int32_t index = 0;
  // The cases that a lookup reads differently: an empty segment ends the path, a digit starts a
  // position, a '.' splits the name, and "a[2]" means the second a.
  return name.empty() || beginsWithDigit(name) || name.find('.') != name.npos ||
         splitIndexedName(name, &first, &index);
}

// What leads to a child among its siblings.
std::string segmentOf(const AtomView& view, KMAtom children, KMAtom child, bool byIndex) {
  const std::string_view name = itemName(view, child, elements);
  if (byIndex || needsNumber(name)) return std::to_string(itemIndex(view, children, elements, child));
  // In a, b, a the first stays "a" and the last becomes "a[2]". findNamedItem counts the same way,
  // so the path leads back to the child.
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
  // The loop below meets the root as rootOffset; with rootAtom as the base it would miss its end.
  if (base == rootAtom) base = rootOffset;
  std::vector<std::string> segments;
  KMAtom at = element ? element : rootOffset;
  // Climbs two atoms per level and gathers segments from the inside out: for "track.3.name[2]"
  // first "name[2]", then "3", then "track". An element equal to the base gives an empty path.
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

// A value, and the element that gets it: which child of which child, because atoms move when values change.
struct Match {
  // Positions among siblings, from 0, one per level below the target element; empty for that
  // element itself.
  std::vector<std::size_t> place;
  OSType type;
  std::string value;
};

struct Pair {
  KMAtom from, to;
  std::vector<std::size_t> place;
};

// The children of two elements that have the same name, the second one of a name with the second.
std::vector<Pair> pairChildren(const AtomView& source, const AtomView& target, const Pair& parents,
                               const std::vector<KMAtom>& children) {
  const std::vector<KMAtom> others = itemsIn(target, childrenOf(target, parents.to), elements);
  // The names point into the target's container, so it must not change while the map is in use.
  std::map<std::string_view, std::deque<std::size_t>> named;
  for (std::size_t i = 0; i < others.size(); ++i) named[itemName(target, others[i], elements)].push_back(i);
  std::vector<Pair> pairs;
  for (const KMAtom child : children) {
    const auto found = named.find(itemName(source, child, elements));
    if (found == named.end() || found->second.empty()) continue;
    // A partner is used up once taken. Source a, a, b and target b, a pair the first a with 1 and
    // b with 0; the second a finds its queue empty and is left out.
    Pair pair{child, others[found->second.front()], parents.place};
    pair.place.push_back(found->second.front());
    found->second.pop_front();
    pairs.push_back(std::move(pair));
  }
  return pairs;
}

std::vector<Match> findMatches(const KMListElement& from, const KMListElement& to) {
  const AtomView source(from.list), target(to.list);
  std::vector<Match> matches;
  std::vector<Pair> waiting{{from.atom, to.atom, {}}};
  while (!waiting.empty()) {
    const Pair pair = std::move(waiting.back());
    waiting.pop_back();
    const std::vector<KMAtom> children = itemsIn(source, childrenOf(source, pair.from), elements);
    if (!children.empty()) {
      const std::vector<Pair> pairs = pairChildren(source, target, pair, children);
      // Reversed, so that the first pair lies on top of the stack and matches come in the order of
      // the source.
      waiting.insert(waiting.end(), pairs.rbegin(), pairs.rend());
      continue;
    }
    OSType type = 0, wanted = 0;
    std::int32_t size = 0;
    getItemTypeAndSize(from.list, pair.from, elements, &type, &size);
    getItemTypeAndSize(to.list, pair.to, elements, &wanted, nullptr);
    // A value goes to an element of the same type or an empty one. A target that holds children
    // has the type listOfElements, so it keeps them.
    if (size == 0 || (wanted != type && wanted != emptyElement)) continue;
    const char* value = source.contents(firstChildOfType(source, pair.from, elements.data));
    matches.push_back({pair.place, type, std::string(value, static_cast<std::size_t>(size))});
  }
  return matches;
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
    // Also ends "a." and "a..b", which both lead to a. An empty path gives the starting element.
    if (segment.empty()) return noErr;
    KMAtom child = 0;
    // After an error `found` stands at the last element that was reached.
    if (const OSErr error = findChild(view, found->atom, segment, &child); error != noErr) return error;
    found->atom = child;
    // No '.' follows the last segment: for "b" the sum is 2, but 1 character is left.
    rest.remove_prefix(std::min(rest.size(), segment.size() + 1));
  }
}

OSErr KMListGetElementPathName_priv(KMListElementRef base, KMListElementRef element, bool byIndex,
                                    Handle path) {
  if (!element || !path) return paramErr;
  // Done before the search, so a later error leaves an empty string in the handle and not an old
  // path.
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
  for (const Match& match : findMatches(*from, *to)) {
    KMAtom element = to->atom;
    for (const std::size_t index : match.place) {
      // A fresh view at each level, since the store for the previous match may have moved atoms.
      // The places still hold, because storing values adds and removes no elements.
      const AtomView view(to->list);
      element = itemsIn(view, childrenOf(view, element), elements)[index];
    }
    // The bytes were read as they lie in the container, so setItemData would convert floats
    // wrongly. Values stored before an error remain.
    const OSErr error = storeItemData(to->list, element, elements, match.type,
                                      static_cast<std::int32_t>(match.value.size()), match.value.data());
    if (error != noErr) return error;
  }
  return noErr;
}

/*
 * Searches and edits a list atom by atom, for elements or attributes depending on the ListItemKind
 * passed in. Lookups walk the children of an AtomView, and names are compared as views into the
 * container, without a copy. Changes go through the KMList calls, which can move atoms, so an
 * offset or view taken before a change must be fetched again after it. A new item is first put
 * together in an AtomWriter and then inserted whole.
 */
#include "foundation/lists/list_items.h"

#include <algorithm>
#include <cstring>

#include "foundation/atoms.h"
#include "host/drop_error.h"
#include "host/text.h"

KMAtom firstChildOfType(const AtomView& view, KMAtom parent, KMAtomType type) {
  for (KMAtom child : AtomChildren(view, parent)) {
    if (view.at(child).type == type) return child;
  }
  return 0;
}

KMAtom childrenOf(const AtomView& view, KMAtom element) {
  for (KMAtom child : AtomChildren(view, element)) {
    // Type and ID must both match: an element with a plain value has a 'data' atom too, but with
    // the value's type as its ID.
    if (view.at(child).type == elements.data && view.at(child).id == listOfElements) return child;
  }
  // Not 0, which can stand for the root, as it does in findPath: a search there would see the
  // root's atoms.
  return noAtom;
}

std::vector<KMAtom> itemsIn(const AtomView& view, KMAtom parent, const ListItemKind& kind) {
  std::vector<KMAtom> items;
  for (KMAtom child : AtomChildren(view, parent)) {
    if (view.at(child).type == kind.item) items.push_back(child);
  }
  return items;
}

std::int16_t itemIndex(const AtomView& view, KMAtom parent, const ListItemKind& kind, KMAtom item) {
  std::int16_t index = 0;
  for (KMAtom child : AtomChildren(view, parent)) {
    // Counted before the comparison, so the item counts itself: among 'elem', 'spos', 'elem' the
    // last one gets 2.
    if (view.at(child).type == kind.item) ++index;
    if (child == item) return index;
  }
  return 0;
}

std::uint32_t listFlags(KMList list) {
  Big<std::uint32_t> flags = 0;
  dropError("0 when there are none",
            KMCopyAtomDataToPtr_priv(list, KMFindChildByID_priv(list, rootAtom, 'cflg', 1, nullptr), false,
                                     sizeof flags, &flags, nullptr));
  return flags;
}

std::string_view atomText(const AtomView& view, KMAtom atom) {
  if (atom == 0 || !view.holds(atom) || view.at(atom).childCount != 0) return {};
  const char* text = view.contents(atom);
  // The atom's size bounds the search, so text without a zero byte ends with its atom. The result
  // points into the container and holds until that changes.
  return {text, strnlen(text, static_cast<std::size_t>(view.contentsSize(atom)))};
}

std::string_view itemName(const AtomView& view, KMAtom item, const ListItemKind& kind) {
  return atomText(view, firstChildOfType(view, item, kind.name));
}

bool splitIndexedName(std::string_view text, std::string_view* name, std::int32_t* index) {
  const std::size_t open = text.find('['), close = text.find(']');
  if (open == text.npos || close == text.npos || close < open) return false;
  double number = 0;
  const auto length = static_cast<Size>(close - open - 1);
  if (!scanDecimal(text.data() + open + 1, length, &number, nullptr)) return false;
  *name = text.substr(0, open);
  *index = static_cast<std::int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX));
  // Both results are written by now, even when the answer is false as for "name[0]", so callers
  // must go by the answer.
  return *index != 0;
}

KMAtom findNamedItem(const AtomView& view, KMAtom parent, const ListItemKind& kind, std::string_view name,
                     std::int32_t index) {
  for (KMAtom child : AtomChildren(view, parent)) {
    // The order of the tests matters: the index drops only at an item of this kind and name.
    // Looking for the second a among a, b, a, it becomes 1 at the first and 0 at the last.
    if (view.at(child).type == kind.item && itemName(view, child, kind) == name && --index == 0) return child;
  }
  return 0;
}

OSErr findNamedItem(KMList list, KMAtom parent, const ListItemKind& kind, const char* name,
                    std::int16_t index, KMAtom* found) {
  std::string_view text = name;
  std::int32_t which = index;
  // With an index other than 0, brackets are part of the name: "name[3]" with 1 looks for an item
  // called exactly that.
  if (index == 0 && !splitIndexedName(name, &text, &which)) return paramErr;
  *found = findNamedItem(AtomView(list), parent, kind, text, which);
  return *found ? noErr : listItemNotFound;
}

OSErr writeItemName(AtomWriter& writer, const ListItemKind& kind, const char* name) {
  const std::size_t length = std::strlen(name);
  if (length > longestListName) return paramErr;
  writer.leaf(kind.name, 1, name, length + 1);
  return noErr;
}

OSErr insertItem(KMList list, KMAtom parent, const ListItemKind& kind, const char* name, std::int16_t index,
                 KMAtom* made) {
  AtomWriter contents;
  // A null name makes an item without a name atom, "" one whose name atom is a single zero byte. A
  // name that is too long ends here, before the list is touched.
  const OSErr error = name ? writeItemName(contents, kind, name) : noErr;
  return error != noErr ? error : insertAtomWithChildren(list, parent, kind.item, 0, index, contents, made);
}

OSErr getItemName(KMList list, KMAtom item, const ListItemKind& kind, Handle name) {
  // The copy supplies the zero byte, which the atom may lack. A missing name arrives as one zero
  // byte.
  const std::string text(itemName(AtomView(list), item, kind));
  return QRMemPtrToXHand(text.c_str(), name, static_cast<Size>(text.size() + 1));
}

OSErr setItemName(KMList list, KMAtom item, const ListItemKind& kind, const char* name) {
  const std::size_t length = std::strlen(name);
  if (length > longestListName) return paramErr;
  const auto size = static_cast<std::int32_t>(length + 1);
  const KMAtom atom = firstChildOfType(AtomView(list), item, kind.name);
  return atom ? KMSetAtomData_priv(list, atom, size, name)
              : KMInsertChild_priv(list, item, kind.name, 1, 1, size, name, nullptr);
}

void getItemTypeAndSize(KMList list, KMAtom item, const ListItemKind& kind, OSType* type,
                        std::int32_t* size) {
  const AtomView view(list);
  const KMAtom data = firstChildOfType(view, item, kind.data);
  const OSType found = data ? static_cast<OSType>(view.at(data).id) : kind.typeWithoutValue;
  if (type) *type = found;
  if (size) *size = data && found != listOfElements ? static_cast<std::int32_t>(view.contentsSize(data)) : 0;
}

OSErr storeItemData(KMList list, KMAtom item, const ListItemKind& kind, OSType type, std::int32_t size,
                    const void* data) {
  const auto id = static_cast<KMAtomID>(type);
  const AtomView view(list);
  const KMAtom old = firstChildOfType(view, item, kind.data);
  if (old && view.at(old).id == id) return KMSetAtomData_priv(list, old, size, data);
  // The new atom goes in first, at index 1, so a failure here leaves the old value in place.
  const OSErr error = KMInsertChild_priv(list, item, kind.data, id, 1, size, data, nullptr);
  if (error != noErr || !old) return error;
  // The insertion pushed the old atom to index 2 and may have moved it, so it is looked up again
  // by position.
  return KMRemoveAtom_priv(list, KMFindChildByIndex_priv(list, item, kind.data, 2, nullptr));
}

OSErr setItemData(KMList list, KMAtom item, const ListItemKind& kind, OSType type, std::int32_t size,
                  const void* data) {
  if (type != listFloat || size != sizeof(float)) return storeItemData(list, item, kind, type, size, data);
  float number;
  std::memcpy(&number, data, sizeof number);
  const Big<float> stored = number;
  return storeItemData(list, item, kind, type, size, &stored);
}

OSErr copyItemData(KMList list, KMAtom item, const ListItemKind& kind, bool sizeOrLessOkay,
                   std::int32_t bufferSize, void* buffer, std::int32_t* actualSize) {
  if (actualSize) *actualSize = 0;
  const AtomView view(list);
  const KMAtom data = firstChildOfType(view, item, kind.data);
  if (!data) return noErr;
  if (view.at(data).id == listOfElements) return atomHasChildren;
  std::int32_t size = 0;
  const OSErr error = KMCopyAtomDataToPtr_priv(list, data, sizeOrLessOkay, bufferSize, buffer, &size);
  if (actualSize) *actualSize = size;
  // Only a complete float is turned round, which undoes what setItemData did; other values stay as
  // stored.
  if (error != noErr || view.at(data).id != listFloat || size != sizeof(float)) return error;
  Big<float> stored;
  std::memcpy(&stored, buffer, sizeof stored);
  const float number = stored;
  std::memcpy(buffer, &number, sizeof number);
  return noErr;
}

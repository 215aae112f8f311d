/*
 * Edits a 'meta' atom in place, with every position kept as a byte offset from the start of its
 * handle. Once a container is made, bytes are added and taken out through replacePart, which also
 * corrects the sizes of the atoms around them and the recorded places of the items. Callers hold
 * item numbers, which are indexes into the items array; numberOf hands them out on demand and
 * place turns them back into offsets. Offsets, pointers and texts that were read before a change
 * have to be looked up again after it.
 */
#include "metadata/container.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "host/drop_error.h"

namespace {

// What stands behind the head of a child; without data when there is none.
std::string_view textOf(const KMMDContainer& container, std::uint32_t parent, OSType type) {
  // Offset 0 is 'meta' itself, so it can stand for "no child". An atom of exactly 12 bytes gives
  // an empty text that has data, which setText and isChosen tell apart from no text.
  const std::uint32_t atom = container.child(type, parent);
  if (!atom || container.sizeAt(atom) < sizeof(FullAtom)) return {};
  return {container.at<char>(atom) + sizeof(FullAtom), container.sizeAt(atom) - sizeof(FullAtom)};
}

// A child with a number; NULL when there is none.
NumberAtom* numberIn(const KMMDContainer& container, std::uint32_t parent, OSType type) {
  const std::uint32_t atom = container.child(type, parent);
  return atom && container.sizeAt(atom) >= sizeof(NumberAtom) ? container.at<NumberAtom>(atom) : nullptr;
}

// The number of the item whose atom lies there. It gets one when nobody asked for it before.
OSErr numberOf(KMMDContainer& container, std::uint32_t atom, ItemNumber* item) {
  auto& [numbers, knowsNumbers, last, knowsLast, length] = container.memory;
  // The map is the items array turned round, and is rebuilt on the first question after a change.
  // Numbers start at 1, because 0 means no item, and those whose place is 0 are gone and left out.
  if (!knowsNumbers) {
    numbers.clear();
    for (ItemNumber each = 1; each < container.items->count; ++each) {
      if (const std::uint32_t place = container.place(each)) numbers.emplace(place, each);
    }
    knowsNumbers = true;
  }
  // One step both searches and reserves the entry, and the append then writes the new number
  // straight into it.
  const auto [known, isNew] = numbers.try_emplace(atom, 0);
  const OSErr error = isNew ? KMArrayAppendValue(container.items.get(), atom, &known->second) : OSErr{noErr};
  *item = known->second;
  // An entry left behind with the number 0 would look like a known item the next time. It goes
  // after its number was read, since erasing ends the iterator.
  if (error != noErr) numbers.erase(known);
  return error;
}

void removeItemAtom(KMMDContainer& container, std::uint32_t atom) {
  ItemNumber item = 0;
  dropError("0 when there is none",
            KMArrayGetFirstIndexOfValue(container.items.get(), 0, UINT32_MAX, atom, &item));
  // The slot has to be emptied before the bytes go. replacePart leaves a place inside the removed
  // part as it is, and there the next item would then lie, so the old number would name the wrong
  // one.
  if (item) dropError("it was just found", KMArrayMakeEmptyAtIndex(container.items.get(), item));
  container.memory.knowsNumbers = false;
  dropError("a handle always gets smaller",
            replacePart(container, {{container.child('ilst')}, atom, container.sizeAt(atom)}, {}));
  container.lostItems = true;
  KMMDBumpHappeningsDudeSeed(container);
}

// Gives an item a child with a text, or another text, at a place where there is no such child yet. A text
// without data takes the child away.
OSErr setText(KMMDContainer& container, std::uint32_t item, OSType type, std::uint32_t newPlace,
              std::string_view text) {
  // With an old child the part is that child, otherwise it is an empty part at newPlace. Taking
  // away is the same call with no head and no data: the old part shrinks to nothing. A text of 3
  // bytes makes an atom of 15.
  const std::uint32_t old = container.child(type, item);
  if (!old && !text.data()) return noErr;
  const auto size = static_cast<std::uint32_t>(text.size());
  const FullAtom head{{std::uint32_t{sizeof(FullAtom)} + size, type}, 0};
  const OSErr error = replacePart(
      container, {{container.child('ilst'), item}, old ? old : newPlace, old ? container.sizeAt(old) : 0},
      text.data() ? asBytes(head) : std::string_view{}, text.data(), size);
  if (error == noErr) KMMDBumpHappeningsDudeSeed(container);
  return error;
}

bool isChosen(const KMMDContainer& container, std::uint32_t item, const ItemChoice& choice) {
  const OSType type = container.at<AtomHead>(item)->type;
  // The binary search is why the types must be in ascending order.
  if (choice.types && !std::ranges::binary_search(*choice.types, type)) return false;
  if (!choice.longKey) return true;
  const std::string_view key = textOf(container, item, 'mean');
  // An item without 'mean' has no data here and is refused, even when an empty long key lets any
  // other through.
  return key.data() && (choice.longKey->empty() || key == *choice.longKey);
}

constexpr OSType noShortKey = '----';

// No child has a size of 0.
void leaveOutVersion(Handle atom) {
  // Behind the head comes either the size of the first child or, as in MP4 files, a word with
  // version and flags. When that word is 0 it cannot be a size, so its 4 bytes are cut out and the
  // children follow the head directly, as the other methods expect.
  constexpr Size place = sizeof(AtomHead), size = sizeof(std::uint32_t);
  Big<std::uint32_t> first;
  if (QRMemGetHandleSize(atom) < place + size) return;
  std::memcpy(&first, *atom + place, sizeof first);
  if (first != 0 || HandleUtilMakeRoomInHandle(atom, place, -size) != noErr) return;
  // The head is looked up only after the resize, which may move the block of the handle.
  auto& head = *reinterpret_cast<AtomHead*>(*atom);
  head.size = head.size - std::uint32_t{size};
}

}  // namespace

std::uint32_t KMMDContainer::place(ItemNumber item) const {
  Word atom;
  // A number that was not given out and one whose item is gone both end as 0, where no item can
  // lie.
  return KMArrayGetValueAtIndex(items.get(), item, &atom) == noErr ? atom.to<std::uint32_t>() : 0;
}

// The new atom is 40 bytes, 8 for the head and 32 for 'hdlr', and has no 'ilst' yet; KMMDAddItem
// puts one in when it is needed.
OSErr KMMDContainerNew(OSType handlerType, OwnedContainer* container) {
  const struct {
    AtomHead head;
    HandlerAtom handler;
  } empty{{sizeof empty, 'meta'}, {{sizeof(HandlerAtom), 'hdlr'}, 0, 0, handlerType, {}}};
  OwnedHandle atom;
  const OSErr error = QRMemPtrToHand(&empty, atom.out(), sizeof empty);
  return error == noErr ? KMMDContainerNewFromHandle(atom, container) : error;
}

OSErr KMMDContainerNewFromHandle(OwnedHandle& atom, OwnedContainer* container) {
  const Size size = QRMemGetHandleSize(atom);
  if (size < Size{sizeof(AtomHead)}) return badMetaData;
  const std::uint32_t atomSize = reinterpret_cast<const AtomHead*>(*Handle{atom})->size;
  // The atom may be shorter than its handle, but not longer, and must hold at least its own head.
  if (atomSize < sizeof(AtomHead) || atomSize > std::uint64_t(size)) return badMetaData;
  KMArray* items = nullptr;
  const OSErr error = KMArrayNewOneBased(0, &items);
  OwnedArray ownedItems(items);
  OwnedContainer made(new (std::nothrow) KMMDContainer);
  // What can fail comes before the first change to the handle, so after an error the caller still
  // owns it as it was.
  if (error != noErr || !made) return memFullErr;
  // Bytes behind the atom are cut off, because buffer() takes the size of the handle as the end:
  // 100 bytes with an atom of 60 become 60.
  QRMemSetHandleSize(atom, static_cast<Size>(atomSize));
  leaveOutVersion(atom);
  made->atom = std::move(atom);
  made->items = std::move(ownedItems);
  *container = std::move(made);
  return noErr;
}

OSErr KMMDContainerCopyHandle(const KMMDContainer& container, OwnedHandle* copy) {
  return QRMemPtrToHand(*Handle{container.atom}, copy->out(), QRMemGetHandleSize(container.atom));
}

void KMMDBumpHappeningsDudeSeed(const KMMDContainer& container) { container.owner.hasChanged(); }

std::uint32_t KMMDContainerGetFreeAtomSize(const KMMDContainer& container) {
  const std::uint32_t atom = container.child('free');
  return atom ? container.sizeAt(atom) : 0;
}

OSErr KMMDContainerSetFreeAtomSize(KMMDContainer& container, std::uint32_t size) {
  const std::uint32_t old = container.child('free');
  if (old ? container.sizeAt(old) == size : size == 0) return noErr;
  if (size) {
    const AtomHead head{std::uint32_t{sizeof(AtomHead)} + size, 'free'};
    // The new atom comes in before the old one goes, so a failure here leaves the old one. It is
    // put behind the last child, and so the offset in `old` still holds. A size of 100 makes an
    // atom of 108 with zeroes in it.
    const OSErr error =
        replacePart(container, {{}, endOfChildren(container, 0), 0}, asBytes(head), nullptr, size);
    if (error != noErr) return error;
  }
  return old ? replacePart(container, {{}, old, container.sizeAt(old)}, {}) : OSErr{noErr};
}

// --- Items

std::uint32_t nextItemAtom(const KMMDContainer& container, std::uint32_t current, const ItemChoice& choice) {
  const std::uint32_t list = container.child('ilst');
  if (!list) return 0;
  do {
    // A current atom of 0 starts at the first item. The step comes before the test, so the atom
    // passed in is not answered again.
    current = KMAtomUtilGetNextChild(container.buffer(), list, current);
  } while (current && !isChosen(container, current, choice));
  return current;
}

std::uint32_t KMMDContainerGetCount(const KMMDContainer& container, const ItemChoice& choice) {
  // Counting walks the atoms and gives no numbers to the items, so it can work on a const
  // container.
  std::uint32_t count = 0, atom = 0;
  while ((atom = nextItemAtom(container, atom, choice))) ++count;
  return count;
}

OSErr KMMDContainerGetNextItem(KMMDContainer& container, ItemNumber previous, const ItemChoice& choice,
                               ItemNumber* item) {
  *item = 0;
  const std::uint32_t current = previous ? container.place(previous) : 0;
  // Without this test an item that is gone would give the offset 0, and the walk would start over
  // from the first item.
  if (previous && !current) return badMetaDataItem;
  const std::uint32_t atom = nextItemAtom(container, current, choice);
  return atom ? numberOf(container, atom, item) : OSErr{noErr};
}

OSErr KMMetaDataContainerGetItemWithPersistentID(KMMDContainer& container, std::uint32_t id,
                                                 ItemNumber* item) {
  *item = 0;
  // 0 is what KMMetaDataGetItemPID answers for an item without a number, so it cannot be looked
  // for.
  if (id == 0) return paramErr;
  for (std::uint32_t atom = 0; (atom = nextItemAtom(container, atom));) {
    const NumberAtom* number = numberIn(container, atom, 'itif');
    if (number && number->number == id) return numberOf(container, atom, item);
  }
  return noErr;
}

OSErr KMMDAddItem(KMMDContainer& container, std::int32_t index, OSType type, ItemNumber* item) {
  if (!container.child('ilst')) {
    const OSErr error = addChild(container, asBytes(AtomHead{sizeof(AtomHead), 'ilst'}));
    if (error != noErr) return error;
  }
  // The number is reserved before the atom exists, so that no atom is left without one if the
  // array cannot grow. Until the place is set below, the slot holds 0 and replacePart passes over
  // it.
  OSErr error = KMArrayAppendValue(container.items.get(), 0, item);
  if (error != noErr) return error;
  const std::uint32_t list = container.child('ilst');
  // An index of 0 or less, or one behind the last item, leaves 0 here and means the end of the
  // list.
  const std::uint32_t before =
      index > 0 ? KMAtomUtilFindChildAtomByIndex(container.buffer(), list, index) : 0;
  std::uint32_t& length = container.memory.listLength;
  // The length is remembered so that adding many items does not walk the whole list for each. With
  // an empty list at 40 it is 8, and the item goes to 48; replacePart then adds the 8 bytes of the
  // new head, and a further item would go to 56.
  if (length == 0) length = endOfChildren(container, list) - list;
  const std::uint32_t place = before ? before : list + length;
  error = replacePart(container, {{list}, place, 0}, asBytes(AtomHead{sizeof(AtomHead), type}));
  if (error != noErr) return error;
  dropError("it was just appended", KMArraySetValueAtIndex(container.items.get(), *item, place));
  container.memory.knowsNumbers = false;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}

OSErr KMMDContainerRemoveItem(KMMDContainer& container, ItemNumber item) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  removeItemAtom(container, atom);
  return noErr;
}

void KMMDContainerRemoveItems(KMMDContainer& container, const ItemChoice& choice) {
  std::uint32_t kept = 0;
  // After a removal the next item lies where the removed one was, so the walk goes on from the
  // last kept atom. That one is in front of the removed bytes and does not move.
  while (const std::uint32_t atom = nextItemAtom(container, kept)) {
    if (isChosen(container, atom, choice)) {
      removeItemAtom(container, atom);
    } else {
      kept = atom;
    }
  }
}

OSErr KMMDItemGetShortKey(const KMMDContainer& container, ItemNumber item, OSType* key) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  // '----' says that the item has no short key. It is turned into 0 here and back again in
  // KMMDItemSetShortKey.
  const OSType type = container.at<AtomHead>(atom)->type;
  *key = type == noShortKey ? 0 : type;
  return noErr;
}
OSErr KMMDItemSetShortKey(KMMDContainer& container, ItemNumber item, OSType key) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  // The type keeps its four bytes, so nothing moves and replacePart is not needed.
  container.at<AtomHead>(atom)->type = key ? key : noShortKey;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}

OSErr KMMDItemGetLongKey(const KMMDContainer& container, ItemNumber item, std::string_view* key) {
  const std::uint32_t atom = container.place(item);
  if (atom) *key = textOf(container, atom, 'mean');
  return atom ? noErr : badMetaDataItem;
}
OSErr KMMDItemSetLongKey(KMMDContainer& container, ItemNumber item, std::string_view key) {
  const std::uint32_t atom = container.place(item);
  // A new long key goes directly behind the head of the item and so becomes its first child.
  return atom ? setText(container, atom, 'mean', atom + sizeof(AtomHead), key) : badMetaDataItem;
}

OSErr KMMDItemGetName(const KMMDContainer& container, ItemNumber item, std::string_view* name) {
  const std::uint32_t atom = container.place(item);
  if (atom) *name = textOf(container, atom, 'name');
  return atom ? noErr : badMetaDataItem;
}
OSErr KMMDItemSetName(KMMDContainer& container, ItemNumber item, std::string_view name) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  // The long key stays in front.
  const std::uint32_t first = atom + sizeof(AtomHead), key = container.child('mean', atom);
  return setText(container, atom, 'name', key == first ? key + container.sizeAt(key) : first, name);
}

OSErr KMMetaDataGetItemPID(const KMMDContainer& container, ItemNumber item, std::uint32_t* id) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  const NumberAtom* number = numberIn(container, atom, 'itif');
  *id = number ? std::uint32_t{number->number} : 0;
  return noErr;
}

OSErr makeItemPID(KMMDContainer& container, ItemNumber item) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  // A number once given stays, so a second call changes nothing.
  if (container.child('itif', atom)) return noErr;
  if (!container.child('mhdr')) {
    const std::uint32_t handler = container.child('hdlr');
    // A missing 'mhdr' is put behind 'hdlr', or in front of all children when there is none, and
    // starts with 1.
    const std::uint32_t place = handler ? handler + container.sizeAt(handler) : sizeof(AtomHead);
    const NumberAtom header{{sizeof(NumberAtom), 'mhdr'}, 0, 1};
    const OSErr error = replacePart(container, {{}, place, 0}, asBytes(header));
    if (error != noErr) return error;
  }
  const NumberAtom* header = numberIn(container, 0, 'mhdr');
  if (!header) return badMetaData;
  // The place is asked for again, since a new 'mhdr' may have pushed the item back. The number is
  // copied out because the pointer to the header does not outlast the next change.
  const std::uint32_t id = header->number, place = container.place(item);
  const NumberAtom number{{sizeof(NumberAtom), 'itif'}, 0, id};
  // Other programs only look at the first child for the value.
  const OSErr error = replacePart(
      container, {{container.child('ilst'), place}, endOfChildren(container, place), 0}, asBytes(number));
  if (error != noErr) return error;
  // The last number there is goes to all further items.
  if (id != UINT32_MAX) numberIn(container, 0, 'mhdr')->number = id + 1;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}

// --- Changing the atom

OSErr replacePart(KMMDContainer& container, const PartOfContainer& part, std::string_view head,
                  const void* data, std::uint32_t dataSize) {
  const std::uint64_t size = std::uint64_t{head.size()} + dataSize;
  // The limit keeps the new size within a signed 32-bit number, through which the difference is
  // worked out below. The sum is made in 64 bits so that it cannot wrap before the test.
  if (size > INT32_MAX) return memFullErr;
  const auto newSize = static_cast<std::uint32_t>(size);
  const Size delta = Size{static_cast<std::int32_t>(newSize)} - static_cast<Size>(part.size);
  // Bytes are added or taken at the end of what old and new part have in common, so the front of
  // the old part stays. For 20 bytes at 100, a new size of 32 opens 12 bytes at 120, and a new
  // size of 12 takes out the bytes from 112 to 119.
  const Size end = static_cast<Size>(part.place) + static_cast<Size>(std::min(part.size, newSize));
  const std::uint32_t list = container.child('ilst');
  // Nothing in the container has been touched before this, so an error leaves it whole. `data`
  // must not point into this handle, because its bytes move here before they are copied.
  const OSErr error = HandleUtilMakeRoomInHandle(container.atom, end, delta);
  if (error != noErr) return error;
  ContainerMemory& memory = container.memory;
  memory.knowsNumbers = memory.knowsLast = false;
  // A change inside the list alters its remembered length by the same amount, while 0 stays "not
  // known". A change in front of the list or at its start may put another 'ilst' first, so the
  // length is forgotten.
  if (list && std::ranges::count(part.around, list) > 0) {
    if (memory.listLength != 0) memory.listLength += static_cast<std::uint32_t>(delta);
  } else if (part.place <= list) {
    memory.listLength = 0;  // it may be another one
  }
  char* const place = container.at<char>(part.place);
  std::copy(head.begin(), head.end(), place);
  if (data) std::memcpy(place + head.size(), data, dataSize);

  // A shrinking part gives a number that wraps: -8 is added as 4294967288 and takes 8 away from
  // each size or place.
  const auto change = static_cast<std::uint32_t>(delta);
  container.at<AtomHead>(0)->size += change;
  // The atoms around the part begin in front of it, so their offsets are the same after the move.
  for (const std::uint32_t atom : part.around) container.at<AtomHead>(atom)->size += change;
  KMArray& items = *container.items;
  for (std::uint32_t i = 1; i < items.count; ++i) {
    const auto atom = items.values[i].to<std::uint32_t>();
    // Items from the end of the old part on are shifted. When 8 bytes are inserted at 100, an item
    // at 100 goes to 108, while the item that the change lies in keeps its place.
    if (atom && atom >= part.place + part.size) items.values[i] = atom + change;
  }
  return noErr;
}

std::uint32_t endOfChildren(const KMMDContainer& container, std::uint32_t parent) {
  // Starting behind the head makes this the right place for an atom without children too.
  std::uint32_t end = parent + std::uint32_t{sizeof(AtomHead)};
  for (std::uint32_t child = 0; (child = KMAtomUtilGetNextChild(container.buffer(), parent, child));) {
    end = child + container.sizeAt(child);
  }
  return end;
}

OSErr addChild(KMMDContainer& container, std::string_view atom) {
  return replacePart(container, {{}, endOfChildren(container, 0), 0}, atom);
}

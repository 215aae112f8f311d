/*
 * Keeps the listeners for changes of a component's properties and calls them, either at once or
 * later on the collection's own thread. A collection is a dictionary with an array of listeners,
 * headed by a context element, and optionally an array of slots for deferred notifications. Adding
 * and removing keep the array, the context's map and the walks under way in step. An immediate
 * notification walks the array; a deferred one only marks the slot of its property, and a later
 * dispatch turns marks into walks. Slots must exist before a deferred listener is added, which
 * reserves one for its property.
 */
#include "dataobjects/property_listeners.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <new>
#include <tuple>

#include "host/errors.h"
#include "host/mirel/mirel.h"

namespace {

// A notification on its way along the listeners. It is known to the collection, so that removing a listener
// can correct its numbers.
struct Walk {
  // The index of the listener to look at next, and the index after the last one of this walk.
  MRIndex next, end;
  // The walk during which this one began, when a listener or filter caused another notification.
  Walk* outer;
};

// The elements of the array of listeners: the context is the first one, then come the listeners.
struct Element {
  // Stands at the head of both kinds, because the element procedures get untyped pointers and have
  // to read it before they can cast.
  OSType tag;
};
// All listeners by what tells them apart, with their numbers, so that many of them cost no time.
using KnownListeners = std::map<std::tuple<OSType, OSType, std::uintptr_t, std::uintptr_t>, std::uint64_t>;
// Holds the state that has to last as long as the array, so that a walk can still use it after the
// collection itself was released.
struct ContextElement : Element {
  KMComponentPropertyListenerCollectionContext context;
  // The innermost walk under way, or null. Walks live on the stack of notifyNow.
  Walk* walks;
  // Owned by this element: made in copyOfContext and deleted when the array releases the element.
  // It is null in the pattern that a new collection starts from.
  KnownListeners* known;
  std::uint64_t lastNumber;
};
struct Listener : Element {
  OSType propertyClass, property;
  KMComponentPropertyListenerUPP procedure;
  Word refCon;
  std::uint64_t number;  // counts up along the array

  // Pointers go in as integers to give the map an order. Class and property come first, which
  // keeps the listeners of one property next to each other.
  KnownListeners::key_type key() const {
    return {propertyClass, property, reinterpret_cast<std::uintptr_t>(procedure),
            refCon.to<std::uintptr_t>()};
  }
  // The number is left out: it tells where a listener stands, not who it is.
  bool operator==(const Listener& other) const {
    return isFor(other.propertyClass, other.property) && procedure == other.procedure &&
           refCon == other.refCon;
  }
  bool isFor(OSType otherClass, OSType otherProperty) const {
    return propertyClass == otherClass && property == otherProperty;
  }
};
constexpr OSType contextTag = 'cont', listenerTag = 'item';

bool isListener(const void* element) { return static_cast<const Element*>(element)->tag == listenerTag; }

// Makes the array's own copy in memory from its allocator, or returns null without memory. The
// array then holds a null element, which append looks for.
template <typename T>
const void* copyOf(MRAllocatorRef allocator, const void* element) {
  void* block = MRAllocatorAllocate(allocator, sizeof(T), 0);
  return block ? new (block) T(*static_cast<const T*>(element)) : nullptr;
}

// Gives the copy a map of its own, since the release procedure deletes the map along with the
// element. A pattern without a map gets an empty one.
const void* copyOfContext(MRAllocatorRef allocator, const void* element) {
  KnownListeners* known = nullptr;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    const KnownListeners* const others = static_cast<const ContextElement*>(element)->known;
    known = others ? new KnownListeners(*others) : new KnownListeners;
    return noErr;
  });
  const void* const copy = error == noErr ? copyOf<ContextElement>(allocator, element) : nullptr;
  if (copy) {
    // Until here the copy points to the map of its source. Leaving it so would have two elements
    // delete the same map.
    static_cast<ContextElement*>(const_cast<void*>(copy))->known = known;
  } else {
    delete known;
  }
  return copy;
}

// Runs no destructor. Listeners and slots own nothing, and the map of a context has to be deleted
// before this.
void freeElement(MRAllocatorRef allocator, const void* element) {
  MRAllocatorDeallocate(allocator, const_cast<void*>(element));
}

MRStringRef describeProperty(OSType propertyClass, OSType property) {
  // Takes a code apart from its first letter on: for 'item', number 0 shifts by 24 and gives 'i',
  // number 3 shifts by 0 and gives 'm'.
  const auto letter = [](OSType code, int number) {
    return static_cast<int>(code >> (24 - 8 * number) & 0xFF);
  };
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("propClass = '%c%c%c%c', propID = '%c%c%c%c'"),
                                  letter(propertyClass, 0), letter(propertyClass, 1),
                                  letter(propertyClass, 2), letter(propertyClass, 3), letter(property, 0),
                                  letter(property, 1), letter(property, 2), letter(property, 3));
}

constexpr MRElementProcedures listenerElements{
    .retain =
        [](MRAllocatorRef allocator, const void* element) {
          // The array stores copies, so callers may append an element that lives on their stack.
          return isListener(element) ? copyOf<Listener>(allocator, element)
                                     : copyOfContext(allocator, element);
        },
    .release =
        [](MRAllocatorRef allocator, const void* element) {
          // The element is null when its copy could not be made and append takes the empty place
          // away again.
          if (element && !isListener(element)) delete static_cast<const ContextElement*>(element)->known;
          freeElement(allocator, element);
        },
    .copyDescription = [](MRAllocatorRef, const void* element) -> MRStringRef {
      if (!isListener(element)) return nullptr;
      const Listener& listener = *static_cast<const Listener*>(element);
      const Owned<MRStringRef> property(describeProperty(listener.propertyClass, listener.property));
      return MRStringCreateWithFormat(
          nullptr, nullptr, MRLiteral("%@, propDispatchProc = 0x%lx, refCon = 0x%lx"), property.get(),
          reinterpret_cast<unsigned long>(listener.procedure), listener.refCon.to<unsigned long>());
    },
    .equal =
        [](MRAllocatorRef, const void* a, const void* b) {
          // A context is equal to nothing, not even to itself; only listeners are compared.
          return isListener(a) && isListener(b) &&
                 *static_cast<const Listener*>(a) == *static_cast<const Listener*>(b);
        }};

// Where notifications of one property wait. Any thread reads slots and sets `pending`; everything else is
// done by the collection's own thread. The first slot stands for all: it is pending while any other may be.
struct Slot {
  std::atomic<std::uint32_t> pending{0};
  std::atomic<Word> notifier{Word()};
  std::atomic<OSType> propertyClass{0}, property{0};
  std::atomic<bool> free{true};

  // The acquire goes with the release in reserve: a thread that sees the slot taken also sees the
  // class and property written before that.
  bool isFor(OSType otherClass, OSType otherProperty) const {
    return !free.load(std::memory_order_acquire) && propertyClass == otherClass && property == otherProperty;
  }

  // The slot is opened last. Otherwise another thread could match it by a class or property that
  // is not its own yet.
  void reserve(OSType newClass, OSType newProperty) {
    propertyClass = newClass;
    property = newProperty;
    pending = 0;
    free.store(false, std::memory_order_release);
  }
  // Closed first, so that new notifications stop finding it. A thread that had already found it
  // may still mark it; dispatching skips a free slot, and reserve clears the mark again.
  void release() {
    free = true;
    pending = 0;
  }

  void mark(Word newNotifier) {
    for (;;) {
      if (!pending.load()) {
        // Written before the mark, so that whoever sees the mark finds a notifier. Later
        // notifications leave it alone while the mark stands, so the listeners get the notifier
        // that came first.
        notifier = newNotifier;
        pending.fetch_or(1);
        return;
      }
      // Somebody was here before, and his notification covers this one too. Writing the same value again
      // makes the thread that takes the mark see all that this one did before.
      std::uint32_t marked = 1;
      // Fails when the mark was taken after the look above. That pass may have missed this change,
      // so the loop starts over and sets a new mark.
      if (pending.compare_exchange_strong(marked, 1)) return;
    }
  }
};

// Appending ignores the element it is given and makes a fresh, free slot, which is why null can be
// appended.
constexpr MRElementProcedures slotElements{
    .retain = [](MRAllocatorRef allocator, const void*) -> const void* {
      void* block = MRAllocatorAllocate(allocator, sizeof(Slot), 0);
      return block ? new (block) Slot : nullptr;
    },
    .release = freeElement,
    .copyDescription =
        [](MRAllocatorRef, const void* element) {
          const Slot& slot = *static_cast<const Slot*>(element);
          return describeProperty(slot.propertyClass, slot.property);
        },
    .equal =
        [](MRAllocatorRef, const void* a, const void* b) {
          const Slot &left = *static_cast<const Slot*>(a), &right = *static_cast<const Slot*>(b);
          return left.pending == right.pending && left.notifier.load() == right.notifier.load() &&
                 left.propertyClass == right.propertyClass && left.property == right.property &&
                 left.free == right.free;
        }};

// Both are NULL for a collection without them.
MRMutableArrayRef listenersOf(KMComponentPropertyListenerCollection collection) {
  // The array still belongs to the collection. Code that calls listeners has to retain it first,
  // because they may release the collection.
  return static_cast<MRMutableArrayRef>(
      const_cast<void*>(MRDictionaryGetValue(collection, MRLiteral("ListenerCollection"))));
}
MRMutableArrayRef slotsOf(KMComponentPropertyListenerCollection collection) {
  return static_cast<MRMutableArrayRef>(
      const_cast<void*>(MRDictionaryGetValue(collection, MRLiteral("DeferredListenerCollection"))));
}

// The place 0 is filled before the array joins its collection, and removing starts at 1, so the
// context can be counted on.
ContextElement& contextOf(MRArrayRef listeners) {
  return *static_cast<ContextElement*>(const_cast<void*>(MRArrayGetValueAtIndex(listeners, 0)));
}
const Listener& listenerAt(MRArrayRef listeners, MRIndex index) {
  return *static_cast<const Listener*>(MRArrayGetValueAtIndex(listeners, index));
}
// Where the listener of this number stands.
MRIndex indexOf(MRArrayRef listeners, std::uint64_t number) {
  // Halves the range, which works because numbers only rise along the array. With numbers 1, 2, 5,
  // 7 at places 1 to 4, a search for 5 looks at place 3, then at place 2, and returns 3. The
  // number must be present; otherwise the place of the next larger one comes out.
  MRIndex first = 1, end = MRArrayGetCount(listeners);
  while (first < end) {
    const MRIndex middle = first + (end - first) / 2;
    if (listenerAt(listeners, middle).number < number) {
      first = middle + 1;
    } else {
      end = middle;
    }
  }
  return first;
}
Slot& slotAt(MRArrayRef slots, MRIndex index) {
  return *static_cast<Slot*>(const_cast<void*>(MRArrayGetValueAtIndex(slots, index)));
}

// Starts at 1, as the first slot belongs to no property.
template <typename Wanted>
Slot* findSlot(MRArrayRef slots, Wanted isWanted) {
  for (MRIndex i = 1; i < MRArrayGetCount(slots); ++i) {
    if (Slot& slot = slotAt(slots, i); isWanted(slot)) return &slot;
  }
  return nullptr;
}
Slot* slotOf(MRArrayRef slots, OSType propertyClass, OSType property) {
  return findSlot(slots, [=](const Slot& slot) { return slot.isFor(propertyClass, property); });
}

// False when there is no memory for the array's room or for the element.
bool append(MRMutableArrayRef array, const void* element) {
  const MRIndex count = MRArrayGetCount(array);
  MRArrayAppendValue(array, element);
  // An unchanged count means that the array could not grow. A null at the new place means that it
  // grew but the element could not be copied; that place is removed again, so that later readers
  // meet no null.
  if (MRArrayGetCount(array) == count) return false;
  if (MRArrayGetValueAtIndex(array, count)) return true;
  MRArrayRemoveValueAtIndex(array, count);
  return false;
}

// Adds an array to the collection, which then holds it.
OSErr keep(KMComponentPropertyListenerCollection collection, MRStringRef key, MRArrayRef array) {
  MRDictionaryAddValue(collection, key, array);
  // Whether the array went in is judged by looking for it afterwards.
  return MRDictionaryGetValue(collection, key) ? noErr : memFullErr;
}

// Calls the listeners of one property in the order they were added. The walk is registered in the
// context, so a listener may add or remove listeners, or start another notification, while it is
// called.
void notifyNow(MRMutableArrayRef array, Word notifier, OSType propertyClass, OSType property,
               Word filterData) {
  // Listeners may do anything, even release the collection.
  const auto listeners = Owned<MRMutableArrayRef>::retained(array);
  ContextElement& context = contextOf(listeners);
  // The end is fixed at the start: listeners added during the walk are not called by it.
  Walk walk{1, MRArrayGetCount(listeners), context.walks};
  context.walks = &walk;
  while (walk.next < walk.end) {
    // A copy, since the filter or the procedure may remove the element while it is in use. The
    // index moves on before either is called, so that removing this listener counts as removing
    // one already passed.
    const Listener listener = listenerAt(listeners, walk.next++);
    if (!listener.isFor(propertyClass, property)) continue;
    const KMComponentPropertyListenerFilterUPP filter = context.context.filter;
    if (filter && !filter(listeners.get(), &context.context, notifier, propertyClass, property,
                          listener.procedure, listener.refCon, filterData)) {
      continue;
    }
    // The filter may have taken it away.
    const auto known = context.known->find(listener.key());
    // The number matters as well as the key. A listener removed and added again has the same key
    // but a new number, and its new place lies beyond this walk.
    if (known == context.known->end() || known->second != listener.number) continue;
    listener.procedure(notifier, propertyClass, property, listener.refCon);
  }
  // Inner walks have returned by now, so this one is again the first in the chain.
  context.walks = walk.outer;
}

}  // namespace

OSErr KMComponentPropertyListenerCollectionCreate(MRAllocatorRef allocator,
                                                  const KMComponentPropertyListenerCollectionContext* context,
                                                  KMComponentPropertyListenerCollection* collection) {
  if (!collection) return paramErr;
  *collection = nullptr;
  Owned<KMComponentPropertyListenerCollection> made(
      MRDictionaryCreateMutable(nullptr, 2, &kMRObjectElements, &kMRObjectElements));
  const Owned<MRMutableArrayRef> listeners(MRArrayCreateMutable(allocator, 0, &listenerElements));
  // Only a pattern: append stores a copy, and copying gives that copy its map.
  const ContextElement first{
      {contextTag}, context ? *context : KMComponentPropertyListenerCollectionContext{}, nullptr, nullptr, 0};
  // The context has to be in place before the first listener, since indexes and walks count
  // listeners from 1.
  if (!made || !listeners || !append(listeners, &first)) return memFullErr;
  if (OSErr error = keep(made, MRLiteral("ListenerCollection"), listeners)) return error;
  *collection = made.give();
  return noErr;
}

OSErr KMComponentPropertyListenerCollectionMakeDeferrable(KMComponentPropertyListenerCollection collection,
                                                          std::int32_t slotCount) {
  if (!collection) return paramErr;
  if (const MRArrayRef slots = slotsOf(collection)) {
    // The array has one element more than the slots asked for. Made for 4 it has 5 elements:
    // asking for 4 again succeeds, while 5 gives paramErr, because it is not enlarged.
    return slotCount < MRArrayGetCount(slots) ? noErr : paramErr;
  }
  if (slotCount <= 0) return noErr;
  const Owned<MRMutableArrayRef> slots(MRArrayCreateMutable(nullptr, 0, &slotElements));
  if (!slots) return memFullErr;
  // Goes one past the count, for the first slot that stands for all.
  while (MRArrayGetCount(slots) <= slotCount) {
    if (!append(slots, nullptr)) return memFullErr;
  }
  // Attached only when complete, so that running out of memory above leaves the collection as it
  // was.
  return keep(collection, MRLiteral("DeferredListenerCollection"), slots);
}

OSErr KMComponentPropertyListenerCollectionCreateWithDeferred(
    MRAllocatorRef allocator, const KMComponentPropertyListenerCollectionContext* context,
    std::int32_t slotCount, KMComponentPropertyListenerCollection* collection) {
  if (OSErr error = KMComponentPropertyListenerCollectionCreate(allocator, context, collection)) return error;
  const OSErr error = KMComponentPropertyListenerCollectionMakeDeferrable(*collection, slotCount);
  if (error) {
    // A collection that cannot defer as asked is not handed out at all.
    MRRelease(*collection);
    *collection = nullptr;
  }
  return error;
}

OSErr KMComponentPropertyListenerCollectionAddListener(KMComponentPropertyListenerCollection collection,
                                                       OSType propertyClass, OSType property,
                                                       KMComponentPropertyListenerUPP procedure,
                                                       Word refCon) {
  const MRMutableArrayRef listeners = collection ? listenersOf(collection) : nullptr;
  if (!listeners || !procedure) return paramErr;
  ContextElement& context = contextOf(listeners);
  // The number is only proposed here. It counts as used once the listener is in the array.
  const Listener listener{{listenerTag}, propertyClass, property, procedure, refCon, context.lastNumber + 1};
  bool isNew = false;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    // The map finds duplicates without a search of the array. Adding a listener a second time
    // succeeds and changes nothing, so one removal is enough to end it.
    isNew = context.known->emplace(listener.key(), listener.number).second;
    return noErr;
  });
  if (error != noErr || !isNew) return error;
  if (!append(listeners, &listener)) {
    // Takes the entry back, so that the map does not name a listener that the array lacks.
    context.known->erase(listener.key());
    return memFullErr;
  }
  context.lastNumber = listener.number;
  return noErr;
}

OSErr KMComponentPropertyListenerCollectionAddDeferredListener(
    KMComponentPropertyListenerCollection collection, OSType propertyClass, OSType property,
    KMComponentPropertyListenerUPP procedure, Word refCon) {
  const MRArrayRef slots = collection ? slotsOf(collection) : nullptr;
  if (!slots || !procedure) return paramErr;
  Slot* reserved = nullptr;
  // Listeners of the same property share a slot, so the number of slots limits the properties and
  // not the listeners.
  if (!slotOf(slots, propertyClass, property)) {
    reserved = findSlot(slots, [](const Slot& slot) { return slot.free.load(); });
    if (!reserved) return memFullErr;
    reserved->reserve(propertyClass, property);
  }
  const OSErr error = KMComponentPropertyListenerCollectionAddListener(collection, propertyClass, property,
                                                                       procedure, refCon);
  // Only a slot reserved by this call is given back. One that was there before still serves other
  // listeners.
  if (error && reserved) reserved->release();
  return error;
}

OSErr KMComponentPropertyListenerCollectionRemoveListener(KMComponentPropertyListenerCollection collection,
                                                          OSType propertyClass, OSType property,
                                                          KMComponentPropertyListenerUPP procedure,
                                                          Word refCon) {
  const MRMutableArrayRef listeners = collection ? listenersOf(collection) : nullptr;
  if (!listeners) return paramErr;
  // The number is 0 because the key does not contain it; the real one comes from the map.
  const Listener listener{{listenerTag}, propertyClass, property, procedure, refCon, 0};
  KnownListeners& known = *contextOf(listeners).known;
  const auto place = known.find(listener.key());
  if (place == known.end()) return noSuchProperty;
  // Found before the entry is erased, since the number is read from it.
  const MRIndex index = indexOf(listeners, place->second);
  known.erase(place);
  MRArrayRemoveValueAtIndex(listeners, index);
  for (Walk* walk = contextOf(listeners).walks; walk; walk = walk->outer) {
    // With next 3 and end 5, removing place 2 gives 2 and 4, so the same listener is still next.
    // Removing place 3 leaves next at 3, where the following listener has moved, and end becomes
    // 4. Without this a walk would skip a listener or run past the end.
    walk->next -= index < walk->next;
    walk->end -= index < walk->end;
  }
  const MRArrayRef slots = slotsOf(collection);
  // The slot goes back only with the last listener of its property, and can then serve another
  // one.
  if (slots &&
      !KMComponentPropertyListenerCollectionHasListenersForProperty(collection, propertyClass, property)) {
    if (Slot* slot = slotOf(slots, propertyClass, property)) slot->release();
  }
  return noErr;
}

void removeAllListeners(KMComponentPropertyListenerCollection collection) {
  const MRMutableArrayRef listeners = collection ? listenersOf(collection) : nullptr;
  if (!listeners) return;
  ContextElement& context = contextOf(listeners);
  // Ends the walks under way: with both at 1 their loops stop, and no listener is called after the
  // one running now. The context stays, so listeners can be added again.
  for (Walk* walk = context.walks; walk; walk = walk->outer) walk->next = walk->end = 1;
  context.known->clear();
  while (MRArrayGetCount(listeners) > 1) MRArrayRemoveValueAtIndex(listeners, MRArrayGetCount(listeners) - 1);
}

bool KMComponentPropertyListenerCollectionHasListenersForProperty(
    KMComponentPropertyListenerCollection collection, OSType propertyClass, OSType property) {
  const MRArrayRef listeners = collection ? listenersOf(collection) : nullptr;
  if (!listeners) return false;
  const KnownListeners& known = *contextOf(listeners).known;
  // Zeros make the smallest key that this property can have, so the first entry from there on
  // either belongs to it or shows that it has none.
  const auto first = known.lower_bound({propertyClass, property, 0, 0});
  return first != known.end() && std::get<0>(first->first) == propertyClass &&
         std::get<1>(first->first) == property;
}

bool KMComponentPropertyListenerCollectionIsEmpty(KMComponentPropertyListenerCollection collection) {
  // One element is the context alone. Without a collection the answer is false.
  return collection && MRArrayGetCount(listenersOf(collection)) <= 1;
}

OSErr KMComponentPropertyListenerCollectionNotifyListeners(KMComponentPropertyListenerCollection collection,
                                                           Word notifier, OSType propertyClass,
                                                           OSType property, Word filterData,
                                                           std::uint32_t flags) {
  // An immediate notification calls the listeners before it returns, on the thread of the caller.
  if (!collection || notifier == Word()) return paramErr;
  if (flags == 0) {
    const MRMutableArrayRef listeners = listenersOf(collection);
    if (!listeners) return paramErr;
    notifyNow(listeners, notifier, propertyClass, property, filterData);
    return noErr;
  }
  const MRArrayRef slots = slotsOf(collection);
  // A slot has room for a notifier but not for filter data, so a deferred notification that brings
  // some is refused.
  if (!(flags & deferNotification) || filterData != Word() || !slots) return paramErr;
  // Without a slot nobody asked to be told later, and the notification is dropped with noErr.
  if (Slot* slot = slotOf(slots, propertyClass, property)) {
    slot->mark(notifier);
    // Set after the slot's own mark. The other way round, a pass could take this mark, find the
    // slot still unmarked and leave the change lying until some later notification.
    slotAt(slots, 0).pending.fetch_or(1);
  }
  return noErr;
}

OSErr KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(
    KMComponentPropertyListenerCollection collection) {
  if (!collection) return paramErr;
  const MRMutableArrayRef array = slotsOf(collection);
  // The mark that stands for all is cleared before the slots are looked at, and each slot before its
  // listeners run: what is marked meanwhile is found by this pass or by the next one.
  if (!array || !slotAt(array, 0).pending.fetch_and(0)) return noErr;
  // Both arrays are held for the whole pass, as a listener may release the collection in the
  // middle of it.
  const auto slots = Owned<MRMutableArrayRef>::retained(array);
  const auto listeners = Owned<MRMutableArrayRef>::retained(listenersOf(collection));
  for (MRIndex i = 1; i < MRArrayGetCount(slots); ++i) {
    Slot& slot = slotAt(slots, i);
    if (!slot.pending.load()) continue;
    // Read while the mark still stands, because once it is cleared another thread may write a new
    // notifier. Several changes since the last pass lead to a single call of each listener.
    const Word notifier = slot.notifier;
    slot.pending.fetch_and(0);
    // An earlier listener in this pass may have removed the last one of this property, which frees
    // the slot. The slot's listeners include those added without deferral, and filters get no
    // data.
    if (!slot.free) notifyNow(listeners, notifier, slot.propertyClass, slot.property, 0);
  }
  return noErr;
}

// Sets the lowest bit and keeps the others: 4 becomes 5.
void KMMLAtomicSet(std::uint32_t* word) {
  if (word) std::atomic_ref(*word).fetch_or(1);
}
// Clears the whole word and not just the bit that KMMLAtomicSet sets: 5 becomes 0.
void KMMLAtomicClear(std::uint32_t* word) {
  if (word) std::atomic_ref(*word).fetch_and(0);
}

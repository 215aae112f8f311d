// Who hears of changed properties.
//
// Whatever has properties (a movie, a track, a component) keeps such a collection and notifies it when one of
// them changes; every listener of that property is called. A property is named by a class and an identifier.
//
// A collection belongs to one thread. Only a deferred notification may come from any thread: it is noted in
// the property's slot, without a lock, and delivered when the owner says so.
#pragma once

#include "host/mirel/dictionary.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"

// Retained and released like every core object.
using KMComponentPropertyListenerCollection = MRMutableDictionaryRef;

// Handed to the filter as it was given when the collection was made. The filter is asked before each listener
// is called and may hold it back; it may be NULL.
struct KMComponentPropertyListenerCollectionContext {
  Word version;
  KMComponentPropertyListenerFilterUPP filter;
  Word info;
};

// For notifications: deliver it later.
inline constexpr std::uint32_t deferNotification = 0x10000;

extern "C" {

// An empty collection. The context is copied and may be NULL.
OSErr KMComponentPropertyListenerCollectionCreate(MRAllocatorRef allocator,
                                                  const KMComponentPropertyListenerCollectionContext* context,
                                                  KMComponentPropertyListenerCollection* collection);

// Gives the collection slots for notifications from other threads, one for each property that will have
// deferred listeners. Call it before other threads know the collection. Their number cannot grow: paramErr.
OSErr KMComponentPropertyListenerCollectionMakeDeferrable(KMComponentPropertyListenerCollection collection,
                                                          std::int32_t slotCount);

// The procedure gets the notifier, the property's class and identifier, and the reference constant. What is
// there already is not added again.
OSErr KMComponentPropertyListenerCollectionAddListener(KMComponentPropertyListenerCollection collection,
                                                       OSType propertyClass, OSType property,
                                                       KMComponentPropertyListenerUPP procedure, Word refCon);

// The same for a listener that shall hear of deferred notifications too: it gives the property a slot when it
// has none. memFullErr when no slot is free, paramErr when the collection has none at all.
OSErr KMComponentPropertyListenerCollectionAddDeferredListener(
    KMComponentPropertyListenerCollection collection, OSType propertyClass, OSType property,
    KMComponentPropertyListenerUPP procedure, Word refCon);

// The four values must be those with which it was added; noSuchProperty when there is no such listener. With
// the last listener of a property its slot becomes free, and what was noted in it is dropped.
OSErr KMComponentPropertyListenerCollectionRemoveListener(KMComponentPropertyListenerCollection collection,
                                                          OSType propertyClass, OSType property,
                                                          KMComponentPropertyListenerUPP procedure,
                                                          Word refCon);

bool KMComponentPropertyListenerCollectionHasListenersForProperty(
    KMComponentPropertyListenerCollection collection, OSType propertyClass, OSType property);
// False also for NULL.
bool KMComponentPropertyListenerCollectionIsEmpty(KMComponentPropertyListenerCollection collection);

// Calls the property's listeners in the order in which they were added; the filter gets `filterData`. They
// may add and remove listeners, themselves included: who is removed is not called any more, who is added is
// not called yet.
//
// With `deferNotification` nobody is called now, and the filter data must be 0. Until such a notification is
// delivered, further ones for the property add nothing to it. Without a slot for the property nothing
// happens.
OSErr KMComponentPropertyListenerCollectionNotifyListeners(KMComponentPropertyListenerCollection collection,
                                                           Word notifier, OSType propertyClass,
                                                           OSType property, Word filterData,
                                                           std::uint32_t flags);

// Delivers what was noted, on this thread. It costs next to nothing when there is nothing.
OSErr KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(
    KMComponentPropertyListenerCollection collection);

// Set the lowest bit of a word that several threads share, and clear the whole word.
void KMMLAtomicSet(std::uint32_t* word);
void KMMLAtomicClear(std::uint32_t* word);

}  // extern "C"

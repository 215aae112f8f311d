// Property-listener collections for the library's own objects.
#pragma once

#include "kinemo/property_listeners.h"

// A collection that has its slots for deferred notifications from the start.
[[nodiscard]] OSErr KMComponentPropertyListenerCollectionCreateWithDeferred(
    MRAllocatorRef allocator, const KMComponentPropertyListenerCollectionContext* context,
    std::int32_t slotCount, KMComponentPropertyListenerCollection* collection);

// None of the listeners is called any more, not even by a notification that is on its way. NULL is ignored.
void removeAllListeners(KMComponentPropertyListenerCollection collection);

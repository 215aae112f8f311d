// What a decompression session delivers to its client, and the session itself.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <vector>

#include "host/mirel/owned.h"
#include "imagesession/numbers.h"
#include "kinemo/kinemo.h"

// One call of the tracking callback, its arguments kept as values so that a test can still look at
// them after the call has returned. The buffer is retained, and refCon holds the frame's pointer
// as a number.
struct Delivery {
  OSErr result;
  std::uint32_t flags;
  Owned<VIPixelBufferRef> buffer;
  std::int64_t time, duration;
  std::uint32_t validTimes;
  std::uintptr_t refCon;
};

// Collects the deliveries in the order of their calls. The record refers to this object by its
// address, so it has to stay in place until the session is gone.
struct Deliveries {
  std::vector<Delivery> all;
  // When this is false the stored entry lets go of its buffer at once, though onDelivery still
  // gets it.
  bool keepsBuffers = true;
  std::mutex mutex;
  std::function<void(const Delivery&)> onDelivery;  // called without the lock

  // The lambda captures nothing, so it converts to a plain function pointer, and the object comes
  // back to it through refCon.
  ICMDecompressionTrackingCallbackRecord record() {
    return {[](void* refCon, OSErr result, std::uint32_t flags, VIPixelBufferRef buffer, std::int64_t time,
               std::int64_t duration, std::uint32_t validTimes, void*, void* frame) {
              auto& self = *static_cast<Deliveries*>(refCon);
              const Delivery delivery{result,   flags,      Owned<VIPixelBufferRef>::retained(buffer), time,
                                      duration, validTimes, reinterpret_cast<std::uintptr_t>(frame)};
              {
                const std::lock_guard lock(self.mutex);
                self.all.push_back(delivery);
                if (!self.keepsBuffers) self.all.back().buffer.reset();
              }
              // The handler gets the local copy, not the element in the vector, which could move
              // when another delivery is added. A handler that causes a delivery itself would
              // block on the mutex if it were still held here.
              if (self.onDelivery) self.onDelivery(delivery);
            },
            this};
  }
};

inline void* frameNumber(std::uintptr_t number) { return reinterpret_cast<void*>(number); }

// Numbers under their keys.
inline Owned<MRDictionaryRef> attributesOf(
    std::initializer_list<std::pair<MRStringRef, std::int32_t>> numbers) {
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : numbers) MRDictionaryAddValue(dictionary, key, newNumber(value));
  return Owned<MRDictionaryRef>(dictionary.give());
}

template <typename Value>
Value propertyOf(ICMDecompressionSessionRef session, OSType id) {
  // Starts out as zeros, so a failed call marks the test as failed and still returns something
  // defined.
  Value value{};
  EXPECT_EQ(ICMDecompressionSessionGetProperty(session, 'icds', id, sizeof value, &value, nullptr), noErr);
  return value;
}
template <typename Value>
OSErr setProperty(ICMDecompressionSessionRef session, OSType id, Value value) {
  // The size comes from the argument's type, so callers spell out the type that the property has,
  // as in std::uint32_t{1024}.
  return ICMDecompressionSessionSetProperty(session, 'icds', id, sizeof value, &value);
}

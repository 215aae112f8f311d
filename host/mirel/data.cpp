/*
 * Byte objects whose bytes lie in one of three places: behind the object in its own block, in a
 * block taken over from the caller, or in a row that grows with the object's allocator. The
 * creating function decides which, and the finalizer must undo just that, led by the row and by
 * deallocator. The read functions hand out pointers into the same row, so these are good no longer
 * than the object, and must be fetched anew after the data grows.
 */
#include "host/mirel/data.h"

#include <cstring>

#include "host/mirel/owned.h"
#include "host/mirel/row.h"
#include "host/mirel/string.h"

struct MRData : MRObject {
  Row<std::uint8_t> bytes;
  MRAllocatorRef deallocator;  // frees bytes that were taken over
};

namespace {

void finalizeData(void* object) {
  MRData& data = *static_cast<MRData*>(object);
  data.bytes.free(data.allocator);
  // Set for bytes taken over by MRDataCreateWithBytesNoCopy. The other creating functions leave
  // the field alone, so this test counts on new instances being zeroed.
  if (!data.deallocator) return;
  MRAllocatorDeallocate(data.deallocator, data.bytes.items);
  MRRelease(data.deallocator);
}

bool equalData(MRTypeRef a, MRTypeRef b) {
  const auto& left = static_cast<MRDataRef>(a)->bytes;
  const auto& right = static_cast<MRDataRef>(b)->bytes;
  // An empty row may have no items, and memcmp must not be given null even for length 0.
  return left.count == right.count &&
         (left.count == 0 || std::memcmp(left.items, right.items, static_cast<std::size_t>(left.count)) == 0);
}

MRHashCode hashData(MRTypeRef object) {
  const auto& bytes = static_cast<MRDataRef>(object)->bytes;
  return hashBytes(bytes.items, static_cast<std::size_t>(bytes.count));
}

// "<00FF12 ... 4711 bytes>": long data shows its beginning only.
MRStringRef describeData(MRTypeRef object) {
  const auto& bytes = static_cast<MRDataRef>(object)->bytes;
  constexpr MRIndex most = 64;
  const Owned<MRMutableStringRef> text(MRStringCreateMutable(nullptr, 0));
  MRStringAppend(text, MRLiteral("<"));
  for (MRIndex i = 0; i < std::min(bytes.count, most); ++i) {
    MRStringAppendFormat(text, nullptr, MRLiteral("%02X"), bytes.items[i]);
  }
  // 64 bytes are shown in full; 65 give 64 pairs of digits and then " ... 65 bytes".
  if (bytes.count > most) MRStringAppendFormat(text, nullptr, MRLiteral(" ... %d bytes"), bytes.count);
  MRStringAppend(text, MRLiteral(">"));
  return MRStringCreateCopy(nullptr, text);
}

}  // namespace

constinit const MRRuntimeClass dataClass{.name = "MRData",
                                         .finalize = finalizeData,
                                         .equal = equalData,
                                         .hash = hashData,
                                         .copyDebugDescription = describeData};

MRTypeID MRDataGetTypeID() { return dataType; }

MRDataRef MRDataCreate(MRAllocatorRef allocator, const void* bytes, MRIndex length) {
  if (length < 0 || (length > 0 && !bytes)) return nullptr;
  auto* data = static_cast<MRData*>(
      MRRuntimeCreateInstance(allocator, dataType, Size{sizeof(MRData) - sizeof(MRObject)} + length));
  if (!data) return nullptr;
  // data + 1 is the first byte behind the struct, where the extra length asked for above lies.
  data->bytes = {reinterpret_cast<std::uint8_t*>(data + 1), length, 0};
  if (length > 0) std::memcpy(data->bytes.items, bytes, static_cast<std::size_t>(length));
  return data;
}

MRDataRef MRDataCreateWithBytesNoCopy(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                                      MRAllocatorRef deallocator) {
  if (length < 0 || (length > 0 && !bytes)) return nullptr;
  auto* data = createInstance<MRData>(allocator, dataType);
  if (!data) return nullptr;
  data->bytes = {static_cast<std::uint8_t*>(const_cast<void*>(bytes)), length, 0};
  // When null is returned the caller still owns the bytes, as nothing above takes hold of them.
  // From here on the finalizer frees them, through the default allocator if none was given.
  data->deallocator = MRRetain(deallocator ? deallocator : MRAllocatorGetDefault());
  return data;
}

MRMutableDataRef MRDataCreateMutable(MRAllocatorRef allocator, MRIndex capacity) {
  auto* data = createInstance<MRData>(allocator, dataType);
  if (!data || data->bytes.reserve(data->allocator, capacity)) return data;
  MRRelease(data);
  return nullptr;
}

MRIndex MRDataGetLength(MRDataRef data) { return data->bytes.count; }

const std::uint8_t* MRDataGetBytes(MRDataRef data) { return data->bytes.items; }

std::uint8_t* MRDataGetMutableBytes(MRMutableDataRef data) { return data->bytes.items; }

void MRDataSetLength(MRMutableDataRef data, MRIndex length) {
  if (length < 0) return;
  const MRIndex old = data->bytes.count;
  if (length <= old) {
    data->bytes.count = length;
  } else if (data->bytes.replace(data->allocator, {old, 0}, nullptr, length - old)) {
    // Going from 3 to 5 bytes, replace inserts 2 at position 3 without a source, so bytes 3 and 4
    // get their value here.
    std::memset(data->bytes.items + old, 0, static_cast<std::size_t>(length - old));
  }
}

void MRDataAppendBytes(MRMutableDataRef data, const void* bytes, MRIndex length) {
  if (length <= 0 || !bytes) return;
  data->bytes.replace(data->allocator, {data->bytes.count, 0}, static_cast<const std::uint8_t*>(bytes),
                      length);
}

// Pools of pixel buffers.
#include <memory>
#include <new>

#include "host/mirel/array.h"
#include "host/vistrel/numbers.h"
#include "host/vistrel/pixel_buffer.h"

namespace {

constexpr std::size_t mostUnused = 8;

// The runtime hands over raw memory, so the C++ part of a pool is built and destroyed by hand in
// these two functions.
constexpr MRRuntimeClass poolClass{
    .name = "VIPixelBufferPool",
    .init =
        [](void* object) {
          // The cast goes through the pool's own type because a base class need not start at the
          // same address as the whole object; a direct cast from void* could miss it.
          new (static_cast<PixelPoolState*>(static_cast<VIPixelBufferPool*>(object))) PixelPoolState;
        },
    .finalize =
        [](void* object) {
          auto* const pool = static_cast<VIPixelBufferPool*>(object);
          pool->mutex.isHeld();  // nobody else has it any more
          // The list holds bare pointers, and destroying it would not free what they point to. So
          // the memory goes first, while the list still exists.
          for (char* const pixels : pool->unused) freePixels(pixels);
          std::destroy_at(static_cast<PixelPoolState*>(pool));
        }};

// The first format that there is a description of, or what describes one without a number.
MRDictionaryRef descriptionIn(MRDictionaryRef attributes, OSType* format) {
  // The value may be one number or an array of them in order of preference; one number is treated
  // as a list with a single entry.
  const MRTypeRef formats = MRDictionaryGetValue(attributes, kVIPixelBufferPixelFormatTypeKey);
  const bool areSeveral = formats && MRGetTypeID(formats) == MRArrayGetTypeID();
  const MRIndex count = areSeveral ? MRArrayGetCount(static_cast<MRArrayRef>(formats)) : formats ? 1 : 0;
  for (MRIndex i = 0; i < count; ++i) {
    const MRTypeRef each = areSeveral ? MRArrayGetValueAtIndex(static_cast<MRArrayRef>(formats), i) : formats;
    if (!isNumber(each)) continue;
    *format = static_cast<OSType>(wholeNumber(each));
    // The number is stored before it is looked up. When no entry is known and there is no
    // description under the other key, the caller gets nullptr along with the last number tried.
    const auto known = VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(*format);
    if (known) return known;
  }
  const MRTypeRef own = MRDictionaryGetValue(attributes, kVIPixelBufferPixelFormatDescriptionKey);
  if (!own || MRGetTypeID(own) != MRDictionaryGetTypeID()) return nullptr;
  const auto description = static_cast<MRDictionaryRef>(own);
  *format = static_cast<OSType>(numberIn(description, kVIPixelFormatPixelFormat, 0));
  return description;
}

OSErr createPool(MRAllocatorRef allocator, const PixelLayout& layout, VIPixelBufferPoolRef* pool) {
  // A static local is set up once, even when several threads make their first pool together, so
  // the class is registered a single time.
  static const MRTypeID type = MRRuntimeRegisterClass(&poolClass);
  auto* const made = createInstance<VIPixelBufferPool>(allocator, type);
  if (!made) return memFullErr;
  made->layout = layout;
  *pool = made;
  // Without room for unused memory the pool still works.
  withoutExceptions([&] {
    const Lock lock(made->mutex);
    made->unused.reserve(mostUnused);
  });
  return noErr;
}

// Sizes that don't fit become 0 rather than being cut off: 4294967936 would otherwise turn into
// 640.
std::int32_t sizeIn(MRDictionaryRef attributes, MRStringRef key) {
  const std::int64_t size = numberIn(attributes, key, 0);
  return size < 1 || size > INT32_MAX ? 0 : static_cast<std::int32_t>(size);
}

// Takes the memory that was put in last. Once it is off the list it belongs to the caller, who
// must pass it on or free it; nullptr means that there was none.
char* takeUnused(PixelPoolState& pool) {
  const Lock lock(pool.mutex);
  if (pool.unused.empty()) return nullptr;
  char* const pixels = pool.unused.back();
  pool.unused.pop_back();
  return pixels;
}

}  // namespace

// The pool's own attributes, the second argument, are ignored. The result is cleared before
// anything else can fail, so after an error it is null.
OSErr VIPixelBufferPoolCreate(MRAllocatorRef allocator, MRDictionaryRef, MRDictionaryRef bufferAttributes,
                              VIPixelBufferPoolRef* pool) {
  if (!pool) return paramErr;
  *pool = nullptr;
  if (!bufferAttributes) return paramErr;
  OSType format = 0;
  const MRDictionaryRef description = descriptionIn(bufferAttributes, &format);
  PixelLayout layout;
  const OSErr error = layOutPixels(sizeIn(bufferAttributes, kVIPixelBufferWidthKey),
                                   sizeIn(bufferAttributes, kVIPixelBufferHeightKey), format, description,
                                   bufferAttributes, &layout);
  return error == noErr ? createPool(allocator, layout, pool) : error;
}

OSErr VIPixelBufferPoolCreatePixelBuffer(MRAllocatorRef allocator, VIPixelBufferPoolRef pool,
                                         VIPixelBufferRef* buffer) {
  if (!buffer) return paramErr;
  *buffer = nullptr;
  if (!pool) return paramErr;
  char* const unused = takeUnused(*pool);
  const OSErr error = createPixelBuffer(allocator, pool->layout, unused, buffer);
  // Memory from the list has left the pool, so after a failure it is freed here and not put back.
  // This relies on createPixelBuffer leaving it alone when it fails.
  if (error != noErr && unused) freePixels(unused);
  // Each buffer holds on to its pool, which therefore outlives the caller's own reference while
  // buffers are still in use.
  if (error == noErr) (*buffer)->pool = MRRetain(pool);
  return error;
}

void VIPixelBufferPoolRelease(VIPixelBufferPoolRef pool) { MRRelease(pool); }

OSErr VIOpenGLBufferPoolCreate(MRAllocatorRef allocator, MRDictionaryRef, MRDictionaryRef bufferAttributes,
                               VIOpenGLBufferPoolRef* pool) {
  if (!pool) return paramErr;
  *pool = nullptr;
  if (!bufferAttributes) return paramErr;
  PixelLayout layout;
  OSErr error = layOutPixels(sizeIn(bufferAttributes, kVIOpenGLBufferWidth),
                             sizeIn(bufferAttributes, kVIOpenGLBufferHeight), 32,
                             VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(32), nullptr, &layout);
  if (error == noErr) error = createPool(allocator, layout, pool);
  // A copy is kept so that later changes to the caller's dictionary don't show in what
  // VIOpenGLBufferGetAttributes returns.
  if (error == noErr) (*pool)->openGLAttributes.reset(MRDictionaryCreateCopy(nullptr, bufferAttributes));
  return error;
}

OSErr VIOpenGLBufferPoolCreateOpenGLBuffer(MRAllocatorRef allocator, VIOpenGLBufferPoolRef pool,
                                           VIPixelBufferRef* buffer) {
  return VIPixelBufferPoolCreatePixelBuffer(allocator, pool, buffer);
}

// The dictionary still belongs to the pool, so the caller must not release it. It is null for
// buffers without a pool and for pools made by VIPixelBufferPoolCreate, which sets no such
// attributes.
MRDictionaryRef VIOpenGLBufferGetAttributes(VIPixelBufferRef buffer) {
  return buffer && buffer->pool ? buffer->pool->openGLAttributes.get() : nullptr;
}

/*
 * Makes pixel buffers, over memory from here or from the client, and answers questions about them
 * from the layout stored in each. New buffers get their layout from layOutPixels and their memory
 * from createPixelBuffer; for client memory the layout is corrected to what the client states.
 * When a buffer is finalized, its memory goes back to where it came from: to the client's
 * callback, to the pool or to the allocator.
 */
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "host/vistrel/numbers.h"
#include "host/vistrel/pixel_buffer.h"

namespace {

// Allocation and release must both name this same alignment.
constexpr std::align_val_t pixelAlignment{64};

// Whoever goes on with few buffers at a time never allocates again.
void giveBack(PixelPoolState& pool, char* memory) {
  {
    const Lock lock(pool.mutex);
    // Room is reserved beforehand, so push_back neither allocates nor throws while a buffer is
    // being finalized. The memory keeps its old contents.
    if (pool.unused.size() < pool.unused.capacity()) {
      pool.unused.push_back(memory);
      return;
    }
  }
  // Reached when the pool is full, and after the lock has been released.
  freePixels(memory);
}

// Client memory without a callback is left alone. The pool must get the memory before it is
// released, as this may be its last reference. Only the state is destroyed here, because the
// object around it belongs to the runtime.
void finalize(void* object) {
  auto* const buffer = static_cast<VIPixelBuffer*>(object);
  if (buffer->release) buffer->release(buffer->releaseData, buffer->memory);
  if (buffer->isOwn && buffer->pool) giveBack(*buffer->pool, buffer->memory);
  if (buffer->isOwn && !buffer->pool) freePixels(buffer->memory);
  MRRelease(buffer->pool);
  std::destroy_at(static_cast<PixelBufferState*>(buffer));
}

constexpr MRRuntimeClass bufferClass{
    .name = "VIPixelBuffer",
    .init =
        [](void* object) {
          new (static_cast<PixelBufferState*>(static_cast<VIPixelBuffer*>(object))) PixelBufferState;
        },
    .finalize = finalize};

// Packed buffers have a plane count of 0, so every index gives NULL for them, as does a NULL
// buffer.
const PlaneLayout* planeOf(VIPixelBufferRef buffer, std::size_t plane) {
  return buffer && plane < buffer->layout.planeCount ? &buffer->layout.planes[plane] : nullptr;
}

}  // namespace

char* allocatePixels(std::size_t size) {
  auto* const pixels = static_cast<char*>(::operator new(size, pixelAlignment, std::nothrow));
  if (pixels) std::memset(pixels, 0, size);
  return pixels;
}

void freePixels(char* pixels) { ::operator delete(pixels, pixelAlignment); }

OSErr createPixelBuffer(MRAllocatorRef allocator, const PixelLayout& layout, char* memory,
                        VIPixelBufferRef* buffer) {
  *buffer = nullptr;
  char* const pixels = memory ? memory : allocatePixels(layout.size);
  if (!pixels) return memFullErr;
  auto* const made = createInstance<VIPixelBuffer>(allocator, VIPixelBufferGetTypeID());
  if (!made) {
    // Memory that was passed in stays with the caller on failure.
    if (!memory) freePixels(pixels);
    return memFullErr;
  }
  made->layout = layout;
  made->memory = pixels;
  // Also for memory that was passed in: on success the buffer takes it over. Unless a pool is set
  // afterwards, it ends in freePixels and so must come from allocatePixels.
  made->isOwn = true;
  // Clients can find the planes through these records in the memory itself. The offsets fit 32
  // bits because layOutPixels limits the size. Packed pixels have no planes, so nothing is written
  // over them.
  auto* const records = reinterpret_cast<VIPlaneRecord*>(pixels + layout.offset);
  for (std::size_t i = 0; i < layout.planeCount; ++i) {
    records[i] = {static_cast<std::int32_t>(layout.planes[i].offset),
                  static_cast<std::int32_t>(layout.planes[i].bytesPerRow)};
  }
  *buffer = made;
  return noErr;
}

MRTypeID VIPixelBufferGetTypeID() {
  // Registered once, at the first call, even if several threads come at the same time.
  static const MRTypeID type = MRRuntimeRegisterClass(&bufferClass);
  return type;
}

OSErr VIPixelBufferCreate(MRAllocatorRef allocator, std::int32_t width, std::int32_t height, OSType format,
                          MRDictionaryRef attributes, VIPixelBufferRef* buffer) {
  if (!buffer) return paramErr;
  *buffer = nullptr;
  PixelLayout layout;
  const OSErr error =
      layOutPixels(width, height, format, VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format),
                   attributes, &layout);
  return error == noErr ? createPixelBuffer(allocator, layout, nullptr, buffer) : error;
}

// The release callback is called only when a finished buffer is finalized. After any error here
// the memory still belongs to the client.
OSErr VIPixelBufferCreateWithBytes(MRAllocatorRef allocator, std::int32_t width, std::int32_t height,
                                   OSType format, void* base, std::size_t bytesPerRow,
                                   VIPixelBufferReleaseBytesCallback release, void* data,
                                   MRDictionaryRef attributes, VIPixelBufferRef* buffer) {
  if (!buffer) return paramErr;
  *buffer = nullptr;
  PixelLayout layout;
  // No attributes are passed, so the offset has no margins in it and the base address of the
  // buffer is exactly base.
  const OSErr error =
      layOutPixels(width, height, format, VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format),
                   nullptr, &layout);
  if (error != noErr || !base) return error != noErr ? error : OSErr{paramErr};
  layout.bytesPerRow = bytesPerRow;
  // Only noted for the compatibility check; they move nothing.
  layout.margins = marginsIn(attributes);
  const auto* const records = static_cast<const VIPlaneRecord*>(base);
  for (std::size_t i = 0; i < layout.planeCount; ++i) {
    // As unsigned values, negative ones would turn into huge offsets.
    if (records[i].offset < 0 || records[i].bytesPerRow < 0) return paramErr;
    layout.planes[i].offset = static_cast<std::size_t>(+records[i].offset);
    layout.planes[i].bytesPerRow = static_cast<std::size_t>(+records[i].bytesPerRow);
    // All rows together are the size of all planes, as in buffers with memory of their own.
    const std::size_t end = layout.planes[i].offset +
                            layout.planes[i].bytesPerRow * static_cast<std::size_t>(layout.planes[i].height),
                      rows = static_cast<std::size_t>(height);
    // A plane that ends at byte 460800 in an image of 480 rows needs 960 bytes per row. The
    // largest of these and the client's own value wins.
    layout.bytesPerRow = std::max(layout.bytesPerRow, (end + rows - 1) / rows);
  }
  auto* const made = createInstance<VIPixelBuffer>(allocator, VIPixelBufferGetTypeID());
  if (!made) return memFullErr;
  made->layout = layout;
  // isOwn stays false, so finalize leaves this memory to the callback.
  made->memory = static_cast<char*>(base);
  made->release = release;
  made->releaseData = data;
  *buffer = made;
  return noErr;
}

std::int32_t VIPixelBufferGetWidth(VIPixelBufferRef buffer) { return buffer ? buffer->layout.width : 0; }
std::int32_t VIPixelBufferGetHeight(VIPixelBufferRef buffer) { return buffer ? buffer->layout.height : 0; }
OSType VIPixelBufferGetPixelFormatType(VIPixelBufferRef buffer) { return buffer ? buffer->layout.format : 0; }

// Plain memory is always there.
OSErr VIPixelBufferLockBaseAddress(VIPixelBufferRef buffer, std::uint64_t) {
  return buffer ? noErr : paramErr;
}
OSErr VIPixelBufferUnlockBaseAddress(VIPixelBufferRef buffer, std::uint64_t) {
  return buffer ? noErr : paramErr;
}

// For planar buffers this is the address of the plane records, not of pixels.
void* VIPixelBufferGetBaseAddress(VIPixelBufferRef buffer) {
  return buffer ? buffer->memory + buffer->layout.offset : nullptr;
}
std::size_t VIPixelBufferGetBytesPerRow(VIPixelBufferRef buffer) {
  return buffer ? buffer->layout.bytesPerRow : 0;
}

bool VIPixelBufferIsPlanar(VIPixelBufferRef buffer) { return VIPixelBufferGetPlaneCount(buffer) != 0; }
std::size_t VIPixelBufferGetPlaneCount(VIPixelBufferRef buffer) {
  return buffer ? buffer->layout.planeCount : 0;
}
std::int32_t VIPixelBufferGetWidthOfPlane(VIPixelBufferRef buffer, std::size_t plane) {
  const PlaneLayout* const its = planeOf(buffer, plane);
  return its ? its->width : 0;
}
std::int32_t VIPixelBufferGetHeightOfPlane(VIPixelBufferRef buffer, std::size_t plane) {
  const PlaneLayout* const its = planeOf(buffer, plane);
  return its ? its->height : 0;
}
void* VIPixelBufferGetBaseAddressOfPlane(VIPixelBufferRef buffer, std::size_t plane) {
  const PlaneLayout* const its = planeOf(buffer, plane);
  // The offsets of planes count from the records, so both offsets are added.
  return its ? buffer->memory + buffer->layout.offset + its->offset : nullptr;
}
std::size_t VIPixelBufferGetBytesPerRowOfPlane(VIPixelBufferRef buffer, std::size_t plane) {
  const PlaneLayout* const its = planeOf(buffer, plane);
  return its ? its->bytesPerRow : 0;
}

/*
 * Scales pictures with Rastra, either whole or one field at a time. `icmScale` decides about the
 * fields and calls the routine it is given, such as one of the `icmImageScale` functions here. The
 * 8-bit ones resample only along the rows when the heights agree, with a filter made for that one
 * call.
 */
#include "imagesession/transfer/resampling.h"

namespace {

// Below 1 the rows get narrower: 704 to 640 gives about 0.909.
float stretchOf(const RastraBuffer& source, const RastraBuffer& destination) {
  return static_cast<float>(destination.width) / static_cast<float>(source.width);
}

// Stretches the rows with a filter of its own.
template <typename Shear>
OSErr stretch(const RastraBuffer& source, const RastraBuffer& destination, Shear shear) {
  const RastraResamplingFilter filter =
      RastraNewResamplingFilter(stretchOf(source, destination), rastraHighQuality);
  if (!filter) return memFullErr;
  // The error is held until the filter is destroyed, so a failed shear does not leak it.
  const OSErr error = shear(filter);
  RastraDestroyResamplingFilter(filter);
  return error;
}

RastraBuffer fieldOf(const RastraBuffer& buffer, std::uint32_t field) {
  // A view into the same memory, not a copy: it starts at row `field` and steps over every other
  // row. Of 5 rows, field 0 gets (5 + 1) / 2 = 3 and field 1 gets 5 / 2 = 2.
  return {static_cast<char*>(buffer.data) + field * buffer.rowBytes, (buffer.height + 1 - field) / 2,
          buffer.width, buffer.rowBytes * 2};
}

}  // namespace

OSErr icmImageScale_Planar8(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
                            std::uint32_t flags) {
  if (source.height != destination.height) return RastraScale_Planar8(&source, &destination, scratch, flags);
  // `scratch` plays no part on this path.
  return stretch(source, destination, [&](RastraResamplingFilter filter) {
    return RastraHorizontalShear_Planar8(&source, &destination, 0, 0, 0, 0, filter, 0, flags);
  });
}

OSErr icmImageScale_ARGB8888(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
                             std::uint32_t flags) {
  if (source.height != destination.height) return RastraScale_ARGB8888(&source, &destination, scratch, flags);
  constexpr std::uint8_t nothing[4] = {};
  return stretch(source, destination, [&](RastraResamplingFilter filter) {
    return RastraHorizontalShear_ARGB8888(&source, &destination, 0, 0, 0, 0, filter, nothing, flags);
  });
}

OSErr icmImageScale_ARGB16(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
                           std::uint32_t flags) {
  // Unlike the two above, this takes the general scaler even when the heights agree.
  return RastraScale_ARGB16(&source, &destination, scratch, flags);
}

OSErr icmScale(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
               std::uint32_t flags, ScaleRoutine scale, bool hasTwoFields) {
  // A single row has no second field.
  if (!hasTwoFields || source.height < 2) return scale(source, destination, scratch, flags);
  // Scaled apart, rows of one field never blend into the other. Both passes can use the same
  // scratch memory because they run one after the other.
  const OSErr error = scale(fieldOf(source, 0), fieldOf(destination, 0), scratch, flags);
  // A destination of one row has room for the even field alone; its second field would have height
  // 0.
  return error != noErr || destination.height < 2
             ? error
             : scale(fieldOf(source, 1), fieldOf(destination, 1), scratch, flags);
}

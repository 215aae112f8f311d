#include <algorithm>
#include <cstring>

#include "host/grevel/errors.h"
#include "imagesequence/sequence.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/decompression/session.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

constexpr std::uint32_t reads = propertyIsReadable, writes = propertyIsWritable;

struct Property {
  OSType id, type;
  std::uint32_t size, flags;
};
constexpr Property properties[] = {
    {'codc', 'cnst', sizeof(ComponentInstance), reads},
    {'cwer', 'bool', 1, reads | writes},
    {'dndf', 'bool', 1, reads},
    {'duct', 'bool', 1, reads | writes},
    {'ffid', 'bool', 1, reads},
    {'idsc', 'imds', sizeof(ImageDescriptionHandle), writes},
    {'iqtk', 'iqtc', sizeof(ICMImageQueueTracking), reads | writes},
    {'nsdu', 'fixd', sizeof(Fixed), reads | writes},
    {'nsti', 'nsdt', sizeof(ICMNonScheduledDisplayTime), reads | writes},
    {'plsh', 'bool', 1, reads},
    {'pool', 'vipp', sizeof(VIPixelBufferPoolRef), reads | propertyIsObject},
    {'rtch', 'fixd', sizeof(Fixed), reads | writes},
    {'timb', 'timb', sizeof(TimeBase), writes},
    {'unco', 'vipp', sizeof(VIPixelBufferPoolRef), reads | propertyIsObject},
};

const Property* find(OSType propertyClass, OSType id) {
  if (propertyClass != 'icds') return nullptr;
  const auto* const found = std::find_if(std::begin(properties), std::end(properties),
                                         [&](const Property& property) { return property.id == id; });
  return found == std::end(properties) ? nullptr : found;
}

// Some are there only for a session with a visual context.
std::uint32_t flagsOf(ICMDecompressionSessionRef session, const Property& property) {
  return property.id == 'iqtk' && !session->queue ? 0 : property.flags;
}

template <typename Value>
OSErr answer(void* out, const Value& value) {
  std::memcpy(out, static_cast<const void*>(&value), sizeof value);
  return noErr;
}
template <typename Value>
Value read(const void* value) {
  Value result;
  std::memcpy(static_cast<void*>(&result), value, sizeof result);
  return result;
}

template <typename Call>
OSErr forEachDuct(ICMDecompressionSessionRef session, Call call) {
  // A frame that is reported meanwhile may bring new ones.
  for (std::size_t i = 0; i < session->ducts.size(); ++i) {
    if (const OSErr error = call(session->ducts[i]->sequence)) return error;
  }
  return noErr;
}

}  // namespace

OSErr ICMDecompressionSessionGetPropertyInfo(ICMDecompressionSessionRef session, OSType propertyClass,
                                             OSType id, OSType* type, std::uint32_t* size,
                                             std::uint32_t* flags) {
  if (!session) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  if (type) *type = property->type;
  if (size) *size = property->size;
  if (flags) *flags = flagsOf(session, *property);
  return noErr;
}

OSErr ICMDecompressionSessionGetProperty(ICMDecompressionSessionRef session, OSType propertyClass, OSType id,
                                         std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  if (!session || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property || !(flagsOf(session, *property) & reads)) return noSuchProperty;
  if (size < property->size) return badPropertySize;
  const DecompressionDuct& duct = *session->duct;
  const auto get = [&]() -> OSErr {
    switch (id) {
      case 'cwer':
        return answer(value, session->decodesWithoutScheduling);
      case 'duct':
        return answer(value, session->mayHaveSeveralDucts);
      case 'iqtk': {
        ICMImageQueueTracking tracking;
        const OSErr error =
            KMImageQueueGetTrackingCallback(session->queue, &tracking.procedure, &tracking.refCon);
        return error == noErr ? answer(value, tracking) : error;
      }
      case 'nsdu':
        return GetDSequenceNonScheduledDisplayDirection(duct.sequence, static_cast<Fixed*>(value));
      case 'nsti': {
        ICMNonScheduledDisplayTime time{};
        const OSErr error = GetDSequenceNonScheduledDisplayTime(duct.sequence, &time.value, &time.scale);
        return error == noErr ? answer(value, time) : error;
      }
      case 'plsh':
        return answer(value, duct.outputPool == nullptr);
      case 'pool':
        return answer(value, duct.outputPool ? duct.outputPool : duct.pool);
      case 'rtch':
        return answer(value, session->rtch);
      case 'unco':
        // Frames that are not compressed need no pool of their own.
        answer(value, VIPixelBufferPoolRef{});
        return icmAndVistrelBothKnowPixelFormat((*duct.sequence->description)->codec) ? OSErr{noErr}
                                                                                      : OSErr{depthErr};
      default:
        return ICMSequenceGetInfo(duct.sequence, id, value);
    }
  };
  const OSErr error = get();
  if (error == noErr && sizeUsed) *sizeUsed = property->size;
  return error;
}

OSErr ICMDecompressionSessionSetProperty(ICMDecompressionSessionRef session, OSType propertyClass, OSType id,
                                         std::uint32_t size, const void* value) {
  if (!session || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property || id == 'codc' || flagsOf(session, *property) == 0) return noSuchProperty;
  if (size != property->size) return badPropertySize;
  // Frames may be dropped, and the client may let go of the session when it hears of them.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  switch (id) {
    case 'cwer':
      session->decodesWithoutScheduling = read<std::uint8_t>(value) != 0;
      return noErr;
    case 'duct': {
      const bool isAllowed = read<std::uint8_t>(value) != 0;
      constexpr OSErr hasSeveralDucts = -9077;
      if (!isAllowed && session->ducts.size() > 1) return hasSeveralDucts;
      session->mayHaveSeveralDucts = isAllowed;
      return noErr;
    }
    case 'idsc': {
      const auto description = read<ImageDescriptionHandle>(value);
      return description ? changeDescription(session, description) : OSErr{paramErr};
    }
    case 'iqtk': {
      const auto tracking = read<ICMImageQueueTracking>(value);
      return KMImageQueueSetTrackingCallback(session->queue, tracking.procedure, tracking.refCon);
    }
    case 'nsdu':
      return ICMDecompressionSessionSetNonScheduledDisplayDirection(session, read<Fixed>(value));
    case 'nsti': {
      const auto time = read<ICMNonScheduledDisplayTime>(value);
      return ICMDecompressionSessionSetNonScheduledDisplayTime(session, time.value, time.scale, time.flags);
    }
    case 'rtch': {
      const auto changed = read<Fixed>(value);
      const bool isOn = changed != 0;
      if (session->queue && isOn != (session->rtch != 0)) {
        KMSetComponentProperty(session->queue, 'ique', 'timo', sizeof isOn, &isOn);
      }
      session->rtch = changed;
      return noErr;
    }
    case 'timb':
      return forEachDuct(session, [&](ICMSequence sequence) {
        return CDSequenceSetTimeBase(sequence, read<TimeBase>(value));
      });
    default:
      return propertyIsReadOnly;
  }
}

OSErr ICMDecompressionSessionSetNonScheduledDisplayTime(ICMDecompressionSessionRef session,
                                                        std::int64_t value, TimeScale scale,
                                                        std::uint32_t flags) {
  if (!session) return paramErr;
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  return forEachDuct(session, [&](ICMSequence sequence) {
    return SetDSequenceNonScheduledDisplayTime(sequence, value, scale, flags);
  });
}

OSErr ICMDecompressionSessionSetNonScheduledDisplayDirection(ICMDecompressionSessionRef session, Fixed rate) {
  if (!session) return paramErr;
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  return forEachDuct(session, [&](ICMSequence sequence) {
    return SetDSequenceNonScheduledDisplayDirection(sequence, rate);
  });
}

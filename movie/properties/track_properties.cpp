#include "movie/track_properties.h"

#include <cstring>
#include <utility>

#include "kinemo/calls/standard.h"
#include "kinemo/objects.h"
#include "kinemo/properties.h"
#include "movie/apertures.h"
#include "movie/properties/table.h"
#include "movie/properties/track_language.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "objectmodel/kinemo_object.h"
#include "output/visual_context.h"

namespace {

struct Property {
  OSType propertyClass, property;
  PropertyInfo info;
  OSErr (*get)(Track track, OSType property, void* value);
  OSErr (*set)(Track track, OSType property, std::uint32_t size, const void* value);
};

OSErr answer(void* value, bool isTrue) {
  *static_cast<bool*>(value) = isTrue;
  return noErr;
}
bool isTrue(const void* value) { return *static_cast<const std::uint8_t*>(value) != 0; }

OSErr getIsNotExported(Track track, OSType, void* value) {
  return answer(value, (*track)->stateFlags & trackIsNotExported);
}
OSErr setIsNotExported(Track track, OSType, std::uint32_t size, const void* value) {
  std::uint16_t& flags = (*track)->stateFlags;
  flags = static_cast<std::uint16_t>(flags & ~trackIsNotExported);
  if (size == 1 && isTrue(value)) flags |= trackIsNotExported;
  return noErr;
}

OSErr getIsLeftOut(Track track, OSType, void* value) {
  return answer(value, (*track)->excludeFromAutoSelection);
}
OSErr setIsLeftOut(Track track, OSType, std::uint32_t size, const void* value) {
  if (size < 1) return bufferTooSmall;
  const bool before = std::exchange((*track)->excludeFromAutoSelection, isTrue(value));
  if (before != isTrue(value)) BumpTrackSeed_priv(track);
  return noErr;
}

OSErr getIsSufficient(Track track, OSType, void* value) {
  return areTrackVideoSamplesSufficientForVisualRendering(track, static_cast<bool*>(value));
}

OSErr getDimensions(Track track, OSType property, void* value) {
  TrackDimensions dimensions{};
  const OSErr error = GetTrackApertureDimensionsValue(track, property, &dimensions);
  std::memcpy(value, &dimensions, sizeof dimensions);
  return error;
}
OSErr setDimensions(Track track, OSType property, std::uint32_t size, const void* value) {
  TrackDimensions dimensions{};
  if (size < sizeof dimensions) return bufferTooSmall;
  std::memcpy(&dimensions, value, sizeof dimensions);
  return SetTrackApertureDimensionsValue(track, property, &dimensions);
}
OSErr getHasApertures(Track track, OSType, void* value) {
  return answer(value, doesThisTrackHaveApertureModeDimensions(track));
}

OSErr getTakesNoSpace(Track track, OSType, void* value) {
  return answer(value, GetTrackNoSpatialContribution(track));
}
OSErr setTakesNoSpace(Track track, OSType, std::uint32_t size, const void* value) {
  return size < 1 ? bufferTooSmall : SetTrackNoSpatialContribution(track, isTrue(value));
}

OSErr getTedm(Track track, OSType, void* value) { return answer(value, (*track)->tedmFlag); }

// The track becomes an object below its movie's when somebody first asks.
OSErr getObjectToken(Track track, OSType, void* value) {
  // The track's object goes with that of its movie, which may be given up before the movie itself.
  ObjectRecord record;
  if (KMGetObjectTokenPriv((*track)->objectToken, &record) != noErr) {
    KMObjectToken movie{}, token{};
    KMObjectPrivateRef owner{};
    OSErr error = KMGetMovieObjectToken(&movie, (*track)->movie);
    if (error == noErr) {
      error = KMAllocateObjectToken(&token, &owner, movie, 0, KMTrackDispatchComponentMessage, track);
    }
    if (error != noErr) return error;
    (*track)->objectToken = token;
    (*track)->objectOwner = owner;
  }
  std::memcpy(value, &(*track)->objectToken, sizeof(KMObjectToken));
  return noErr;
}

constexpr std::uint32_t address = sizeof(void*);

// clang-format off
constexpr Property rows[] = {
    {'trak', 'elng', {'mrst', address, readWrite | newObject}, getLanguageTag, setLanguageTag},
    {'trak', 'elnL', {'opaq', address, readWrite | newObject}, getLocale, setLocale},
    {'trak', 'noex', {'bool', 1, readWrite}, getIsNotExported, setIsNotExported},
    {'trak', 'txas', {'bool', 1, readWrite}, getIsLeftOut, setIsLeftOut},
    {'trak', 'suff', {'bool', 1, readOnly}, getIsSufficient, nullptr},
    {'visu', 'cldi', {'fpnt', 8, readWrite}, getDimensions, setDimensions},
    {'visu', 'cadi', {'fpnt', 8, readWrite}, getDimensions, setDimensions},
    {'visu', 'prdi', {'fpnt', 8, readWrite}, getDimensions, setDimensions},
    {'visu', 'endi', {'fpnt', 8, readWrite}, getDimensions, setDimensions},
    {'visu', 'nspc', {'bool', 1, readWrite}, getTakesNoSpace, setTakesNoSpace},
    {'visu', 'hamd', {'bool', 1, readOnly}, getHasApertures, nullptr},
    {'kdbg', 'tedm', {'bool', 1, readOnly}, getTedm, nullptr},
    {'objt', 'tokn', {'mobj', 4, readOnly}, getObjectToken, nullptr},
};
// clang-format on

const Property* find(OSType propertyClass, OSType property) {
  for (const Property& row : rows) {
    if (row.propertyClass == propertyClass && row.property == property) return &row;
  }
  return nullptr;
}

// What the track's media handler answers; one that has no properties at all knows none.
template <typename Call, typename... Arguments>
OSErr askTrackHandler(Track track, Call call, Arguments... arguments) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noSuchProperty;
  const ComponentResult result = call(handler, arguments...);
  return isUnknownProperty(result) ? noSuchProperty : static_cast<OSErr>(result);
}

}  // namespace

OSErr KMGetTrackPropertyInfo_Internal(Track track, OSType propertyClass, OSType property, OSType* type,
                                      std::uint32_t* size, std::uint32_t* flags, bool askHandler) {
  if (!isValid(track)) return invalidTrack;
  if (const Property* row = find(propertyClass, property)) {
    if (type) *type = row->info.type;
    if (size) *size = row->info.size;
    if (flags) *flags = row->info.flags;
    return noErr;
  }
  OSErr error = noSuchProperty;
  if (propertyClass == 'visu') {
    error = trackVisualContextGetPropertyInfo(track, propertyClass, property, type, size, flags);
  }
  if (error != noSuchProperty || !askHandler) return error;
  return askTrackHandler(track, KMGetComponentPropertyInfo, propertyClass, property, type, size, flags);
}

OSErr KMGetTrackPropertyInfo_priv(Track track, OSType propertyClass, OSType property, OSType* type,
                                  std::uint32_t* size, std::uint32_t* flags) {
  return KMGetTrackPropertyInfo_Internal(track, propertyClass, property, type, size, flags, true);
}

OSErr KMGetTrackProperty_priv(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                              void* value, std::uint32_t* sizeUsed) {
  std::uint32_t needed = 0, flags = 0;
  OSErr error = KMGetTrackPropertyInfo_priv(track, propertyClass, property, nullptr, &needed, &flags);
  if (error != noErr && error != noSuchProperty) return error;
  if (error == noErr) {
    if (size < needed) return bufferTooSmall;
    if (!(flags & propertyIsReadable)) return propertyNotAvailable;
    if (!value) return paramErr;
    error = noSuchProperty;
    if (const Property* row = find(propertyClass, property)) {
      error = row->get(track, property, value);
    } else if (propertyClass == 'visu') {
      error = trackVisualContextGetProperty(track, propertyClass, property, size, value, nullptr);
    }
    if (error == noErr && sizeUsed) *sizeUsed = needed;
  }
  if (error != noSuchProperty) return error;
  return askTrackHandler(track, KMGetComponentProperty, propertyClass, property, size, value, sizeUsed);
}

OSErr KMSetTrackProperty_priv(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value) {
  std::uint32_t flags = 0;
  OSErr error = KMGetTrackPropertyInfo_priv(track, propertyClass, property, nullptr, nullptr, &flags);
  if (error != noErr && error != noSuchProperty) return error;
  if (error == noErr) {
    if (!(flags & propertyIsWritable)) return propertyIsReadOnly;
    error = noSuchProperty;
    if (const Property* row = find(propertyClass, property)) {
      error = value || size == 0 ? row->set(track, property, size, value) : paramErr;
    } else if (propertyClass == 'visu') {
      error = trackVisualContextSetProperty(track, propertyClass, property, size, value);
    }
  }
  if (error != noSuchProperty) return error;
  return askTrackHandler(track, KMSetComponentProperty, propertyClass, property, size, value);
}

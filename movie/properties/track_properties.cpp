/*
 * Reads, writes and describes the properties of a track, which are named by a class and a code. A
 * request first looks for a row, among the settings and then in the table here; a row joins the
 * type, size and access of a value to the functions that get and set it. Without a row, the
 * track's visual context is asked, and after it the track's media handler. The error
 * noSuchProperty is what passes a request on to the next of them, so a getter or setter that
 * returns it sends the request to the handler too.
 */
#include "movie/track_properties.h"

#include "kinemo/calls/standard.h"
#include "kinemo/objects.h"
#include "kinemo/properties.h"
#include "movie/apertures.h"
#include "movie/properties/table.h"
#include "movie/properties/track_language.h"
#include "movie/records.h"
#include "movie/settings.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "objectmodel/kinemo_object.h"
#include "output/visual_context.h"

namespace {

using TrackRead = ReadOf<Track>;
using TrackWrite = WriteOf<Track>;

OSErr getIsNotExported(const TrackRead& read) {
  return read.answer(((*read.owner)->stateFlags & trackIsNotExported) != 0);
}
// A value of another size clears it.
OSErr setIsNotExported(const TrackWrite& write) {
  // No value with size 0 is allowed and clears the flag; no value with a size above 0 is an error,
  // and the flag stays as it was.
  if (!write.value && write.size != 0) return paramErr;
  std::uint16_t& flags = (*write.owner)->stateFlags;
  // Clearing comes first, so that only a true value of exactly one byte leaves the bit set: one
  // byte of 1 gives 0x80, while four bytes holding 1 leave it at 0.
  flags = static_cast<std::uint16_t>(flags & ~trackIsNotExported);
  if (write.size == 1 && write.isTrue()) flags |= trackIsNotExported;
  return noErr;
}

// The answer is written even when the test fails, and is false if the test did not get as far as
// setting it. The caller gets the error of the test, not that of writing the answer.
OSErr getIsSufficient(const TrackRead& read) {
  bool answer = false;
  const OSErr error = areTrackVideoSamplesSufficientForVisualRendering(read.owner, &answer);
  read.answer(answer);
  return error;
}

// Serves four rows of the table; the property code in the request picks the kind of dimensions. On
// an error the caller still gets a value, which starts out as zeros.
OSErr getDimensions(const TrackRead& read) {
  TrackDimensions dimensions{};
  const OSErr error = GetTrackApertureDimensionsValue(read.owner, read.property, &dimensions);
  read.answer(dimensions);
  return error;
}
OSErr setDimensions(const TrackWrite& write) {
  const auto dimensions = write.as<TrackDimensions>();
  return SetTrackApertureDimensionsValue(write.owner, write.property, &dimensions);
}
OSErr getHasApertures(const TrackRead& read) {
  return read.answer(doesThisTrackHaveApertureModeDimensions(read.owner));
}

OSErr getTakesNoSpace(const TrackRead& read) {
  return read.answer(GetTrackNoSpatialContribution(read.owner));
}
OSErr setTakesNoSpace(const TrackWrite& write) {
  return SetTrackNoSpatialContribution(write.owner, write.isTrue());
}

OSErr getTedm(const TrackRead& read) { return read.answer((*read.owner)->tedmFlag); }

// The track becomes an object below its movie's when somebody first asks.
OSErr getObjectToken(const TrackRead& read) {
  const Track track = read.owner;
  // The track's object goes with that of its movie, which may be given up before the movie itself.
  ObjectRecord record;
  // The stored token is looked up rather than compared with 0, because a token can outlast its
  // object. A stale one is replaced just like one that was never made.
  if (KMGetObjectTokenPriv((*track)->objectToken, &record) != noErr) {
    KMObjectToken movie{}, token{};
    KMObjectPrivateRef owner{};
    OSErr error = KMGetMovieObjectToken(&movie, (*track)->movie);
    if (error == noErr) {
      error = KMAllocateObjectToken(&token, &owner, movie, 0, KMTrackDispatchComponentMessage, track);
    }
    // Token and owner are stored only after both calls succeeded, so after a failure the track
    // keeps its old fields and the next request tries again.
    if (error != noErr) return error;
    (*track)->objectToken = token;
    (*track)->objectOwner = owner;
  }
  return read.answer((*track)->objectToken);
}

// clang-format off
constexpr PropertyRow<Track> trackRows[] = {
    {'trak', 'elng', {'mrst', address, readWrite | newObject}, getLanguageTag, setLanguageTag, true, false, nullptr, true},
    {'trak', 'elnL', {'opaq', address, readWrite | newObject}, getLocale, setLocale, true, false, nullptr, true},
    {'trak', 'noex', {'bool', 1, readWrite}, getIsNotExported, setIsNotExported, true, true, nullptr, true},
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

const PropertyRow<Track>* find(Track track, OSType propertyClass, OSType property) {
  // A setting hides a row of the table with the same class and code.
  const PropertyRow<Track>* const row = findSetting(track, propertyClass, property);
  return row ? row : findProperty<Track>({trackRows}, propertyClass, property);
}

constexpr PropertyRules ofTracks{.takesLongerValues = true, .accessComesFirst = true};

// What the track's media handler answers; one that has no properties at all knows none.
template <typename Call, typename... Arguments>
OSErr askTrackHandler(Track track, Call call, Arguments... arguments) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // No handler gives the same answer as a handler that does not know the property, so callers have
  // one case to deal with.
  if (!handler) return noSuchProperty;
  const ComponentResult result = call(handler, arguments...);
  // The different results that mean an unknown property become one code here, since the functions
  // below compare with noSuchProperty alone. Other results are narrowed to an OSErr.
  return isUnknownProperty(result) ? noSuchProperty : static_cast<OSErr>(result);
}

}  // namespace

// Asks the row, then for class 'visu' the visual context, then the handler. With askHandler false
// the search ends before the handler, and noSuchProperty then means only that the track itself
// does not know the property.
OSErr KMGetTrackPropertyInfo_Internal(Track track, OSType propertyClass, OSType property, OSType* type,
                                      std::uint32_t* size, std::uint32_t* flags, bool askHandler) {
  if (!isValid(track)) return invalidTrack;
  OSErr error = getPropertyInfo(find(track, propertyClass, property), track, property, type, size, flags);
  if (error != noSuchProperty) return error;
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
  if (!isValid(track)) return invalidTrack;
  OSErr error = noSuchProperty;
  if (const auto* const row = find(track, propertyClass, property)) {
    error = getProperty(row, {track, propertyClass, property, size, value, sizeUsed});
  } else {
    std::uint32_t needed = 0, flags = 0;
    // This also asks the handler, so success does not yet tell who has the property. That is
    // settled by the calls that follow: if the visual context answers noSuchProperty, the handler
    // is asked for the value.
    error = KMGetTrackPropertyInfo_priv(track, propertyClass, property, nullptr, &needed, &flags);
    if (error == noErr) {
      // The size is checked before the access and the pointer: if 8 bytes are needed and 4 are
      // offered, the result is bufferTooSmall, even for a property that cannot be read or a null
      // value.
      if (size < needed) return bufferTooSmall;
      if (!(flags & propertyIsReadable)) return propertyNotAvailable;
      if (!value) return paramErr;
      error = trackVisualContextGetProperty(track, propertyClass, property, size, value, sizeUsed);
    }
  }
  if (error != noSuchProperty) return error;
  return askTrackHandler(track, KMGetComponentProperty, propertyClass, property, size, value, sizeUsed);
}

OSErr KMSetTrackProperty_priv(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value) {
  if (!isValid(track)) return invalidTrack;
  OSErr error = noSuchProperty;
  if (const auto* const row = find(track, propertyClass, property)) {
    error = setProperty(row, {track, propertyClass, property, size, value}, notifyTrackListeners, ofTracks);
  } else {
    std::uint32_t flags = 0;
    // Only the flags are wanted here. The size is not compared, so judging it is left to whoever
    // takes the value.
    error = KMGetTrackPropertyInfo_priv(track, propertyClass, property, nullptr, nullptr, &flags);
    if (error == noErr) {
      if (!(flags & propertyIsWritable)) return propertyIsReadOnly;
      error = trackVisualContextSetProperty(track, propertyClass, property, size, value);
    }
  }
  if (error != noSuchProperty) return error;
  return askTrackHandler(track, KMSetComponentProperty, propertyClass, property, size, value);
}

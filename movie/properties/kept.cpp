/*
 * Reads and writes movie properties whose values lie in the movie's work context, which is made
 * when a value is first stored. The table at the end gives each property its reader and its
 * writer. While nothing is stored, a reader answers a default, null or propertyNotAvailable. Some
 * writers also hand the value to the media handlers or to the movie controller. The security
 * policy differs: it lies in the movie's record, and the movie holds a copy of its own.
 */
#include "movie/properties/kept.h"

#include <utility>

#include "kinemo/calls/standard.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/security_policy.h"

OSErr assureMovieWorkContext(Movie movie) {
  if ((*movie)->workContext) return noErr;
  KMWorkContext context = nullptr;
  OSErr error = KMWorkContextCreate(nullptr, &context);
  if (error != noErr) return error;
  // The movie gets the context only after the identifier is in it. If that fails the context is
  // released and the movie stays without one, so the next write tries again from the start.
  const KMUUID identifier = (*movie)->movieUUID;
  error = KMWorkContextSetProperty(context, 'kmim', 'uuid', sizeof identifier, &identifier);
  if (error != noErr) {
    KMWorkContextRelease(context);
    return error;
  }
  (*movie)->workContext = context;
  return noErr;
}

// The bytes go in without release information, so this is for plain values only; an object stored
// this way would not be retained.
OSErr keep(const PropertyWrite& write) {
  const OSErr error = assureMovieWorkContext(write.owner);
  if (error != noErr) return error;
  return KMWorkContextSetValue((*write.owner)->workContext, write.propertyClass, write.property, write.size,
                               write.value, nullptr);
}

OSErr keepObject(const PropertyWrite& write) {
  OSErr error = assureMovieWorkContext(write.owner);
  if (error != noErr) return error;
  // This reference is for the work context, which gives it back by means of the release
  // information passed along. If storing fails nobody else would, so it is released below.
  MRTypeRef object = MRRetain(write.as<MRTypeRef>());
  error = KMWorkContextSetValue((*write.owner)->workContext, write.propertyClass, write.property,
                                sizeof object, &object, KMWorkContextGetReleaseInfoForMRType());
  if (error != noErr) MRRelease(object);
  return error;
}

// One handler that fails does not keep the others from getting the value. The first error is
// reported, but a handler that does not know the property counts as no error: answers of unknown,
// an error and noErr from three tracks report the error of the second. It goes to the movies error
// and not to the caller, so a writer's own result does not show it.
void setMediaProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                      const void* value) {
  OSErr first = noErr;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    ComponentInstance handler = GetTrackMediaComponent_priv((*movie)->tracks[i]);
    // A track without a media handler is passed over.
    if (!handler) continue;
    const ComponentResult result = KMSetComponentProperty(handler, propertyClass, property, size, value);
    if (first == noErr && !isUnknownProperty(result)) first = static_cast<OSErr>(result);
  }
  RSetMoviesError_priv(first);
}

namespace {

// What is not there yet answers a default value, or that it is not available.
template <typename T, T otherwise>
OSErr getKeptOr(const PropertyRead& read) {
  return read.answer(keptValue<T>(read.owner, read.propertyClass, read.property, otherwise));
}
// Has no default, so that a client can tell a value that was never set from one that was set to
// false.
OSErr getIfKept(const PropertyRead& read) {
  KMWorkContext context = (*read.owner)->workContext;
  const bool isThere = context && KMWorkContextGetValue(context, read.propertyClass, read.property, read.size,
                                                        read.value, read.sizeUsed) == noErr;
  return isThere ? OSErr{noErr} : propertyNotAvailable;
}
OSErr getObject(const PropertyRead& read) {
  return read.answer(MRRetain(keptValue<MRTypeRef>(read.owner, read.propertyClass, read.property, nullptr)));
}

// The media handlers hear of it even when it could not be stored.
OSErr keepAndForward(const PropertyWrite& write) {
  const OSErr error = keep(write);
  setMediaProperty(write.owner, write.propertyClass, write.property, write.size, write.value);
  return error;
}
OSErr keepForController(const PropertyWrite& write) {
  const OSErr error = keep(write);
  ComponentInstance controller = (*write.owner)->controller.instance;
  if (!controller) return error;
  const ComponentResult result =
      KMSetComponentProperty(controller, write.propertyClass, write.property, write.size, write.value);
  // A controller that knows the property has the last word: its result is returned even when
  // storing failed. The result of storing counts only when there is no controller or it does not
  // implement the property.
  return notImplemented(result) ? error : static_cast<OSErr>(result);
}
// Without a work context there is nothing that NULL would have to replace.
OSErr keepDownloader(const PropertyWrite& write) {
  if (!write.as<MRTypeRef>() && !(*write.owner)->workContext) return noErr;
  return keepObject(write);
}

// Retained, because a later setPolicy releases the movie's own reference while the reader may
// still use the policy.
OSErr getPolicy(const PropertyRead& read) {
  return read.put(KMSecurityPolicyRetain((*read.owner)->securityPolicy));
}
// A policy that cannot be copied leaves the old one in force. The copy decides by where this movie comes from.
OSErr setPolicy(const PropertyWrite& write) {
  const auto given = write.as<KMSecurityPolicy>();
  OSErr error = noErr;
  // Null is a valid value: nothing is copied, the error stays noErr, and the movie is left without
  // a policy.
  KMSecurityPolicy policy = given ? KMSecurityPolicyCreateCopy(nullptr, given, &error) : nullptr;
  const KMUUID uuid = (*write.owner)->movieUUID;
  if (policy) error = KMSecurityPolicySetProperty(policy, 'kmim', 'uuid', sizeof uuid, &uuid);
  if (error != noErr) return error;
  // The new policy is in the movie before the handlers are told, and they get the movie's copy,
  // not the object that the client passed.
  KMSecurityPolicyRelease(std::exchange((*write.owner)->securityPolicy, policy));
  setMediaProperty(write.owner, 'ctxt', 'cops', sizeof policy, &policy);
  return noErr;
}

// clang-format off
constexpr MovieRow keptRows[] = {
    {'moov', 'flsc', {'ui32', 4, readWrite | propertyNotifies}, getKeptOr<std::uint32_t, 0>, keep},
    {'moov', 'tomn', {'bool', 1, readWrite}, getKeptOr<bool, false>, keep},
    {'ctxt', 'cops', {'mrty', address, readWrite | newObject}, getPolicy, setPolicy},
    {'cach', 'pers', {'bool', 1, readWrite}, getKeptOr<bool, true>, keepAndForward},
    {'netw', 'ntdg', {'mrty', address, readWrite}, getObject, keepDownloader},
    {'netw', 'srto', {'ui32', 4, readWrite}, getIfKept, keepAndForward},
    {'pkey', 0,      {'mrty', address, readWrite}, getObject, keepObject},
    {'wire', '!url', {'bool', 1, readWrite}, getIfKept, keepForController},
    {'wire', '!usr', {'bool', 1, readWrite}, getIfKept, keepForController},
    {'wire', '!wir', {'bool', 1, readWrite}, getIfKept, keepForController},
};
// clang-format on

}  // namespace

std::span<const MovieRow> keptProperties() { return keptRows; }

/*
 * Exposes movie and track properties by several routes: properties named by class and ID, with
 * listeners, then profile information, a property atom and private selectors. For a property named
 * by class and ID, ask KMGetMoviePropertyInfo for the size first, then pass a buffer of that size
 * to KMGetMovieProperty. The two profile update functions are the only ones that do not go through
 * enter.
 */
#include "movie/movie_properties.h"

#include "entry/enter.h"

OSErr KMGetMoviePropertyInfo(Movie movie, OSType propertyClass, OSType property, OSType* type,
                             std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMGetMoviePropertyInfo_priv, movie, propertyClass, property, type, size, flags);
}
// size is the room behind value and sizeUsed reports how much of it was filled: a 4-byte value
// read into a 16-byte buffer means 16 in and 4 out.
OSErr KMGetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                         std::uint32_t* sizeUsed) {
  return enter(KMGetMovieProperty_priv, movie, propertyClass, property, size, value, sizeUsed);
}
OSErr KMSetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                         const void* value) {
  return enter(KMSetMovieProperty_priv, movie, propertyClass, property, size, value);
}
OSErr KMAddMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                 KMMoviePropertyListenerUPP listener, Word refCon) {
  return enter(KMAddMoviePropertyListener_priv, movie, propertyClass, property, listener, refCon);
}
// Takes the same class, property, listener and refCon as the add call, so the caller must keep all
// four to undo a registration.
OSErr KMRemoveMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                    KMMoviePropertyListenerUPP listener, Word refCon) {
  return enter(KMRemoveMoviePropertyListener_priv, movie, propertyClass, property, listener, refCon);
}

OSErr KMCopyMovieProfileInformation(Movie movie, MRTypeRef* information) {
  return enter(KMCopyMovieProfileInformation_priv, movie, information);
}
OSErr KMSetMovieProfileInformation(Movie movie, MRTypeRef information) {
  return enter(KMSetMovieProfileInformation_priv, movie, information);
}
OSErr KMCopyTrackProfileInformation(Track track, MRTypeRef* information) {
  return enter(KMCopyTrackProfileInformation_priv, track, information);
}
OSErr KMSetTrackProfileInformation(Track track, MRTypeRef information) {
  return enter(KMSetTrackProfileInformation_priv, track, information);
}
// The movie and the variable arguments are unnamed and never read, so the result is paramErr
// whatever is passed.
OSErr KMUpdateMovieProfileInformation(Movie, ...) {
  ZeroOutMoviesError();
  return paramErr;
}
OSErr KMUpdateTrackProfileInformation(Track, ...) {
  ZeroOutMoviesError();
  return paramErr;
}

OSErr GetMoviePropertyAtom(Movie movie, KMAtomContainer* properties) {
  return enter(GetMoviePropertyAtom_priv, movie, properties);
}
OSErr SetMoviePropertyAtom(Movie movie, KMAtomContainer properties) {
  return enter(SetMoviePropertyAtom_priv, movie, properties);
}
// answer has no type or length, so the caller must know from the selector how much storage to
// provide.
OSErr KMGetMoviePrivateInfo(OSType selector, Word owner, void* answer) {
  return enter(KMGetMoviePrivateInfo_priv, selector, owner, answer);
}
OSErr KMSetMoviePrivateInfo(OSType selector, Word owner, std::uint32_t value) {
  return enter(KMSetMoviePrivateInfo_priv, selector, owner, value);
}

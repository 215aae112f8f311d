// What movies and tracks keep for their clients whole: profile information and the property atoms.
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/work_context.h"
#include "movie/ask_handler.h"
#include "movie/change.h"
#include "movie/handles.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"

namespace {

constexpr OSType profile = 'prfl';

OSErr copyProfile(KMWorkContext context, OSType owner, MRTypeRef* information) {
  if (!information) return paramErr;
  *information = nullptr;
  // No context means that nothing was ever stored, which is a success with NULL, as is a context
  // without this property below.
  if (!context) return noErr;
  MRTypeRef kept = nullptr;
  const OSErr error = KMWorkContextGetValue(context, owner, profile, sizeof kept, &kept, nullptr);
  // The value read from the context is retained, so the caller has to release what it gets.
  if (error == noErr) *information = MRRetain(kept);
  return error == noSuchProperty ? OSErr{noErr} : error;
}

// `isNew`: whether that is another value than before.
OSErr setProfile(KMWorkContext context, OSType owner, MRTypeRef information, bool* isNew) {
  Owned<MRTypeRef> before;
  // An error here leaves `before` empty, so that any information counts as new. Two values are
  // compared by content, while NULL on either side makes it a comparison of pointers: NULL after
  // NULL is no change.
  copyProfile(context, owner, before.out());
  *isNew = information && before ? !MREqual(information, before) : information != before;
  // This reference is for the context, which gets the matching release information along with the
  // value. If storing fails, it is given back.
  MRRetain(information);
  const OSErr error = KMWorkContextSetValue(context, owner, profile, sizeof information, &information,
                                            KMWorkContextGetReleaseInfoForMRType());
  if (error != noErr) MRRelease(information);
  return error;
}

}  // namespace

OSErr KMCopyMovieProfileInformation_priv(Movie movie, MRTypeRef* information) {
  return isValid(movie) ? copyProfile((*movie)->workContext, 'moov', information) : invalidMovie;
}
OSErr KMCopyTrackProfileInformation_priv(Track track, MRTypeRef* information) {
  return isValid(track) ? copyProfile((*track)->workContext, 'trak', information) : invalidTrack;
}

// Without a work context there is nothing that NULL would have to replace.
OSErr KMSetMovieProfileInformation_priv(Movie movie, MRTypeRef information) {
  if (!isValid(movie)) return invalidMovie;
  if (!(*movie)->workContext && !information) return noErr;
  bool isNew = false;
  OSErr error = assureMovieWorkContext(movie);
  if (error == noErr) error = setProfile((*movie)->workContext, 'moov', information, &isNew);
  // Storing an equal value, even as a different object, does not count as a change to the movie.
  if (error == noErr && isNew) countChange(movie);
  return error;
}
OSErr KMSetTrackProfileInformation_priv(Track track, MRTypeRef information) {
  if (!isValid(track)) return invalidTrack;
  if (!(*track)->workContext) {
    if (!information) return noErr;
    // The context is made when the first information arrives, so tracks that never get any do
    // without one.
    const OSErr error = KMWorkContextCreate(nullptr, &(*track)->workContext);
    if (error != noErr) return error;
  }
  bool isNew = false;
  const OSErr error = setProfile((*track)->workContext, 'trak', information, &isNew);
  if (error == noErr && isNew) BumpTrackSeed_priv(track);
  return error;
}

OSErr GetMoviePropertyAtom_priv(Movie movie, KMAtomContainer* properties) {
  if (!isValid(movie)) return invalidMovie;
  if (!properties) return recorded(paramErr);
  *properties = nullptr;
  KMAtomContainer copy = (*movie)->info.propertyAtom;
  // QRMemHandToHand puts a new handle in the local variable, so the movie's own atom is untouched
  // and the caller owns the copy. The result stays NULL if copying fails.
  const OSErr error = copy ? QRMemHandToHand(&copy) : OSErr{noErr};
  if (error == noErr) *properties = copy;
  return recorded(error);
}

OSErr SetMoviePropertyAtom_priv(Movie movie, KMAtomContainer properties) {
  if (!isValid(movie)) return invalidMovie;
  // The parameter now names a copy, and the caller keeps its own handle. Copying comes first so
  // that a failure leaves the movie with its old atom.
  const OSErr error = properties ? QRMemHandToHand(&properties) : OSErr{noErr};
  if (error != noErr) return recorded(error);
  // This owner disposes of the old atom on return, after it has been compared with the new one and
  // replaced in the record.
  const OwnedHandle old((*movie)->info.propertyAtom);
  if (!EqualHandles_priv(old, properties)) countChange(movie);
  (*movie)->info.propertyAtom = properties;
  return noErr;
}

/*
 * Copies the settings of one movie to another: the plain ones first, then those that own memory,
 * one after the other, and the matrix notice last. Clip, user data, property atom and colour table
 * are copied before the target is touched and then swapped in, so a failed copy leaves the
 * target's old one in place. The first error among these steps ends the work, and what was copied
 * before it stays in the target.
 */
#include "movie/movie_settings.h"

#include <utility>

#include "foundation/atoms.h"
#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "metadata/metadata.h"
#include "metadata/user_data.h"
#include "movie/chapters.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/settings.h"
#include "movie/valid.h"
#include "moviefile/other_atoms.h"
#include "output/visual_context.h"

namespace {

OSErr copyClip(Movie from, Movie to) {
  RgnHandle clip = (*from)->space.clipRgn;
  OwnedRgn copy(CloneRgn_priv(clip));
  // A movie without a clip is no error: the target then loses its own. Only a clip that could not
  // be cloned means that memory ran out.
  if (clip && !copy) return memFullErr;
  replaceRegion(&(*to)->space.clipRgn, copy.release());
  return noErr;
}

OSErr copyUserData(Movie from, Movie to) {
  UserData copy = nullptr;
  if (const OSErr error = copyUserDataFor(to, from, &copy)) return error;
  const MetaDataLock lock((*to)->metaData);
  if (UserData old = std::exchange((*to)->userData, copy))
    dropError("no movie has it any more", DisposeUserData_priv(old));
  // Follows the swap, because the metadata is brought in line with the user data that the movie
  // has now.
  dropError("the copy of a movie may have no metadata yet",
            KMMetaDataPrivTunaraSyncFromUserData((*to)->metaData));
  // A part of the movie has its chapters at other times.
  const TimeValue duration = MovieTimeScaleToMovieTimeScale_priv(from, to, (*from)->duration);
  // The source's duration is first converted to the target's time scale: 6000 at a scale of 600 is
  // 10000 at a scale of 1000. A target of 10000 keeps its chapters, one of 5000 forgets them, and
  // an empty one is left alone.
  if ((*to)->duration != 0 && (*to)->duration != duration) forgetChapterList(to);
  return noErr;
}

OSErr copyProperties(Movie from, Movie to) {
  Handle copy = (*from)->info.propertyAtom;
  // QRMemHandToHand puts a new handle in place of the source's. Without a source the target's atom
  // is replaced by null.
  const OSErr error = copy ? QRMemHandToHand(&copy) : OSErr{noErr};
  if (error != noErr) return error;
  if (copy) dropError("it is a container", setAtomDataFlags_priv(copy, 0));
  // Takes over the target's former atom and disposes of it at the end of the function.
  const OwnedHandle old(std::exchange((*to)->info.propertyAtom, copy));
  return noErr;
}

OSErr copyProfile(Movie from, Movie to) {
  Owned<MRTypeRef> profile;
  const OSErr error = KMCopyMovieProfileInformation_priv(from, profile.out());
  return error == noErr ? KMSetMovieProfileInformation_priv(to, profile) : error;
}

OSErr copyColorTable(Movie from, Movie to) {
  auto copy = reinterpret_cast<Handle>((*from)->info.colorTable);
  const OSErr error = copy ? QRMemHandToHand(&copy) : OSErr{noErr};
  if (error != noErr) return error;
  const OwnedHandle old(
      reinterpret_cast<Handle>(std::exchange((*to)->info.colorTable, reinterpret_cast<CTabHandle>(copy))));
  return noErr;
}

OSErr copySettings(Movie from, Movie to) {
  // Copying a movie onto itself would swap out and dispose of its own data for nothing.
  if (from == to) return noErr;
  copyPlainSettings(from, to);
  (*to)->matrix = ownMatrixOf(from);
  (*to)->importing.suppressInteraction |= (*from)->importing.suppressInteraction;
  // The user data comes before the metadata, since copying it also synchronises the target's
  // metadata. The lambda only turns the arguments round, because copyMetaDataTo takes the target
  // first.
  for (const auto copy :
       {copyClip, copyUserData, +[](Movie source, Movie owner) { return copyMetaDataTo(owner, source); },
        copyProperties, copyProfile, copyColorTable}) {
    if (const OSErr error = copy(from, to)) return error;
  }
  OSErr error = copyOtherAtoms((*from)->info.otherAtoms, &(*to)->info.otherAtoms);
  if (error != noErr) return error;
  error = SetMovieCompositeBufferFlags_priv(to, (*from)->coverage.bufferFlags);
  // No matrix is passed, as it was already assigned above. This runs even if the buffer flags
  // could not be set; their error is still returned.
  PrivateSetMovieMatrix_priv(to, nullptr, movieMatrixWasEdited);
  return error;
}

}  // namespace

OSErr CopyMovieSettings_priv(Movie from, Movie to) {
  if (!isValid(from) || !isValid(to)) return invalidMovie;
  const OSErr error = copySettings(from, to);
  return recorded(error);
}

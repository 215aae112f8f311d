// What describes a movie, a track or a media: the atoms 'udta' and 'meta'.
#include "editing/content_ratings.h"
#include "host/memory.h"
#include "metadata/metadata.h"
#include "metadata/user_data.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

// Swaps the owner's user data for what the atom holds. The kind passed on to userDataIn tells a
// movie, a track and a media apart.
template <typename Owner>
OSErr readUserData(PublicMovieReadState* state, Owner owner, OSType kind) {
  Handle data = nullptr;
  const OSErr error = GetUserDataAtom_priv(state, &data);
  // The handle decides, not the error: without one the owner keeps its old user data, and with one
  // the data is taken even if an error is returned beside it.
  if (!data) return error;
  const OwnedHandle old(reinterpret_cast<Handle>((*owner)->userData));
  (*owner)->userData = userDataIn(data, owner, kind);
  return error;
}

// A movie says for whom it is not; the user's preferences say what nobody shall see here.
OSErr checkContentRating(Movie movie) {
  constexpr OSErr notAllowed = -2128;
  struct {
    Big<std::uint32_t> reserved, excluded;
    Big<std::uint16_t> level;
  } rating;
  static_assert(sizeof rating == 10);
  // A movie without such an item, or whose item can't be fetched, is shown to everyone.
  if (PrivateGetUserDataItem_priv((*movie)->userData, &rating, sizeof rating, 'crat', 1) != noErr) {
    return noErr;
  }
  std::uint16_t level = 0, excluded = 0;
  getContentRatingsPref(&level, &excluded);
  // Level 3 is refused where the preference is 2, but not where it is 3. Excluded bits 0110 in the
  // movie and 0100 in the preferences share a bit, which refuses the movie whatever its level.
  return rating.level > level || rating.excluded & excluded ? notAllowed : OSErr{noErr};
}

template <typename Owner>
OSErr readMetaData(PublicMovieReadState* state, Owner owner, OSType kind) {
  std::uint32_t end = 0;
  OSErr error = SubLeafAtomNoSkip_priv(state, &end);
  if (error != noErr) return error;
  KMMetaDataContext metaData = nullptr;
  {
    const HandleLock lock(state->buffer);
    // The offset still stands at the atom's head, so the head is handed over along with the
    // contents.
    error = KMMetaDataNewFromBufferWithOwner_priv(*state->buffer + state->offset, end - state->offset, owner,
                                                  kind, 1, &metaData);
  }
  if (error != noErr) return error;
  // Reached only once the new metadata exists: after a failure the offset and the owner's old
  // metadata are as before.
  state->offset = end;
  KMMetaDataRelease_priv((*owner)->metaData);
  (*owner)->metaData = metaData;
  return noErr;
}

}  // namespace

OSErr GetMovieUserDataAtom(PublicMovieReadState* state, Word reading) {
  const Movie movie = reading.to<MovieReading*>()->movie;
  const OSErr error = readUserData(state, movie, 'moov');
  // The rating lies in the user data, so it can be looked up only after they are in the movie.
  // They stay there even when it is refused.
  return error == noErr ? checkContentRating(movie) : error;
}
OSErr GetTrackUserDataAtom(PublicMovieReadState* state, Word track) {
  return readUserData(state, track.to<Track>(), 'trak');
}
OSErr GetMediaUserDataAtom(PublicMovieReadState* state, Word media) {
  return readUserData(state, media.to<Media>(), 'mdia');
}

OSErr GetMovieMetaDataAtom(PublicMovieReadState* state, Word reading) {
  return readMetaData(state, reading.to<MovieReading*>()->movie, 'moov');
}
OSErr GetTrackMetaDataAtom(PublicMovieReadState* state, Word track) {
  return readMetaData(state, track.to<Track>(), 'trak');
}
OSErr GetMediaMetaDataAtom(PublicMovieReadState* state, Word media) {
  return readMetaData(state, media.to<Media>(), 'mdia');
}
OSErr PutMetaDataAtom(PublicMovieWriteState* state, KMMetaDataContext metaData) {
  if (!metaData) return noErr;
  const MetaDataLock lock(metaData);
  Handle atom = nullptr;
  const OSErr error = metaDataAtom(metaData, &atom);
  return error == noErr && atom ? PutSizedHandle_priv(state, atom) : error;
}

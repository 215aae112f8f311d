/*
 * Clones name their source by track ID; every other clone in the movie that names this media's
 * track is given a new ID, 0 when leaving.
 */
#include "movie/clones.h"

#include "movie/records.h"

void leaveClones(Media media) { renumberCloneSource(media, 0); }

void renumberCloneSource(Media media, std::int32_t trackID) {
  const Track source = (*media)->track;
  const Movie movie = (*source)->movie;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Media other = (*(*movie)->tracks[i])->media;
    if (other && other != media && (*other)->isClone && (*other)->cloneSourceTrackID == (*source)->trackID) {
      (*other)->cloneSourceTrackID = trackID;
    }
  }
}

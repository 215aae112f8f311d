// The first question of every operation: whether there is such a movie, track or media. When not, that is
// recorded as the movies error.
#pragma once

#include "foundation/movies_error.h"
#include "kinemo/types.h"

// Whether a handle leads to such a record. Clients keep references for too long, and once a record is gone
// its handle may serve anything else.
bool isMovie(Movie movie);
bool isTrack(Track track);
bool isMedia(Media media);

inline bool isValid(Movie movie) {
  if (isMovie(movie)) return true;
  RSetInvalidMovie_priv();
  return false;
}

inline bool isValid(Track track) {
  if (isTrack(track)) return true;
  RSetInvalidTrack_priv();
  return false;
}

inline bool isValid(Media media) {
  if (isMedia(media)) return true;
  RSetInvalidMedia_priv();
  return false;
}

// Which tracks of a movie go on with which tracks of a clip that is inserted into it.
#pragma once

#include <vector>

#include "kinemo/types.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

struct TrackPair {
  Track source, destination;  // without a destination the source needs a new track
  bool referencesAgree;       // what both refer to is paired too
};

// All tracks that a movie has now.
inline std::vector<Track> tracksOf(Movie movie) {
  return {(*movie)->tracks, (*movie)->tracks + (*movie)->trackCount};
}

// Edits each of them, from the last to the first, until one fails. A client who hears of it may dispose of others and
// add some: none is edited twice.
template <typename Edit>
OSErr editTracksOf(Movie movie, Edit edit) {
  const std::vector<Track> tracks = tracksOf(movie);
  for (auto track = tracks.rbegin(); track != tracks.rend(); ++track) {
    if (!isTrack(*track) || FindTrackIndex_priv(*track) == 0) continue;
    if (const OSErr error = edit(*track)) return error;
  }
  return noErr;
}

// Whether it can lie in front of others or behind them. Chapters that are off are told, and nobody sees them.
bool hasPictures(Track track);

// One for each track of the clip, in its order. Only tracks that are there now are paired.
std::vector<TrackPair> pairTracks(Movie clip, Movie movie);

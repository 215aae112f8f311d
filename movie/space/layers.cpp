// The order in which tracks are drawn.
#include <algorithm>
#include <climits>
#include <new>
#include <vector>

#include "foundation/idle_manager.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// Keeps the tracks of a movie in a doubly linked list in the order of drawing, with the links in
// the tracks and the two ends in the movie. A track belongs in it while it is enabled, used in the
// movie's play mode and has a media handler. MovieLayeringChanged_priv builds the list anew, while
// TrackUseChanged and SetTrackLayer_priv can move one track and rely on the others standing in
// order. The layer maps at the end give the tracks of one movie layers in front of those of
// another.
bool isDrawn(Track track, const MovieType& movie) {
  return (*track)->versionFlags & trackEnabled && (*track)->versionFlags & movie.playMode &&
         GetTrackMediaComponent_priv(track);
}

// Tracks marked as first precede the others; after that the higher layer number is drawn earlier,
// so layer 5 ends up behind layer 2. For equals the answer is false both ways round, which is how
// moveToPlace recognises them.
bool isDrawnBefore(const TrackType& a, const TrackType& b) {
  return a.compositing.first != b.compositing.first ? a.compositing.first : a.layer > b.layer;
}

// Puts the track where it belongs, behind those that are its equals.
void insert(Track track, MovieCompositing& list) {
  // Searches from the end. In a list with layers 5, 3, 3, 1 a new track of layer 3 passes the 1
  // and lands after the second 3, so inserting tracks in the movie's order keeps equals in that
  // order.
  Track previous = list.last;
  while (previous && isDrawnBefore(**track, **previous)) previous = (*previous)->compositing.previous;
  Track next = previous ? (*previous)->compositing.next : list.first;
  (*track)->compositing.previous = previous;
  (*track)->compositing.next = next;
  (previous ? (*previous)->compositing.next : list.first) = track;
  (next ? (*next)->compositing.previous : list.last) = track;
}

// The first track in the list has no previous one either, so it is recognised by the movie's
// pointer to it.
bool isInOrder(Track track, const MovieType& movie) {
  return (*track)->compositing.previous || movie.compositing.first == track;
}

// The track must be in the list. For one without links both ends would be set to NULL, and the
// list would lose its other tracks.
void takeOut(Track track, MovieCompositing& list) {
  TrackCompositing& place = (*track)->compositing;
  (place.previous ? (*place.previous)->compositing.next : list.first) = place.next;
  (place.next ? (*place.next)->compositing.previous : list.last) = place.previous;
  // Without these links isInOrder no longer counts the track as part of the list.
  place.previous = place.next = nullptr;
}

// Brings one track to its place while all others stand in order: behind those that are drawn before it, and
// among its equals as the movie has them.
void moveToPlace(Track track, MovieType& movie) {
  MovieCompositing& list = movie.compositing;
  if (isInOrder(track, movie)) takeOut(track, list);
  const Track* const tracks = movie.tracks;
  const Track* const end = tracks + movie.trackCount;
  const Track* const own = std::find(tracks, end, track);
  // Looks for the next equal among the tracks that follow in the movie. With equals A, B, C and a
  // list of A, C, track B finds C and goes in front of it; without such a track insert puts it
  // after its equals. The minimum keeps the search within the array if the track is not found.
  const Track* const equal = std::find_if(std::min(own + 1, end), end, [&](Track other) {
    return isInOrder(other, movie) && !isDrawnBefore(**other, **track) && !isDrawnBefore(**track, **other);
  });
  if (equal == end) {
    insert(track, list);
    return;
  }
  const Track previous = (**equal)->compositing.previous;
  (*track)->compositing.previous = previous;
  (*track)->compositing.next = *equal;
  (previous ? (*previous)->compositing.next : list.first) = track;
  (**equal)->compositing.previous = track;
}

// Media that never get a turn must not ask for one.
void settleSleep(Track track, const MovieType& movie) {
  const Media media = (*track)->media;
  // A track that is asked before each pass stays awake even when it is not drawn.
  if (isMedia(media)) letSleep((*media)->idleManager, !isDrawn(track, movie) && !(*track)->compositing.idle);
}

// Whether the movie and the track, of which either may be NULL, belong together. Finds the movie.
bool belongTogether(Movie* movie, Track track) {
  if (track) {
    if (!isValid(track)) return false;
    if (!*movie) *movie = (*track)->movie;
  }
  if (!isValid(*movie)) return false;
  if (!track || (*track)->movie == *movie) return true;
  RSetMoviesError_priv(noTrackInMovie);
  return false;
}

// The layers that its tracks lie in, the hindmost first.
std::vector<std::int16_t> layersOf(const MovieType& movie) {
  std::vector<std::int16_t> layers;
  for (std::int32_t i = 0; i < movie.trackCount; ++i) layers.push_back((*movie.tracks[i])->layer);
  // Layers 0, 3, 0, -1 become 3, 0, -1. Equal values must be neighbours before unique can drop
  // them.
  std::sort(layers.rbegin(), layers.rend());
  layers.erase(std::unique(layers.begin(), layers.end()), layers.end());
  return layers;
}

}  // namespace

void MovieLayeringChanged_priv(Movie movie) {
  if (!isValid(movie)) return;
  MovieType& record = **movie;
  record.compositing.first = record.compositing.last = nullptr;
  for (std::int32_t i = 0; i < record.trackCount; ++i) {
    // Old links can be cleared one track at a time, because the ends were cleared above and insert
    // follows only tracks that were put in during this pass.
    Track track = record.tracks[i];
    (*track)->compositing.next = (*track)->compositing.previous = nullptr;
    if (isDrawn(track, record)) insert(track, record.compositing);
  }
  // A client that hears of the rest may draw the movie, and add or dispose of tracks.
  boundsChanged(movie);
  for (std::int32_t i = 0; i < record.trackCount; ++i) settleSleep(record.tracks[i], record);
}

void TrackUseChanged(Track track) {
  const Movie movie = (*track)->movie;
  if (isDrawn(track, **movie)) {
    moveToPlace(track, **movie);
  } else if (isInOrder(track, **movie)) {
    takeOut(track, (*movie)->compositing);
  }
  boundsChanged(movie);
  settleSleep(track, **movie);
}

// NULL for the track asks for the first one. NULL comes back after the last track as well as after
// an error.
Track GetNextTrackForCompositing_priv(Movie movie, Track track) {
  if (!belongTogether(&movie, track)) return nullptr;
  CheckCoverage_priv(movie, -1);
  return track ? (*track)->compositing.next : (*movie)->compositing.first;
}

Track GetPrevTrackForCompositing_priv(Movie movie, Track track) {
  if (!belongTogether(&movie, track)) return nullptr;
  if ((*movie)->coverage.dirty) CheckCoverage_priv(movie, -1);
  return track ? (*track)->compositing.previous : (*movie)->compositing.last;
}

std::int16_t GetTrackLayer_priv(Track track) { return isValid(track) ? (*track)->layer : std::int16_t{0}; }

void SetTrackLayer_priv(Track track, std::int16_t layer) {
  if (!isValid(track) || (*track)->layer == layer) return;
  (*track)->layer = layer;
  MovieType& movie = **(*track)->movie;
  // Moving one track is enough only if it is drawn and already linked; otherwise the list is built
  // anew.
  if (isDrawn(track, movie) && isInOrder(track, movie)) {
    moveToPlace(track, movie);
    boundsChanged((*track)->movie);  // whoever hears of it may dispose of the track or its media
  } else {
    MovieLayeringChanged_priv((*track)->movie);
  }
  BumpTrackSeed_priv(track);
}

// The mask holds only precompositeFirst, so the idle setting stays as it is.
void SetTrackPrecompositeFlags_priv(Track track, std::uint32_t flags) {
  if (isValid(track)) SetTrackPrecompositeFlagsWithMask_priv(track, flags, precompositeFirst);
}

void SetTrackPrecompositeFlagsWithMask_priv(Track track, std::uint32_t flags, std::uint32_t mask) {
  if (!isTrack(track)) return;
  Movie movie = (*track)->movie;
  TrackCompositing& compositing = (*track)->compositing;
  const bool first = flags & precompositeFirst, idle = flags & precompositeIdle;
  if (mask & precompositeFirst && compositing.first != first) {
    compositing.first = first;
    // This flag changes more than the order: CalcTrackSrcBoundsRgn_priv gives such a track an
    // empty area, so the area must be worked out again too.
    MovieLayeringChanged_priv(movie);
    TrackMatrixChanged_priv(track);
  }
  if (mask & precompositeIdle && compositing.idle != idle) {
    compositing.idle = idle;
    settleSleep(track, **movie);
    // Looks through the movie's tracks, since another one may still be idle when this one is
    // cleared.
    const Track* tracks = (*movie)->tracks;
    (*movie)->compositing.hasPrecompositeIdleTracks = std::any_of(
        tracks, tracks + (*movie)->trackCount, [](Track other) { return (*other)->compositing.idle; });
  }
}

void TrackCompositingChanged_priv(Track track) {
  if (isValid(track)) coverageChanged((*track)->movie);
}

TrackLayerMapHandle MakeTrackLayerMap_priv(Movie source, Movie destination) {
  if (!isValid(source) || !isValid(destination)) return nullptr;
  const std::vector<std::int16_t> from = layersOf(**source), others = layersOf(**destination);
  // No map is needed if a movie has no tracks or the source already lies in front. Source layers 2
  // and 1 against a lowest destination layer of 4 need none, but a source layer of 4 does.
  if (from.empty() || others.empty() || from.front() < others.back()) return nullptr;

  const Size entrySize = sizeof(TrackLayerMap::entries[0]);
  // The structure already holds one entry, hence the count less 1. The check above makes sure that
  // there is at least one layer.
  const auto map = reinterpret_cast<TrackLayerMapHandle>(QRMemNewHandleClear(
      static_cast<Size>(sizeof(TrackLayerMap)) + entrySize * (static_cast<Size>(from.size()) - 1)));
  if (!map) throw std::bad_alloc();  // NULL says that all layers stay
  (*map)->count = static_cast<std::int16_t>(from.size());
  // Starts at the foremost layer of the destination and goes down by one for each source layer.
  // Source layers 5 and 2 with a lowest destination layer of 3 become 2 and 1, which keeps their
  // order. At SHRT_MIN the count stops, and the remaining layers share that value.
  int to = others.back();
  for (std::size_t i = 0; i < from.size(); ++i) {
    to = std::max(to - 1, SHRT_MIN);
    (*map)->entries[i] = {from[i], static_cast<std::int16_t>(to)};
  }
  return map;
}

std::int16_t MapTrackLayer_priv(TrackLayerMapHandle map, std::int16_t layer) {
  for (std::int16_t i = 0; map && i < (*map)->count; ++i) {
    if ((*map)->entries[i].from == layer) return (*map)->entries[i].to;
  }
  return layer;
}

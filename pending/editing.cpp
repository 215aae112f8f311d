#include "editing/editing.h"

#include <algorithm>

#include "editing/progress.h"
#include "editing/reference_movies.h"
#include "host/memory.h"
#include "movie/edits.h"
#include "movie/layers.h"
#include "movie/time_base.h"
#include "movie/track.h"

OSErr SetTrackVolume_priv(Track track, std::int16_t volume) {
  (*track)->volume = volume;
  return 0;
}
void SetMovieTimeScale_priv(Movie movie, TimeScale scale) { (*movie)->timeScale = scale; }
OSErr AddMovieSelection_priv(Movie, Movie) { return 0; }
OSErr NewMovieFromScrapPriv(Movie*, std::uint32_t, const MovieCreationOptions*) { return -102; }
OSErr GetTrackDataSize64_priv(Track, TimeValue, TimeValue, std::int64_t* size) {
  *size = 0;
  return 0;
}
void AdjustMovieDuration_priv(Movie) {}
// Appends, wherever it shall be.
OSErr InsertMediaIntoTrack_priv(Track track, TimeValue, TimeValue mediaTime, TimeValue duration, Fixed rate) {
  if (!track || !*track) return invalidTrack;
  if (const OSErr error = QRMemSetHandleSize(
          (*track)->edits.list, static_cast<Size>(sizeof(TrackEditEntry)) * ((*track)->edits.count + 2))) {
    return error;
  }
  const TimeValue inMovie = MediaTimeScaleToMovieTimeScale_priv((*track)->media, duration, rate);
  trackEdits(track)[(*track)->edits.count++] = {inMovie, mediaTime, rate};
  (*track)->duration += inMovie;
  Movie movie = (*track)->movie;
  (*movie)->duration = std::max((*movie)->duration, (*track)->duration);
  const TimeRecord end{(*movie)->duration, (*movie)->timeScale, nullptr};
  SetTimeBaseStopTime_priv((*movie)->timeBase, &end);
  TrackCompositingChanged_priv(track);
  BumpTrackSeed_priv(track);
  return 0;
}
OSErr InsertEmptyTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
OSErr editedTrackSegment_priv(Track, TimeValue, TimeValue) { return 0; }
void tossMovieEditCache_priv(Movie) {}
void PrivateUpdateMovieAlternates_priv(Movie) {}
void SelectMovieAlternates_priv(Movie) {}
void KMBandwidthTestDispose(BandwidthTest*) {}

// No movie is chosen, so the one that lists them is read as it is.
OSErr kmParseReferenceAtom(Handle, MovieChoiceList* list) {
  *list = nullptr;
  return 0;
}
void kmDisposeMovieChoiceList(MovieChoiceList) {}
OSErr kmGetReferenceDesiredSpeed(const PublicMovieReadState*, MovieChoiceList, std::uint32_t*) { return 0; }
OSErr kmSortReferenceMoviesWithSpeed(MovieChoiceList, std::uint32_t, KMAtomContainer* choices) {
  return KMNewAtomContainer_priv(choices);
}
OSErr KMBandwidthTestPreMovieCreate(const PublicMovieReadState*, Movie, MovieChoiceList, Handle*) {
  return paramErr;
}
OSErr KMBandwidthTestPostMovieCreate(Movie, Movie) { return 0; }

void GetMovieProgressProc_priv(Movie, MovieProgressProc* procedure, Word*) { *procedure = nullptr; }
OSErr InitProgressProc_priv(Movie, ProgressOperation, std::int64_t*) { return 0; }
void CloseProgressProc_priv(Movie) {}

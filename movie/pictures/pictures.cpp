// Pictures of movies and of single tracks.
#include <utility>

#include "movie/edits.h"
#include "movie/handles.h"
#include "movie/in_use.h"
#include "movie/layers.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/pictures/capture.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "output/visual_context.h"
#include "ui/interaction.h"

namespace {

// Given as the duration when the bounds of a picture are asked for: the stretch begins at the
// picture's time and has the length 0.
constexpr std::int16_t wholeTime = 0;

// Drawing can move the movie, and finds out what it covers at another time. What it covers on the screen is
// kept meanwhile, so that nothing is erased there. Its pictures are as large as the movie itself, whatever the window
// that shows it.
class MovieStaysInPlace {
 public:
  // Both regions are moved out, so the movie holds NULL and can make new ones for the picture's
  // time without touching those of the screen. The matrix is only replaced when it differs from
  // the movie's own.
  explicit MovieStaysInPlace(Movie movie)
      : movie_(movie),
        matrix_((*movie)->matrix),
        keepsRegions_((*movie)->space.keepDisplayRegions),
        display_(std::exchange((*movie)->space.displayRgn, nullptr)),
        previousDisplay_(std::exchange((*movie)->space.previousDisplayRgn, nullptr)) {
    (*movie)->space.keepDisplayRegions = true;
    const MatrixRecord own = ownMatrixOf(movie);
    if (!(own == matrix_)) PrivateSetMovieMatrix_priv(movie, &own, keepsMovieUnchanged);
    MovieLayeringChanged_priv(movie);
  }
  ~MovieStaysInPlace() {
    // The matrix goes back while keepDisplayRegions is still set. Only then do the saved regions
    // replace those of the picture, and the flag comes last.
    PrivateSetMovieMatrix_priv(movie_, &matrix_, keepsMovieUnchanged);
    MovieSpace& space = (*movie_)->space;
    replaceRegion(&space.displayRgn, display_);
    replaceRegion(&space.previousDisplayRgn, previousDisplay_);
    space.keepDisplayRegions = keepsRegions_;
    MovieLayeringChanged_priv(movie_);
  }
  MovieStaysInPlace(const MovieStaysInPlace&) = delete;
  MovieStaysInPlace& operator=(const MovieStaysInPlace&) = delete;

 private:
  Movie movie_;
  MatrixRecord matrix_;
  bool keepsRegions_;
  RgnHandle display_, previousDisplay_;
};

// What the movie plays for as long as this lives.
class PlayMode {
 public:
  PlayMode(Movie movie, std::int16_t mode) : movie_(movie), saved_((*movie)->playMode) { set(mode); }
  ~PlayMode() { set(saved_); }
  PlayMode(const PlayMode&) = delete;
  PlayMode& operator=(const PlayMode&) = delete;

 private:
  void set(std::int16_t mode) {
    (*movie_)->playMode = mode;
    // The layers must be worked out anew both when the mode is set and when it is put back.
    MovieLayeringChanged_priv(movie_);
  }
  Movie movie_;
  std::int16_t saved_;
};

// Enables a track, wherever it is used, without counting a change.
class EnabledTrack {
 public:
  explicit EnabledTrack(Track track) : track_(track), saved_(GetTrackFlags_priv(track)) { set(flags); }
  ~EnabledTrack() { set(saved_); }
  EnabledTrack(const EnabledTrack&) = delete;
  EnabledTrack& operator=(const EnabledTrack&) = delete;

 private:
  // Serves as the value to set and as the mask. When the saved flags go back, the same mask keeps
  // all other flags of the track as they are by then.
  static constexpr std::uint32_t flags = trackEnabled | trackUsage;

  void set(std::uint32_t value) {
    constexpr std::uint32_t uncounted = 0x80000000;
    SetTrackFlags_priv(track_, uncounted | value, flags);
    MovieLayeringChanged_priv((*track_)->movie);
  }
  Track track_;
  std::uint32_t saved_;
};

// The end shows what is there right before it.
TimeValue shownTime(TimeValue time, TimeValue duration) {
  // In a movie of duration 600 the time 600 becomes 599, while 599 stays. With a duration of 0 the
  // time 0 stays too, and does not become -1.
  return duration != 0 && time == duration ? time - 1 : time;
}

// The order of the locals matters: they end in reverse, so the active segment is put back before
// matrix and regions. finish has closed the picture and restored the ports before either.
PicHandle pictureAt(Movie movie, TimeValue time, std::uint32_t usage) {
  leaveClosedPort(movie);
  const UserIsLeftAlone alone(movie);
  time = shownTime(time, (*movie)->duration);
  trackRefsChanged_priv(movie);
  const MovieStaysInPlace stays(movie);
  const WholeMovieActive active(movie);
  const OwnedRgn shown(GetMovieSegmentDisplayBoundsRgn_priv(movie, time, wholeTime));
  // Serves as the frame when no region could be made for what is shown.
  Rect rect = (*movie)->space.movieBox;
  if (shown) GetRegionBounds(shown.get(), &rect);
  PictureCapture capture(movie, rect);
  if (!capture) return nullptr;
  // The frame is only the rectangle around the region. With two tracks 100 wide, at 0 and at 200,
  // the frame is 300 wide, and this clip leaves out the gap from 100 to 200.
  if (shown) SetClip(shown.get());
  MovieLayeringChanged_priv(movie);
  OSErr error = noErr;
  // Goes through the movie's compositing list and stops at the first error, for which finish
  // throws the picture away.
  for (Track track = (*movie)->compositing.first; track && error == noErr;
       track = (*track)->compositing.next) {
    error = doOneTrackShowSample_priv(track, {time, usage});
  }
  return capture.finish(error);
}

}  // namespace

PicHandle GetMoviePict_priv(Movie movie, TimeValue time) {
  if (!isValid(movie)) return nullptr;
  const MovieInUse inUse(movie);
  const PlayMode mode(movie, playsMovie);  // also while the preview plays
  return pictureAt(movie, time, trackEnabled | trackInMovie);
}

PicHandle GetMoviePosterPict_priv(Movie movie) {
  if (!isValid(movie)) return nullptr;
  const MovieInUse inUse(movie);
  const PlayMode mode(movie, playsPosterPicture);
  // Only the poster flag is named here, but doOneTrackShowSample_priv asks for trackEnabled as
  // well when it looks whether the track is active.
  return pictureAt(movie, (*movie)->posterTime, trackInPoster);
}

PicHandle GetTrackPict_priv(Track track, TimeValue time) {
  if (!isValid(track)) return nullptr;
  // The duration itself is allowed, and shownTime moves it back by one: for a track of 600 the
  // time 600 shows 599, while -1 and 601 fail.
  if (time < 0 || time > (*track)->duration) {
    RSetMoviesError_priv(noSampleAtTime);
    return nullptr;
  }
  const MovieInUse inUse(track);
  leaveClosedPort((*track)->movie);
  const UserIsLeftAlone alone((*track)->movie);
  const MovieStaysInPlace stays((*track)->movie);
  // A disabled track can have its picture taken too. Without this, doOneTrackShowSample_priv would
  // pass over it and the picture would be empty.
  const EnabledTrack enabled(track);
  const WholeMovieActive active((*track)->movie);
  time = shownTime(time, (*track)->duration);
  Rect rect{};
  {
    const OwnedRgn shown(GetTrackSegmentDisplayBoundsRgn_priv(track, time, wholeTime));
    if (shown) GetRegionBounds(shown.get(), &rect);
  }
  PictureCapture capture((*track)->movie, rect);
  if (!capture) return nullptr;
  const ShowSampleRequest request{time, 0};
  OSErr error = noErr;
  // Tracks that have others composited into them come first. The loop ends at the first track in
  // the list without any, and the usage of 0 lets tracks of every usage take part.
  for (Track first = (*(*track)->movie)->compositing.first;
       first && (*first)->compositing.first && error == noErr; first = (*first)->compositing.next) {
    error = doOneTrackShowSample_priv(first, request);
  }
  // The track itself follows, marked as alone, so that its handler gets the track's whole display
  // area even where other tracks hide it.
  if (error == noErr) error = doOneTrackShowSample_priv(track, {time, 0, true});
  return capture.finish(error);
}

/*
 * Records what a movie draws as a picture, and asks the media of one track to show their sample
 * for a given time. A capture takes the movie's display clip away, makes a new port current and
 * opens a picture there. Whoever captures makes the movie active first, calls
 * doOneTrackShowSample_priv track by track while the picture is open, and hands the resulting
 * error to finish. That closes the picture and puts clip and ports back before the picture goes to
 * the caller.
 */
#include "movie/pictures/capture.h"

#include <utility>

#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/errors.h"
#include "kinemo/calls/media_handler.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/handles.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

// Only the part inside the rectangle is there.
bool limitPort(CGrafPtr port, const Rect& rect) {
  const OwnedRgn visible(NewRgn());
  if (!visible) return false;
  RectRgn(visible.get(), &rect);
  ClipRect(&rect);
  SetPortVisRgn(port, visible.get());
  SetPortBounds(port, &rect);
  (*GetPortPixMap(port))->bounds = rect;
  // The bounds above were written straight into the pixel map, so the port has to be told that it
  // has changed.
  PortChanged(port);
  return true;
}

// Pictures whose recording ran out of memory say so in their size.
bool isComplete(PicHandle picture) { return *picture && (*picture)->size != 0xFFFF; }

// The handler gets a copy of the region and answers whether it keeps it. If it does, the copy is
// its own from then on and must not be freed here; otherwise it goes with `area`.
void tellWholeArea(Track track, ComponentInstance handler) {
  OwnedRgn area(CloneRgn_priv((*track)->space.displayBoundsRgn));
  bool isKept = false;
  MediaClipChanged(handler, area.get(), &isKept);
  if (isKept) static_cast<void>(area.release());
}

}  // namespace

WholeMovieActive::WholeMovieActive(Movie movie)
    : movie_(movie), segment_((*movie)->activeSegment), wasActive_((*movie)->active) {
  SetMovieActiveSegment_priv(movie, -1, -1);
  SetMovieActive_priv(movie, true);
}
WholeMovieActive::~WholeMovieActive() {
  const MoviesErrorKeeper keeper;  // the client wants to know why there is no picture
  restoreActiveSegment(movie_, segment_);
  SetMovieActive_priv(movie_, wasActive_);
}

// The clip is moved out, not copied, so the movie has none while the picture is open. Without a
// port or a picture everything is put back here; picture_ stays NULL, and the destructor's finish
// then has nothing to do.
PictureCapture::PictureCapture(Movie movie, const Rect& rect)
    : movie_(movie), savedClip_(std::exchange((*movie)->space.displayClipRgn, nullptr)) {
  GetGWorld(&savedPort_, &savedPortDevice_);
  capturePort_ = CreateNewPort();
  if (capturePort_) {
    SetGWorld(capturePort_, nullptr);
    if ((*movie)->output.usesVisualContext) giveMovieWorld();
    if (limitPort(capturePort_, rect)) picture_ = OpenPicture(&rect);
  }
  if (picture_) return;
  restoreClip();
  restoreWorld();
  RSetMoviesError_priv(memFullErr);
}

void PictureCapture::giveMovieWorld() {
  movieHasWorld_ = true;
  GetMovieGWorld_priv(movie_, &savedGWorld_, &savedDevice_);
  SetMovieGWorld_priv(movie_, capturePort_, nullptr);
}

void PictureCapture::restoreClip() {
  if (!savedClip_) return;
  // The movie may have gone while its tracks drew. The region belongs to the capture alone then,
  // and is freed here.
  if (!isMovie(movie_)) return DisposeRgn(std::exchange(savedClip_, nullptr));
  replaceRegion(&(*movie_)->space.displayClipRgn, std::exchange(savedClip_, nullptr));
  const auto tellClip = [](Media media, Word) {
    CallMediaMatrixChanged_priv(media, false, true);
    return OSErr{noErr};
  };
  dropError("the handlers are only told", ForEachMedia_priv(movie_, tellClip, nullptr));
}

// The capture port goes last: until the two calls before have put the old ports back, it is still
// the current one and may be the movie's world.
void PictureCapture::restoreWorld() {
  SetGWorld(savedPort_, savedPortDevice_);
  if (std::exchange(movieHasWorld_, false)) SetMovieGWorld_priv(movie_, savedGWorld_, savedDevice_);
  if (capturePort_) DisposePort(std::exchange(capturePort_, nullptr));
}

PicHandle PictureCapture::finish(OSErr error) {
  // The picture is taken out, so a second call, such as the destructor's after an explicit finish,
  // returns NULL and restores nothing twice.
  PicHandle picture = std::exchange(picture_, nullptr);
  if (!picture) return nullptr;
  // Drawing may have left another port current, but the picture is open in the capture port and
  // must be closed there.
  SetGWorld(capturePort_, nullptr);
  ClosePicture();
  restoreClip();
  restoreWorld();
  if (error == noErr && !isComplete(picture)) error = memFullErr;
  RSetMoviesError_priv(error);
  if (error == noErr) return picture;
  KillPicture(picture);
  return nullptr;
}

OSErr doOneTrackShowSample_priv(Track track, const ShowSampleRequest& request) {
  // A track that does not take part is no error, so the caller's loop goes on. All bits of the
  // usage must be set: for trackEnabled | trackInMovie a track with only one of them is skipped. A
  // usage of 0 passes this test for every track, but the track must still be enabled.
  if (!GetTrackMediaComponent_priv(track) || ((*track)->versionFlags & request.usage) != request.usage ||
      (*track)->coverage.keepsTracksBehind ||
      !TrackIsActive_priv(track, request.usage | trackEnabled, request.time, 0)) {
    return noErr;
  }
  Movie movie = (*track)->movie;
  Media media = (*track)->media;
  const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime_priv(request.time, track);
  if (std::exchange((*track)->coverage.gworldChangePending, false)) TellMediaGWorldChanged_priv(media, movie);
  const bool isVisual = (*track)->width != 0 && (*track)->height != 0;
  // A negative media time means that there is nothing to show. A track without width or height
  // goes on only when other tracks are composited into it.
  if (mediaTime < 0 || (!isVisual && !(*track)->compositing.first)) return noErr;

  constexpr Rect all{-32767, -32767, 32767, 32767};
  const OwnedRgn everything(NewRgn());
  if (!everything) return memFullErr;
  RectRgn(everything.get(), &all);
  MediaUpdateMovie((*media)->handler, everything.get());
  // Brings the kept regions to the requested time. This comes before tellWholeArea, which copies
  // one of them.
  CheckCoverage_priv(movie, request.time);
  CallMediaMatrixChanged_priv(media, true, !request.isAlone);
  if (request.isAlone) tellWholeArea(track, (*media)->handler);
  const TimeRecord time{request.time, (*movie)->timeScale, (*movie)->timeBase};
  const ComponentResult result = MediaShowSample((*media)->handler, 0, limitedTimeValue(mediaTime), &time);
  MediaUpdateMovie((*media)->handler, everything.get());
  return static_cast<OSErr>(result);
}

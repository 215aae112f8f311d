// Parts of a movie that must be drawn again.
#include "editing/alternates.h"
#include "editing/editing.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/drawn_port.h"
#include "output/visual_context.h"

namespace {

// Compares only the rectangles around the regions. False is certain; true can also come from
// regions that do not touch, such as an L shape and a square in its corner.
bool boundsMeet(RgnHandle a, RgnHandle b) {
  Rect first, second, common;
  GetRegionBounds(a, &first);
  GetRegionBounds(b, &second);
  return SectRect(&first, &second, &common);
}

// What is put together with others is drawn again by the movie itself.
OSErr updateMedia(Media media, Word invalid) {
  Track track = (*media)->track;
  const auto region = invalid.to<RgnHandle>();
  if (!((*track)->versionFlags & trackEnabled) || !(*track)->coverage.drawsDirectly || !(*media)->handler) {
    return noErr;
  }
  // A track without a kept display region cannot be ruled out, so its handler is told in any case.
  RgnHandle shown = (*track)->space.displayRgn;
  if (shown && !boundsMeet(shown, region)) return noErr;
  (*track)->coverage.redrawPending = true;
  return ifAnswered(MediaUpdateMovie((*media)->handler, region));
}

// The caller's region is set only on success, and owns the new one from then on.
OSErr everything(OwnedRgn* region) {
  constexpr Rect all{-32000, -32000, 32000, 32000};
  RgnHandle made = nullptr;
  if (const OSErr error = CoolNewRgn_priv(&made)) return error;
  RectRgn(made, &all);
  region->reset(made);
  return noErr;
}

// The buffer fits one device and one state of its colour table. The same device with a new seed
// therefore needs a new buffer as well. A movie without a buffer needs none.
OSErr renewBufferForDevice(Movie movie, GDHandle device) {
  const MovieCoverage& coverage = (*movie)->coverage;
  if (!coverage.compositeGWorld || !device) return noErr;
  const std::uint32_t seed = (*(*(*device)->pixMap)->colorTable)->seed;
  if (device == coverage.compositeDevice && seed == coverage.compositeCTSeed) return noErr;
  return MakeCompositeBuffer_priv(movie);
}

// Runs a task pass over the drawn tracks in which the handlers are only asked, and ends at the
// first one that would draw. The movie can go while the time is read or a handler is called, so it
// is checked after each before it is used again.
bool wouldDraw(Movie movie) {
  leaveClosedPort(movie);
  MoviePass pass{.movie = movie, .flags = 0, .outFlags = nullptr};
  pass.readTime();
  if (isGone(movie)) return false;
  const std::uint32_t atEnd = pass.mediaFlags & mediaTaskAtEnd;
  const SavedWorld saved;
  SetGWorld((*movie)->port, (*movie)->gdevice);
  for (Track track = (*movie)->compositing.first; track; track = nextDrawn(track)) {
    // A track counts as drawing directly only if the tracks that the movie sits in do so too.
    // Otherwise the handler is asked as for synchronous drawing.
    const bool isDirect = (*track)->coverage.drawsDirectly && allDrawDirectly(parentTrackOf(movie));
    const std::uint32_t flags = mediaTaskPreflight | (isDirect ? 0u : std::uint32_t{mediaTaskSyncDraw});
    if (pass.task(track, flags | atEnd) & mediaTaskNeedsDraw) return true;
    if (isGone(movie)) return false;
  }
  return false;
}

}  // namespace

OSErr InvalidateMovieRegion_priv(Movie movie, RgnHandle region) {
  if (!isValid(movie)) return invalidMovie;
  if (!(*movie)->port) return recorded(paramErr);
  OwnedRgn own;
  RgnHandle shown = (*movie)->space.displayRgn;
  // No region means everything. A given one is cut down to what the movie shows, but only while
  // coverage is not dirty: an outdated display region could cut away parts that need drawing.
  if (!region) {
    if (const OSErr error = everything(&own)) return error;
  } else if (shown && !(*movie)->coverage.dirty) {
    if (!boundsMeet(shown, region)) return noErr;
    own.reset(NewRgn());
    // When memory is short the region is passed on uncut. Then too much is drawn again, but
    // nothing is left out.
    if (own) {
      SectRgn(shown, region, own.get());
      if (EmptyRgn(own.get())) return noErr;
    }
  }
  (*movie)->coverage.fullRedraw = true;
  wantTask(movie);
  return ForEachMedia_priv(movie, updateMedia, own ? own.get() : region);
}

OSErr UpdateMovie_priv(Movie movie) {
  if (!isValid(movie)) return invalidMovie;
  GDHandle device = nullptr;
  const std::int16_t depth = GetMovieMaxBitDepth_priv(movie, nullptr, &device);
  const OSErr error = renewBufferForDevice(movie, device);
  // Alternates can depend on the depth of the screen, so they are chosen anew when it changes, for
  // instance from 8 to 32 bits, unless automatic choice is off.
  if (depth != (*movie)->coverage.maxBitDepth) {
    (*movie)->coverage.maxBitDepth = depth;
    const MovieAlternates& alternates = (*movie)->alternates;
    if (!alternates.autoOff && alternates.present) SelectMovieAlternates_priv(movie);
  }
  if (!(*movie)->port) return recorded(error);
  redrawBoxWithMovie(movie);
  wantTask(movie);
  const OwnedRgn visible(NewRgn());
  if (!visible) return recorded(error);
  // What the port shows is taken as the region to redraw, so parts of the movie outside it are not
  // asked for.
  GetPortVisRgn((*movie)->port, visible.get());
  return InvalidateMovieRegion_priv(movie, visible.get());
}

OSErr PreflightMovie_priv(Movie movie, Track track, std::int32_t, std::uint32_t* outFlags) {
  if (outFlags) *outFlags = 0;
  // With a track only the handles are checked, and outFlags stays 0. The movie may be NULL then;
  // if it is given, the track must belong to it.
  if (track) {
    if (!isTrack(track)) return recorded(isMovie(movie) ? invalidTrack : invalidMovie);
    return movie && (*track)->movie != movie ? recorded(noTrackInMovie) : OSErr{noErr};
  }
  if (!isValid(movie)) return invalidMovie;
  if (wouldDraw(movie) && outFlags) *outFlags = movieWouldDraw;
  return noErr;
}

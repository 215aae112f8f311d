// Where the media of a movie draw, and how many colours there are.
#include "foundation/movies_error.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/worlds.h"
#include "kinemo/calls/media_handler.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/movie_regions.h"
#include "movie/play_hints.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/valid.h"
#include "output/visual_context.h"

namespace {

// Finds where the pixels of a movie or track go and how many colours there are at that place, and
// tells media handlers when the place changes. A track's own world comes first, then the movie's
// composite buffer unless the track draws directly, and last the movie's port. depthOfTrack and
// drawingPlace both follow this order, so a change to one needs the same change in the other. In a
// port on screen the depth comes from the screens that the box crosses, otherwise from a single
// device. TellMediaGWorldChanged_priv stores the place that it reports in the track's coverage.
constexpr std::uint32_t drawsOffscreenHint = 0x1000;

struct Depth {
  std::int16_t bits = 0;
  GDHandle device = nullptr;
};

Depth depthOf(GDHandle device) { return device ? Depth{(*(*device)->pixMap)->pixelSize, device} : Depth{}; }

// The depth is read from the world's pixel map, not from a device. The device passed in counts
// only when the world has none of its own.
Depth depthOf(GWorldPtr world, GDHandle device) {
  GDHandle own = GetGWorldDevice(world);
  return {(*GetPortPixMap(world))->pixelSize, own ? own : device};
}

bool showsGreys(GDHandle device) {
  const std::uint32_t seed = (*(*(*device)->pixMap)->colorTable)->seed;
  return seed >= 33 && seed <= 40;
}

// The screen with the most colours of those that the rectangle crosses.
Depth bestScreen(const Rect& global) {
  // With 0 bits to start from, the first screen that is crossed wins. A rectangle that crosses
  // none gives the first device with a depth of 0.
  Depth best{0, GetDeviceList()};
  for (GDHandle device = best.device; device; device = GetNextDevice(device)) {
    Rect common;
    if (!SectRect(&(*(*device)->pixMap)->bounds, &global, &common)) continue;
    const Depth depth = depthOf(device);
    // A tie is decided only at 8 bits or fewer, and against a best screen whose seed lies from 33
    // to 40. With two 8-bit screens, the first having seed 40, the second one replaces it.
    const bool isMoreColourful = depth.bits == best.bits && depth.bits <= 8 && showsGreys(best.device);
    if (depth.bits > best.bits || isMoreColourful) best = depth;
  }
  return best;
}

bool isOnScreen(CGrafPtr port) { return GetScreenOfPixels(*GetPortPixMap(port)) == GetDeviceList(); }

Depth depthWithin(const MovieType& movie, Rect box) {
  if (!isOnScreen(movie.port)) {
    GDHandle own = GetGWorldDevice(movie.port);
    return depthOf(movie.gdevice ? movie.gdevice : own ? own : GetDeviceList());
  }
  // With a single screen there is nothing to choose, so its depth holds even for a box that lies
  // outside it.
  if (!GetNextDevice(GetDeviceList())) return depthOf(GetDeviceList());
  const Rect& bounds = (*GetPortPixMap(movie.port))->bounds;
  // Turns the port's coordinates into global ones. If the bounds begin at -100, a left edge of 10
  // becomes 110, which bestScreen can compare with the bounds of the screens.
  OffsetRect(&box, static_cast<std::int16_t>(-bounds.left), static_cast<std::int16_t>(-bounds.top));
  return bestScreen(box);
}

Depth depthOfTrack(const MovieType& movie, const TrackType& track) {
  const TrackCoverage& coverage = track.coverage;
  if (coverage.trackGWorld) return depthOf(coverage.trackGWorld, coverage.trackDevice);
  if (!coverage.drawsDirectly && movie.coverage.compositeGWorld) {
    return depthOf(movie.coverage.compositeGWorld, movie.coverage.compositeDevice);
  }
  Rect box = movie.space.movieBox;
  if (track.space.displayBoundsRgn) GetRegionBounds(track.space.displayBoundsRgn, &box);
  return depthWithin(movie, box);
}

}  // namespace

std::int16_t depthOfMovie(Movie movie, GDHandle* device) {
  CGrafPtr port = (*movie)->port;
  const Depth depth = port && !IsPortClosed(port) ? depthWithin(**movie, (*movie)->space.movieBox) : Depth{};
  *device = depth.device;
  return depth.bits;
}

std::int16_t GetMovieMaxBitDepth_priv(Movie movie, Track track, GDHandle* device) {
  if (device) *device = nullptr;
  if (!isValid(movie) || (track && !isValid(track))) return 0;
  leaveClosedPort(movie);
  if (!(*movie)->port) return 0;
  // No result is wanted here. The call comes first because movieBox is read from the record just
  // below.
  GetMovieBox_priv(movie, nullptr);
  const Depth depth = track ? depthOfTrack(**movie, **track) : depthWithin(**movie, (*movie)->space.movieBox);
  if (device) *device = depth.device;
  return depth.bits;
}

DrawingPlace drawingPlace(Track track) {
  const TrackCoverage& coverage = (*track)->coverage;
  const MovieType& movie = **(*track)->movie;
  if (coverage.trackGWorld) return {coverage.trackGWorld, coverage.trackDevice};
  if (movie.coverage.compositeGWorld && !coverage.drawsDirectly) {
    return {movie.coverage.compositeGWorld, movie.coverage.compositeDevice};
  }
  return {movie.port, movie.gdevice};
}

OSErr TellMediaGWorldChanged_priv(Media media, Movie movie) {
  Track track = (*media)->track;
  ComponentInstance handler = (*media)->handler;
  if ((*track)->coverage.mediaCallsSuspended || !handler) return noErr;
  const bool isInPort = drawingPlace(track).port == (*movie)->port;
  // The hint is off when the track draws in the movie's own port and on for any other world.
  SetMediaPlayHints_priv(media, isInPort ? 0 : drawsOffscreenHint, drawsOffscreenHint);
  // Other hints may let the movie's visual context bring the track elsewhere.
  if (!isTrack(track) || (*track)->coverage.mediaCallsSuspended) return noErr;
  // Asked for anew, as the place found before the hints were set may no longer hold.
  const DrawingPlace place = drawingPlace(track);
  (*track)->coverage.mediaGWorld = place.port;
  (*track)->coverage.mediaDevice = place.device;
  return ifAnswered(MediaGWorldChanged(handler, place.port, place.device));
}

OSErr CallMediaGWorldChanged(Media media, Word movie) {
  return TellMediaGWorldChanged_priv(media, movie.to<Movie>());
}

void SetTrackGWorld_priv(Track track, GWorldPtr world, GDHandle device, TrackTransferUPP transfer,
                         Word refCon) {
  if (!isValid(track)) return;
  TrackCoverage& coverage = (*track)->coverage;
  // Stored before the media is told, since drawingPlace reads it from here. A NULL world sends the
  // track back to the buffer or the port.
  coverage.trackGWorld = world;
  coverage.trackDevice = device;
  coverage.transfer.set(transfer, refCon);
  Media media = (*track)->media;
  if (!isMedia(media)) return;
  TellMediaGWorldChanged_priv(media, (*track)->movie);
  CallMediaMatrixChanged_priv(media, false, true);
}

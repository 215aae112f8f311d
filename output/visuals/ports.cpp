// The port and device that a movie draws into.
#include "host/drop_error.h"
#include "host/grevel/closed_port.h"
#include "host/grevel/port_state.h"
#include "imagecodec/pixel_transfer.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/valid.h"
#include "output/drawn_port.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

// The movie erases with the colours that the port has now.
void keepColors(Movie movie, CGrafPtr port) {
  MovieCoverage& coverage = (*movie)->coverage;
  GetForeColor(&coverage.eraseForeColor);
  GetBackColor(&coverage.eraseBackColor);
  if (!coverage.eraseBackPixPat) coverage.eraseBackPixPat = NewPixPat();
  if (coverage.eraseBackPixPat) GetPortBackPixPat(port, coverage.eraseBackPixPat);
}

// The movie's context rests while it draws into a port of the client's, who can come back to it. A movie that
// has none leaves this behind.
OSErr leaveContext(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  if (!state->context) {
    ++state->binding->delays;
    const OSErr error = disableVisuals(movie);
    state->binding = nullptr;
    (*movie)->output.usesVisualContext = false;
    return error;
  }
  ++state->binding->delays;
  ++state->counts.suspensions;
  const OSErr error = disableVisuals(movie);
  if (error == noErr) {
    state->binding->isSuspended = true;
    (*movie)->output.usesVisualContext = false;
  }
  endDelay(movie);
  return error;
}

CGrafPtr portOfThread() {
  const SavedWorld saved;
  CGrafPtr port = nullptr;
  SetPort(nullptr);
  GetPort(&port);
  return port;
}

}  // namespace

GWorldPtr placeholderOf(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  constexpr Rect bounds{0, 0, 8, 64};
  if (!state->placeholder) KMNewGWorld(&state->placeholder, 32, &bounds, nullptr, nullptr, 0);
  return state->placeholder;
}

OSErr usePlaceholder(Movie movie) {
  GWorldPtr world = placeholderOf(movie);
  return world ? SetMovieGWorldPriv(movie, world, nullptr) : OSErr{memFullErr};
}

OSErr SetMovieGWorldPriv(Movie movie, CGrafPtr port, GDHandle device) {
  const SavedWorld saved;
  if (port) {
    SetGWorld(port, device);
  } else {
    GetGWorld(&port, &device);
  }
  if (port) {
    (*movie)->port = port;
    (*movie)->gdevice = device;
    (*movie)->tasking.portOriginSaved = false;
    keepColors(movie, port);
    // Who has lost its port because that thread has ended gets another one too.
    if (MovieVisualState* const state = visualsOf(movie); state && port != GetClosedPort())
      state->drawsInThreadsPort = port == portOfThread();
  }
  GWorldPtr buffer = nullptr;
  DisposeCompositeBuffer2(movie, false, &buffer);
  coverageChanged(movie);
  if ((*movie)->trackCount > 0) {
    CheckCoverage_priv(movie, -1);
    dropError("the handlers are only told", ForEachMedia_priv(movie, CallMediaGWorldChanged, movie));
    UpdateMovie_priv(movie);
  }
  if (buffer) DisposeGWorld(buffer);
  return noErr;
}

namespace {

void changePort(Movie movie, CGrafPtr port, GDHandle device) {
  MovieVisualState* const state = visualsOf(movie);
  if (state) {
    ++state->counts.ports;
    if (!port && !device) ++state->counts.portsToNone;
  }
  if (state && state->binding) {
    const bool isPlaceholder = port && port == placeholderOf(movie);
    if (isPlaceholder && state->binding->isSuspended) {
      ++state->counts.restorations;
      dropError("the movie keeps the port then", movieVisualContextSet(movie, state->context));
      return;
    }
    if (!port && !device) return;
    if (!isPlaceholder && leaveContext(movie) != noErr) return;
  }
  dropError("it stays in its port then", SetMovieGWorldPriv(movie, port, device));
  if (!state || !state->background.isChosen || !(*movie)->port) return;
  setPortBackground(movie, state->background.color);
}

// Each turn of a movie asks for all of its tracks whether their worlds are still open. So these answer whether they have
// left one: only then can a client have heard of it, and the movie or the track be gone.
bool leaveClosedBuffer(Movie movie) {
  const GWorldPtr buffer = (*movie)->coverage.bufferGWorld;
  if (!buffer || !IsPortClosed(buffer)) return false;
  SetMovieBufferGWorld_priv(movie, nullptr, nullptr);
  return true;
}

// A world of the client's for a single track.
bool leaveClosedWorld(Track track) {
  const GWorldPtr world = (*track)->coverage.trackGWorld;
  if (!world || !IsPortClosed(world)) return false;
  const auto transfer = (*track)->coverage.transfer.get();
  SetTrackGWorld_priv(track, GetClosedPort(), nullptr, transfer.procedure, transfer.refCon);
  return true;
}

bool leaveClosedPortOfMovie(Movie movie) {
  if (!(*movie)->port || !IsPortClosed((*movie)->port)) return false;
  // At once, since the change updates the movie, which comes here again.
  (*movie)->port = GetClosedPort();
  (*movie)->gdevice = nullptr;
  if (!(*movie)->port) return false;
  if (activeBinding(movie)) {
    dropError("a port that is gone is nobody's",
              SetMovieGWorldPriv(movie, (*movie)->port, nullptr));  // its pictures go on to the context
  } else {
    SetMovieGWorld_priv(movie, (*movie)->port, nullptr);
  }
  return true;
}

}  // namespace

void SetMovieGWorld_priv(Movie movie, CGrafPtr port, GDHandle device) {
  if (!isValid(movie)) return;
  if (device && !*device) return void(RSetMoviesError_priv(paramErr));
  changePort(movie, port, device);
  if (!isMovie(movie)) return;
  if (MovieViewer* const viewer = viewerOf(movie)) viewer->movieDrawsElsewhere();
}

void noteDrawnPort(Movie movie) {
  if (visualsOf(movie)) visualsOf(movie)->drawnPort = (*movie)->port;
}
bool hasDrawnInItsPort(Movie movie) {
  return visualsOf(movie) && visualsOf(movie)->drawnPort && visualsOf(movie)->drawnPort == (*movie)->port;
}

void takePortOfThread(Movie movie) {
  if (visualsOf(movie) && visualsOf(movie)->drawsInThreadsPort && (*movie)->port != portOfThread())
    dropError("it stays in its port then", SetMovieGWorldPriv(movie, nullptr, nullptr));
}

void leaveClosedPort(Movie movie) {
  if (leaveClosedBuffer(movie) && !isMovie(movie)) return;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    if (leaveClosedWorld((*movie)->tracks[i]) && !isMovie(movie)) return;
  }
  leaveClosedPortOfMovie(movie);
}

bool leaveClosedPort(Movie movie, Track track) {
  const auto areThere = [&] { return isMovie(movie) && isTrack(track); };
  if (leaveClosedBuffer(movie) && !areThere()) return false;
  if (leaveClosedWorld(track) && !areThere()) return false;
  return !leaveClosedPortOfMovie(movie) || areThere();
}

void GetMovieGWorld_priv(Movie movie, CGrafPtr* port, GDHandle* device) {
  if (!isValid(movie)) return;
  if (activeBinding(movie)) {
    GWorldPtr world = placeholderOf(movie);
    if (port) *port = world;
    if (device) *device = world ? GetGWorldDevice(world) : nullptr;
    return;
  }
  leaveClosedPort(movie);
  if (port) *port = (*movie)->port;
  if (device) *device = (*movie)->gdevice;
}

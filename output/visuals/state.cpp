// A movie's visual state, from its creation to its end.
#include "output/visuals/state.h"

#include <utility>

#include "foundation/debug_keys.h"
#include "host/drop_error.h"
#include "kinemo/calls/visual_context.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/process_properties.h"
#include "output/visual_context.h"

namespace {

bool debugKey(const char* name, bool usualValue) {
  bool value = usualValue;
  KMDebugKeysGetBoolean_priv(name, &value, usualValue, nullptr, usualDebugKeyMode);
  return value;
}

// The first two keys say what is allowed while the fields say what is missing, hence the negation:
// a key that is true makes withoutCompositor false. The Allow keys are false unless set.
void readDebugKeys(MovieVisualState* state) {
  state->compositing.withoutCompositor = !debugKey("HardwareCompositor", true);
  state->compositing.withoutMediaContexts = !debugKey("MediaVisualContexts", true);
  state->compositorPassesOn = debugKey("VisualCompositorPassThrough", true);
  state->adjustmentPassesOn = debugKey("VisualAdjustmentPassThrough", true);
  AllowedMedia& allowed = state->compositing.allowed;
  const std::pair<const char*, bool*> keys[] = {
      {"AllowHardwareAllMedia", &allowed.all},     {"AllowHardwareVR", &allowed.panoramas},
      {"AllowHardwareText", &allowed.text},        {"AllowHardwareSprite", &allowed.sprites},
      {"AllowHardwareFlash", &allowed.flash},      {"AllowHardwareMovieMedia", &allowed.movies},
      {"AllowHardwareTween", &allowed.tweens},     {"AllowHardwareGV3D", &allowed.gv3d},
      {"AllowHardwareMPEG", &allowed.mpeg},        {"AllowHardwareTimeCode", &allowed.timeCode},
      {"AllowHardwareStreaming", &allowed.streams}};
  for (const auto& [name, value] : keys) *value = debugKey(name, false);
}

}  // namespace

// The state keeps ownership of what it returns. A track without an entry gives null.
TrackVisuals* MovieVisualState::visualsOf(Track track) const {
  const auto found = tracks.find(track);
  return found == tracks.end() ? nullptr : found->second.get();
}

// Null has three reasons: the movie has no visual state, no binding, or a suspended one. Code that
// has to reach a suspended binding must take it from the state.
MovieVisualBinding* activeBinding(Movie movie) {
  const MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding* const binding = state ? state->binding.get() : nullptr;
  return binding && !binding->isSuspended ? binding : nullptr;
}

// The unit is the function's own from here on. It loses the context first; during a pass it is
// then kept with the pass, and otherwise it closes on return.
void retire(MovieVisualState* state, OwnedInstance unit) {
  if (!unit) return;
  KMVUSetOutputVisualContext(unit, nullptr);
  // When memory is short it closes at once.
  if (state->pass) withoutExceptions([&] { state->pass->units.push_back(std::move(unit)); });
}

OSErr movieVisualContextAllocateState(Movie movie) {
  if (visualsOf(movie)) return noErr;
  auto state = std::make_unique<MovieVisualState>();
  // Who disposes of a media begins a bracket, and may need no memory for it.
  constexpr std::size_t usualDepth = 8;
  // Up to eight brackets can be open at once before the vector has to allocate.
  state->delayed.reserve(usualDepth);
  state->compositing.hasPictora = state->compositing.usesPictora = processHas('ciok');
  state->compositing.canAccelerate = processHas('vcac');
  readDebugKeys(state.get());
  (*movie)->output.visualState = state.release();
  return noErr;
}

MovieViewer* viewerOf(Movie movie) { return visualsOf(movie) ? visualsOf(movie)->viewer : nullptr; }
void setViewer(Movie movie, MovieViewer* viewer) {
  if (visualsOf(movie)) visualsOf(movie)->viewer = viewer;
}

MatrixRecord ownMatrixOf(Movie movie) {
  const MovieViewer* const viewer = viewerOf(movie);
  return viewer ? viewer->ownMatrix(movie) : (*movie)->matrix;
}

// With a viewer the matrix goes to the viewer and the movie's own is not set here. ownMatrixOf
// reads from the same place, so the two must be changed together.
void setOwnMatrixOf(Movie movie, const MatrixRecord& matrix) {
  if (MovieViewer* const viewer = viewerOf(movie)) return viewer->setOwnMatrix(matrix);
  SetMovieMatrix_priv(movie, &matrix);
}

void movieVisualContextRelease(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  if (!state) return;
  // The viewer is taken out of the state first, so that viewerOf already gives null while
  // movieEnds runs.
  if (MovieViewer* const viewer = std::exchange(state->viewer, nullptr)) viewer->movieEnds();
  if (state->binding) {
    // This delay is never taken back: it keeps disableVisuals from having the chain built anew for
    // a movie that is going.
    ++state->binding->delays;
    dropError("what was connected goes in any case", disableVisuals(movie));
  }
  // From here visualsOf finds nothing, but the state itself lives until the return, so placeholder
  // and pass can still be read below.
  const std::unique_ptr<MovieVisualState> owned(std::exchange((*movie)->output.visualState, nullptr));
  if (!state->placeholder) return;
  if ((*movie)->port == state->placeholder) {
    DisposeCompositeBuffer_priv(movie, false);
    (*movie)->port = nullptr;
    (*movie)->gdevice = nullptr;
  }
  // During a pass the world is only handed over, and the destructor of MovieVisualUse disposes of
  // it.
  if (state->pass) {
    state->pass->worlds.push_back(state->placeholder);
  } else {
    DisposeGWorld(state->placeholder);
  }
}

// --- Passes

namespace {
// The innermost pass of this thread. Passes nest, and each one remembers in outer_ the one that it
// has replaced.
constinit thread_local const MovieVisualUse* passUnderWay = nullptr;
}

// The client's port and device are noted here, before the pass can change them, so that
// useClientPort can bring them back.
MovieVisualUse::MovieVisualUse(Movie movie) : movie_(movie), outer_(std::exchange(passUnderWay, this)) {
  GetGWorld(&clientPort_, &clientDevice_);
  if (MovieVisualState* const state = visualsOf(movie)) state->pass = &retired_;
}

MovieVisualUse::~MovieVisualUse() {
  passUnderWay = outer_;
  MovieVisualState* const state = isMovie(movie_) ? visualsOf(movie_) : nullptr;
  // If a nested pass of the same movie has taken over state->pass, that one has done this work and
  // left null behind, and the outer pass skips it.
  if (state && state->pass == &retired_) {
    state->pass = nullptr;
    if (state->binding) releasePreviousWorld(state->binding->portQueue);
    for (const auto& [track, visuals] : state->tracks) releasePreviousWorld(visuals->queue);
  }
  // Outside the test above, because these worlds belong to the pass and have to go even if the
  // movie no longer exists.
  for (GWorldPtr world : retired_.worlds) DisposeGWorld(world);
}

// Goes back to the port of the innermost pass, and does nothing when no pass is under way on this
// thread.
void useClientPort() {
  if (passUnderWay) SetGWorld(passUnderWay->clientPort_, passUnderWay->clientDevice_);
}

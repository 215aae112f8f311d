// What happened to a movie's pictures, for those who look for a fault.
#include <cstdio>

#include "foundation/movie_list.h"
#include "host/memory.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/movie_visuals.h"
#include "kinemo/object_navigation.h"
#include "kinemo/objects.h"
#include "movie/valid.h"
#include "output/visuals/state.h"

namespace {

// Both calls must succeed for a name to be printed. If either fails, the handle is reset and the
// line shows an empty name beside the movie's address.
void printName(Movie movie) {
  OwnedHandle name;
  KMObjectToken token{};
  if (KMGetMovieObjectToken(&token, movie) != noErr ||
      KMGetObjectProperty(token, 'meta', 'name', 'text', name.out(), sizeof(Handle), nullptr, nullptr, 0) !=
          noErr) {
    name.reset();
  }
  // The handle's size becomes the precision of %.*s, so the text needs no closing zero byte.
  // Without a name the length is 0 and the empty literal stands in for the handle.
  const int length = name ? static_cast<int>(QRMemGetHandleSize(name)) : 0;
  std::fprintf(stderr, "MovieStats '%.*s' (%p)\n", length, name ? *Handle{name} : "",
               static_cast<void*>(movie));
}

void printWorld(const MovieType& movie) {
  std::fprintf(stderr, "GWorld in use:  port = %p  gdh = %p\n", static_cast<void*>(movie.port),
               static_cast<void*>(movie.gdevice));
}

// Goes by the binding, not by the context. Without state or binding only the movie's own port is
// printed. A suspended binding prints its context and that port too, as the movie draws there
// meanwhile. Otherwise drawsIntoPort decides which compositor is reported.
void printContext(Movie movie) {
  const MovieVisualState* const state = visualsOf(movie);
  if (!state || !state->binding) {
    printWorld(**movie);
    return;
  }
  const MovieVisualBinding& binding = *state->binding;
  const KMVisualContext context = state->context;
  std::fprintf(stderr, "Pictora is%s available\n", state->compositing.hasPictora ? "" : " NOT");
  std::fprintf(stderr, "UsePictora is %s\n", state->compositing.usesPictora ? "TRUE" : " FALSE");
  if (binding.isSuspended) {
    std::fprintf(stderr, "Visual Context suspended:  context = %p\n", static_cast<void*>(context));
    printWorld(**movie);
    return;
  }
  std::fprintf(stderr, "Visual Context:  context = %p\n", static_cast<void*>(context));
  if (!binding.drawsIntoPort) {
    std::fprintf(stderr, "Hardware Compositor in use\n");
    return;
  }
  // Starts as NULL, so a binding that has no port queue yet prints a null port.
  GWorldPtr world = nullptr;
  if (binding.portQueue) GRAdoduQueueVUGetGWorld(binding.portQueue, &world);
  std::fprintf(stderr, "Grevel Compositor in use: port = %p\n", static_cast<void*>(world));
}

void printCounts(const MovieVisualState* state) {
  std::fprintf(stderr, "Movie Stats:\n");
  if (!state) {
    std::fprintf(stderr, "   *** NO MOVIE STATS ***\n");
    return;
  }
  const auto& counts = state->counts;
  const std::pair<const char*, std::uint32_t> lines[] = {
      {"movieVisualContextRecalc", counts.recalcs},
      {"movieOffscreenChanged   ", counts.offscreenChanges},
      {"setMovieGWorldNil       ", counts.portsToNone},
      {"setMovieVisualContextNil", counts.contextsToNone},
      {"setMovieGWorld          ", counts.ports},
      {"setMovieVisualContext   ", counts.contexts},
      {"suspendVisualContext    ", counts.suspensions},
      {"restoreVisualContext    ", counts.restorations},
      {"buildHardwareCompositor ", counts.compositorsBuilt},
      {"buildGrevelCompositor", counts.portCompositorsConnected}};
  for (const auto& [name, count] : lines) {
    std::fprintf(stderr, "   %s = %i\n", name, static_cast<int>(count));
  }
}

// Looks the track up with count and at, because activeStateOf would add an entry for an unknown
// track and a dump must leave the movie as it is. The queue is null when the track isn't shown or
// its handler gives images to a context directly.
void printTrack(const MovieVisualState* state, Track track) {
  const TrackActiveState* active = nullptr;
  if (state && state->activeStates.count(track)) active = &state->activeStates.at(track);
  std::fprintf(stderr, "Track[%p] Stats:  %s\n", static_cast<void*>(track), active ? "" : "NONE");
  if (!active) return;
  const TrackVisuals* const visuals = state->visualsOf(track);
  const ComponentInstance queue = visuals ? static_cast<ComponentInstance>(visuals->queue) : nullptr;
  std::fprintf(stderr, "   GRAdoduQueue = %p\n", static_cast<void*>(queue));
  std::fprintf(stderr, "   inActiveEdit = %s\n", active->inActiveEdit ? "TRUE" : "FALSE");
  std::fprintf(stderr, "   trackOffscreenChanged = %i\n", static_cast<int>(active->offscreenChanges));
}

void dump(Movie movie) {
  printName(movie);
  printContext(movie);
  const MovieVisualState* const state = visualsOf(movie);
  printCounts(state);
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) printTrack(state, (*movie)->tracks[i]);
}

// Whether a track is seen now is no count: without it the track would be gone from the picture.
void reset(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  if (!state) return;
  state->counts = {};
  for (auto& [track, active] : state->activeStates) active.offscreenChanges = 0;
}

}  // namespace

// A given movie is dumped only if it is valid, and otherwise nothing is printed. NULL stands for
// all movies in the list, taken from the last to the first: with three movies the entries 2, 1 and
// 0.
void GDBDumpVisualStats(Movie movie) {
  if (movie) {
    if (isValid(movie)) dump(movie);
    return;
  }
  const std::int32_t count = GetNumMoviesInGlobals_priv();
  for (std::int32_t i = count; i > 0; --i) {
    std::fprintf(stderr, "-------\n");
    dump(movieListEntry(i - 1).movie);
  }
  // The separator precedes each movie, so one more closes the list. An empty list gets the message
  // instead.
  std::fprintf(stderr, count > 0 ? "-------\n" : "GetMovieListFromGlobals: no movies are open\n");
}

// Chooses its movies as GDBDumpVisualStats does. A movie without visual state is passed over by
// reset.
void GDBResetVisualStats(Movie movie) {
  if (movie) {
    if (isValid(movie)) reset(movie);
    return;
  }
  for (std::int32_t i = GetNumMoviesInGlobals_priv(); i > 0; --i) reset(movieListEntry(i - 1).movie);
}

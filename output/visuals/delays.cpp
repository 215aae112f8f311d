// Brackets around several changes, after which a movie's pictures are composed anew only once.
#include "movie/movie.h"
#include "movie/tasking/pass.h"
#include "movie/valid.h"
#include "output/visuals/state.h"

// Counts the delays on a movie's binding and runs the recalculation that was put off when the last
// one ends. With two delays open, the first end goes from 2 to 1 and does nothing; the second
// reaches 0 and recalculates if isPending is set. Begin brackets push the binding's number onto
// state->delayed and end brackets pop it, so they must nest.
OSErr endDelay(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding* const binding = state ? state->binding.get() : nullptr;
  if (!binding || binding->delays == 0 || --binding->delays > 0 || !binding->isPending) return noErr;
  const std::uint32_t number = binding->number;
  const OSErr error = movieVisualContextRecalc(movie);
  // Recalculating may end the movie or replace its binding, so the number is compared before the
  // old pointer is used again.
  if (!isGone(movie) && state->binding && state->binding->number == number) binding->isPending = false;
  return error;
}

void movieVisualContextBeginDelayRecalc(Movie movie, bool isPending) {
  MovieVisualState* const state = isMovie(movie) ? visualsOf(movie) : nullptr;
  if (!state) return;
  // Pushed even without a binding, as 0, so that each end bracket pops the entry of its own
  // beginning.
  state->delayed.push_back(state->binding ? state->binding->number : 0);
  if (!state->binding) return;
  state->binding->isPending |= isPending;
  ++state->binding->delays;
}

// A binding that came in between has not been delayed by this bracket.
void movieVisualContextEndDelayRecalc(Movie movie) {
  MovieVisualState* const state = isMovie(movie) ? visualsOf(movie) : nullptr;
  if (!state || state->delayed.empty()) return;
  const std::uint32_t delayed = state->delayed.back();
  state->delayed.pop_back();
  if (state->binding && state->binding->number == delayed) endDelay(movie);
}

void movieVisualContextBeginSpatialChanges(Movie movie) { movieVisualContextBeginDelayRecalc(movie, true); }

OSErr movieVisualContextEndSpatialChanges(Movie movie) {
  movieVisualContextEndDelayRecalc(movie);
  // Without an active binding the box background is redrawn right here, once the bracket is
  // closed.
  if (!isMovie(movie) || !visualsOf(movie) || activeBinding(movie)) return noErr;
  visualsOf(movie)->background.needsDrawing = true;
  redrawBoxBackground(movie);
  return noErr;
}

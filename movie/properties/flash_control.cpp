/*
 * Moves the property 'moov' 'flsc' of a movie from one state to the next around its opening: first
 * it is marked as being opened, later that mark is resolved. The state lies in the property alone,
 * so each step reads it before it writes.
 */
#include "movie/flash_control.h"

#include "movie/movie_properties.h"

namespace {

OSErr getState(Movie movie, std::uint32_t* state) {
  return KMGetMovieProperty_priv(movie, 'moov', 'flsc', sizeof *state, state, nullptr);
}
OSErr setState(Movie movie, std::uint32_t state) {
  return KMSetMovieProperty_priv(movie, 'moov', 'flsc', sizeof state, &state);
}

}  // namespace

OSErr initializeFlashSecurityControlState(Movie movie) {
  std::uint32_t state = flashIsNotControlled;
  const OSErr error = getState(movie, &state);
  return error == noErr && state == flashIsNotControlled ? setState(movie, movieIsBeingOpened) : error;
}

// States other than these two stay as they are, so a second call changes nothing.
OSErr updateFlashSecurityControlState(Movie movie) {
  std::uint32_t state = flashIsNotControlled;
  const OSErr error = getState(movie, &state);
  if (error == noErr && state == flashWasFound) return setState(movie, flashIsControlled);
  if (error == noErr && state == movieIsBeingOpened) return setState(movie, flashIsNotControlled);
  return error;
}

std::int32_t getFlashControlPreference() { return 3; }
void updateFlashControlPreference() {}

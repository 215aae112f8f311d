/*
 * Hands the making of a movie control through enter to its implementation; the control comes back
 * through the last pointer.
 */
#include "ui/movie_control.h"
#include "entry/enter.h"

OSErr CreateMovieControl(WindowRef window, const Rect* bounds, Movie movie, std::uint32_t options,
                         ControlRef* control) {
  return enter(CreateMovieControl_priv, window, bounds, movie, options, control);
}

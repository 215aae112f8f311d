#include "ui/movie_control.h"
#include "entry/enter_movie.h"

OSErr CreateMovieControl(WindowRef window, const Rect* bounds, Movie movie, std::uint32_t options,
                         ControlRef* control) {
  return enterMovie(CreateMovieControl_priv, window, bounds, movie, options, control);
}

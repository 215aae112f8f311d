// Movie controls. The call is described in kinemo/movie_control.h.
#pragma once

#include "kinemo/movie_control.h"

[[nodiscard]] OSErr CreateMovieControl_priv(WindowRef window, const Rect* bounds, Movie movie,
                                            std::uint32_t options, ControlRef* control);

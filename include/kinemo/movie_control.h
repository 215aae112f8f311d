// A movie with its controller as a control of a window. Views (kinemo/movie_views.h) can do more.
#pragma once

#include "host/controls.h"
#include "kinemo/types.h"

enum MovieControlOption : std::uint32_t {
  movieControlHidesController = 0x1,
  movieControlLocateTopLeft = 0x2,
  movieControlIsEditable = 0x4,
  movieControlTakesEditCommands = 0x8,  // and is editable
  movieControlTakesKeys = 0x10,
  movieControlIsNotServed = 0x20,  // the program calls MCIdle
};

// For GetControlData: the controller and the movie. 'manu', one byte, is movieControlIsNotServed, and can be
// set too.
inline constexpr OSType movieControlController = 'mc  ', movieControlMovie = 'moov',
                        movieControlManual = 'manu';

// Without bounds the control lies in the corner of the window, with empty ones at that place, as large as the
// movie with its bar. The movie stays the client's, and is saved in the size that it came with; the
// controller goes with the control.
extern "C" OSErr CreateMovieControl(WindowRef window, const Rect* bounds, Movie movie, std::uint32_t options,
                                    ControlRef* control);

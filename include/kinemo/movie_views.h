// Movie views: a movie with its controller, as one view of a window (host/views.h).
//
// Make one, give it a frame and add it to a view of the window; then it plays, takes clicks and keys and is
// served by itself. All of it is for the main thread.
#pragma once

#include "host/components.h"
#include "host/views.h"
#include "kinemo/types.h"

enum MovieViewAttribute : std::uint32_t {
  movieViewShowsController = 0x1,
  movieViewIsServed = 0x2,            // without it the program calls MCIdle
  movieViewTakesKeys = 0x4,           //
  movieViewIsEditable = 0x8,          // pressing Shift, the user selects in the controller's bar
  movieViewTakesEditCommands = 0x10,  // of the program's menus (SetMenuItemCommandID): see EditMenuItem
};

// Sent to the view's own handlers when it has got a movie, or its movie another size, with the bounds that suit this in
// `optimalBoundsParameter`. UXViewGetOptimalBounds knows them only while the view has no frame.
inline constexpr EventType movieViewGotMovie{'moov', 1};

// The part that movies and their controllers are.
inline constexpr std::int16_t kUXMovieViewPart = 1;

extern "C" {

// The caller releases the view, with UXViewRelease. Without a movie it has an empty one, which belongs to
// it. A movie that it is given stays the client's, who may dispose of it at any time. It is saved in the
// size that it came with, not in that of the view, unless the client gives it another box or matrix.
OSErr UXMovieViewCreate(Movie movie, std::uint32_t attributes, UXViewRef* view);
OSErr UXMovieViewSetMovie(UXViewRef view, Movie movie);
Movie UXMovieViewGetMovie(UXViewRef view);
// It belongs to the view, and goes when the view gets another movie.
ComponentInstance UXMovieViewGetMovieController(UXViewRef view);
UXSize UXMovieViewGetControllerBarSize(UXViewRef view);

std::uint32_t UXMovieViewGetAttributes(UXViewRef view);
// What is in both is set.
OSErr UXMovieViewChangeAttributes(UXViewRef view, std::uint32_t set, std::uint32_t clear);

// With the movie's preferred rate.
OSErr UXMovieViewPlay(UXViewRef view);
OSErr UXMovieViewPause(UXViewRef view);

// The library does both for the program. Calls are counted: the first registers the classes of views, the
// last one takes them away. notPossibleNow without a registration.
OSErr UXMovieViewRegister();
OSErr UXMovieViewUnregister();

}  // extern "C"

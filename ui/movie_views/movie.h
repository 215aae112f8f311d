// The movie of a movie view, its controller, and where it is drawn.
#pragma once

#include "ui/movie_views/records.h"

// A movie that is NULL is an empty one, which belongs to the view. After an error there is none.
[[nodiscard]] OSErr UXMovieViewSetMoviePtr(UXMovieViewRecord& record, Movie movie);
void UXMovieViewDisposeMovie(UXMovieViewRecord& record);

// Plays with the movie's preferred rate; one that plays already gets that rate, or with `toggles` pauses.
[[nodiscard]] OSErr playMovie(ComponentInstance controller, Movie movie, bool toggles);
// Controllers answer 1 for an action that is done.
[[nodiscard]] OSErr controllerResult(Word answer);

// Draws into the window that the view lies in, if there is one.
void UXMovieViewUpdateMoviePort(UXMovieViewRecord& record);
// Gives the movie the content view's place. Views that are being drawn need no more.
[[nodiscard]] OSErr placeMovie(UXMovieViewRecord& record);
// The same, and all is drawn again.
[[nodiscard]] OSErr UXMovieViewUpdateMovieBox(UXMovieViewRecord& record);
// What can be seen of the content view, in its coordinates.
UXRect UXMovieViewGetClipRect(const UXMovieViewRecord& record);
// Shares the bounds out between the pictures and the bar.
void layOutMovieView(UXMovieViewRecord& record);

// Callbacks of the controller.
void UXMovieViewControllerNeedsDisplay(float x, float y, float width, float height, Word record, bool now);
[[nodiscard]] OSErr UXMovieViewTranslationCallback(std::uint32_t kind, std::uint32_t* which, Point* point,
                                                   Word record);

// What can be read and set of a movie view, under tags, and the controllers that are served for it.
#pragma once

#include "ui/movie_views/records.h"

// Answers the requests `controlGetData` and `controlSetData`. Setting what is so already is "not handled".
[[nodiscard]] OSErr UXMovieViewManipulateData(EventRef event, UXMovieViewRecord& record);

// The place of the bar, with or without it.
void showControllerView(UXMovieViewRecord& record, bool visible);
[[nodiscard]] OSErr UXMovieViewSetAutoIdling(UXMovieViewRecord& record, bool served);
void stopServing(ComponentInstance controller);
void stopServingAll();

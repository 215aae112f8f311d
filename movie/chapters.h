// The chapters of a movie.
#pragma once

#include "host/mirel/array.h"
#include "kinemo/types.h"

// Dictionaries with "Name", "StartTime" and "EndTime", in the order of their times. The caller owns the list;
// NULL after an error.
[[nodiscard]] OSErr GetMovieChapterList(Movie movie, MRArrayRef* chapters);

// The track that has them.
[[nodiscard]] OSErr findChapterTrack(Movie movie, Track* track);

// Whether the track names the chapters of others. Its texts are told, and need not be shown.
bool namesChapters(Track track);

// Other programs also find chapters in a list that a film's user data has. Nobody here changes the times in it,
// so it goes when an edit has made them wrong.
void forgetChapterList(Movie movie);

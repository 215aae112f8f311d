// The chapters of a movie.
#pragma once

#include "host/mirel/array.h"
#include "kinemo/types.h"

// Dictionaries with "Name", "StartTime" and "EndTime", in the order of their times. The caller owns the list;
// NULL after an error.
OSErr GetMovieChapterList(Movie movie, MRArrayRef* chapters);

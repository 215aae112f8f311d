// Telling a movie's client how far a long operation is.
#pragma once

#include "kinemo/types.h"

// What takes long, for the client's message.
enum ProgressOperation : std::int16_t {
  progressLoadMovie = 8,
  progressLoadTrack = 9,
  progressLoadMedia = 10
};

using MovieProgressProc = OSErr (*)(Movie movie, std::int16_t message, std::int16_t operation, Fixed done,
                                    Word refCon);

// NULL when the client wants to hear nothing.
void GetMovieProgressProc_priv(Movie movie, MovieProgressProc* procedure, Word* refCon);

// Between these two the progress of an operation is reported; `amount` is what there is to do, in bytes.
OSErr InitProgressProc_priv(Movie movie, ProgressOperation operation, std::int64_t* amount);
void CloseProgressProc_priv(Movie movie);

// Progress: how a program hears how far a long operation on a movie is, and stops it.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// What a progress procedure is told. The part that is done is 0 for the first and the last message.
enum ProgressMessage : std::int16_t { progressOpen, progressUpdate, progressClose };

// What takes so long.
enum ProgressOperation : std::int16_t {
  progressFlatten = 1,
  progressInsertTrackSegment,
  progressInsertMovieSegment,
  progressPaste,
  progressAddMovieSelection,
  progressCopy,
  progressCut,
  progressLoadMovie,
  progressLoadTrack,
  progressLoadMedia,
  progressExport,  // as exporters say it
};

extern "C" {

// NULL for none. An operation that is soon over is not reported at all, others about three times a second; exporters
// report as often as they like. An error other than 1 to 255 stops the operation, which then answers it, unless it only
// answers the first message; userCanceledErr, which stands for the user's wish, becomes stoppedByProgress. A procedure
// may dispose of the movie: it is gone when the operation ends.
void SetMovieProgressProc(Movie movie, MovieProgressUPP procedure, Word refCon);
void GetMovieProgressProc(Movie movie, MovieProgressUPP* procedure, Word* refCon);

// For components that work for the library: so much more of the operation is done. An error stops it.
OSErr CallKMProgressProc(Movie movie, std::uint32_t amount);

}  // extern "C"

// Instead of a procedure: the progress component shows how far the operation is.
inline const auto defaultMovieProgress = reinterpret_cast<MovieProgressUPP>(std::intptr_t{-1});

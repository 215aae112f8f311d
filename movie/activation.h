// Active movies, the part of a movie that plays, and getting ready to play. The calls that clients have too
// are described in kinemo/activation.h.
#pragma once

#include "kinemo/activation.h"
#include "kinemo/types.h"

void SetMovieActive_priv(Movie movie, bool active);
// For whoever serves all movies: one of them may just be made active on a thread that shares them.
bool isActive(Movie movie);
void PlayMoviePreview_priv(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon);

// The part of the movie that plays: described in kinemo/movie_status.h.
void SetMovieActiveSegment_priv(Movie movie, TimeValue start, TimeValue duration);
struct MovieSegment;
// Gives back what the movie's record had as its active segment.
void restoreActiveSegment(Movie movie, const MovieSegment& segment);
void GetMovieActiveSegment_priv(Movie movie, TimeValue* start, TimeValue* duration);
// Where it ends now: it may have been chosen when the movie was longer.
TimeValue activeSegmentEnd(Movie movie);
// Lets the movie stop at its new end, or at that of the segment. When nothing is left of the segment the
// whole movie plays.
void movieDurationChanged(Movie movie);
void GetTrackActiveSegment_priv(Track track, TimeValue* start, TimeValue* duration);

[[nodiscard]] OSErr PrerollMovie_priv(Movie movie, TimeValue time, Fixed rate);
// The same, but records nothing.
[[nodiscard]] OSErr PrivatePrerollMovie_priv(Movie movie, TimeValue time, Fixed rate);
[[nodiscard]] OSErr PrePrerollMovie_priv(Movie movie, TimeValue time, Fixed rate,
                                         PrePrerollCompleteUPP completion, Word refCon);
void AbortPrePrerollMovie_priv(Movie movie, OSErr error);

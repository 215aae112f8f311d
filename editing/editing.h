// What other subsystems call of the editing of movies. The calls that clients have too are described in
// kinemo/editing.h.
#pragma once

#include "kinemo/editing.h"
#include "movie/records.h"

// The track's classic dimensions: a movie in another aperture mode goes back to that one. The result, which
// is the media handler's, is recorded.
OSErr SetTrackDimensions_priv(Track track, Fixed width, Fixed height);
OSErr SetTrackVolume_priv(Track track, std::int16_t volume);

// The edits of all tracks keep their lengths.
void SetMovieTimeScale_priv(Movie movie, TimeScale scale);
// Puts the selection of one movie behind the other.
OSErr AddMovieSelection_priv(Movie to, Movie from);
// The movie on the clipboard; -102 when there is none.
OSErr NewMovieFromScrapPriv(Movie* movie, std::uint32_t flags, const struct MovieCreationOptions* options);
// How many bytes of data a part of the track uses.
OSErr GetTrackDataSize64_priv(Track track, TimeValue start, TimeValue duration, std::int64_t* size);

// The movie's duration is that of its longest track.
void AdjustMovieDuration_priv(Movie movie);

OSErr InsertMediaIntoTrack_priv(Track track, TimeValue trackStart, TimeValue mediaTime,
                                TimeValue mediaDuration, Fixed mediaRate);
// Puts time in which nothing plays into the track.
OSErr InsertEmptyTrackSegment_priv(Track track, TimeValue time, TimeValue duration);
// What follows every change of a track's edits.
OSErr editedTrackSegment_priv(Track track, TimeValue start, TimeValue duration);
// Frees what editing keeps of a movie from one call to the next.
void tossMovieEditCache_priv(Movie movie);

// Counts the movie's groups of alternate tracks anew.
void PrivateUpdateMovieAlternates_priv(Movie movie);
// Enables those alternates that suit the user, and disables the others.
void SelectMovieAlternates_priv(Movie movie);

void KMBandwidthTestDispose(struct BandwidthTest* test);

// What other subsystems call of the editing of movies. The calls that clients have too are described in
// kinemo/editing.h.
#pragma once

#include "kinemo/editing.h"
#include "movie/records.h"

OSErr SetTrackDimensions_priv(Track track, Fixed width, Fixed height);
OSErr SetTrackVolume_priv(Track track, std::int16_t volume);
OSErr SetTrackID_priv(Track track, std::int32_t trackID);

OSErr SetMovieTimeScale_priv(Movie movie, TimeScale scale);
OSErr SetMediaTimeScale_priv(Media media, TimeScale scale);
// The movie's duration is that of its longest track.
void AdjustMovieDuration_priv(Movie movie);

OSErr GetTrackDataSize64_priv(Track track, TimeValue start, TimeValue duration, std::int64_t* size);
std::int32_t GetTrackDataSize_priv(Track track, TimeValue start, TimeValue duration);

// --- Tracks

OSErr InsertMediaIntoTrack_priv(Track track, TimeValue trackStart, TimeValue mediaTime,
                                TimeValue mediaDuration, Fixed mediaRate);
OSErr InsertEmptyTrackSegment_priv(Track track, TimeValue time, TimeValue duration);
OSErr DeleteTrackSegment_priv(Track track, TimeValue time, TimeValue duration);
OSErr ScaleTrackSegment_priv(Track track, TimeValue time, TimeValue oldDuration, TimeValue newDuration);
// What follows every change of a track's edits: the movie, whoever asks for changes, and the media handler,
// whose error is answered, hear of it.
OSErr editedTrackSegment_priv(Track track, TimeValue start, TimeValue duration);

// --- Movies

// Puts the selection of one movie behind the other.
OSErr AddMovieSelection_priv(Movie to, Movie from);
// The movie on the clipboard; -102 when there is none.
OSErr NewMovieFromScrapPriv(Movie* movie, std::uint32_t flags, const struct MovieCreationOptions* options);
// Frees what editing keeps of a movie from one call to the next.
void tossMovieEditCache_priv(Movie movie);

// Counts the movie's groups of alternate tracks anew.
void PrivateUpdateMovieAlternates_priv(Movie movie);
// Enables those alternates that suit the user, and disables the others.
void SelectMovieAlternates_priv(Movie movie);

void KMBandwidthTestDispose(struct BandwidthTest* test);

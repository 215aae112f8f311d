// Editing movies and their tracks.
//
// A track plays stretches of its media one after the other; editing changes these stretches and never the
// media's data. Track and movie times are in the movie's time scale, media times in the media's. Unless a
// call says otherwise, badDuration is the answer for a negative duration and noSampleAtTime for a negative
// time, and nothing has changed then.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

// Snapshots, for undoing. They only hold what is said below.
using TrackEditState = struct OpaqueTrackEditState*;
using MovieEditState = struct OpaqueMovieEditState*;

extern "C" {

// --- Tracks. badDuration also stands for a duration of 0 that is to be inserted or scaled, and for a track
// that would get too long.

// Lets the track play a stretch of its media from a time on, -1 for its end; what is there moves on. 0x10000
// is normal speed. Behind the end of the media there is nothing to be inserted, and badDuration is the answer
// for a stretch that reaches beyond it.
OSErr InsertMediaIntoTrack(Track track, TimeValue trackStart, TimeValue mediaTime, TimeValue mediaDuration,
                           Fixed mediaRate);
// Lets the track play nothing for a while. At its end there is nothing to be moved on, and nothing happens.
OSErr InsertEmptyTrackSegment(Track track, TimeValue time, TimeValue duration);
OSErr DeleteTrackSegment(Track track, TimeValue time, TimeValue duration);
// The same plays faster or slower, so that it takes the new duration.
OSErr ScaleTrackSegment(Track track, TimeValue time, TimeValue oldDuration, TimeValue newDuration);

// Inserts what another track of the same kind of media plays, or this one itself, and nothing where that one
// has ended. Samples of other media are added to the destination's: between BeginMediaEdits and EndMediaEdits
// with their data, else as references to it. differentMediaTypes for media of different types, and for sound
// that needs a track of its own: it is for other loudspeakers, or its frames last for no whole number of the
// destination's time units.
OSErr InsertTrackSegment(Track from, Track to, TimeValue start, TimeValue duration, TimeValue time);

// How many bytes of data a part of the track uses; what lies outside the track uses none, and is no error.
// The older call answers 0 after an error and 0x7FFFFFFF for more than it can say.
OSErr GetTrackDataSize64(Track track, TimeValue start, TimeValue duration, std::int64_t* size);
std::int32_t GetTrackDataSize(Track track, TimeValue start, TimeValue duration);

// paramErr for 0 and for the ID of another track. References of other tracks keep the ID that they name.
OSErr SetTrackID(Track track, std::int32_t trackID);
// 8.8 fixed; below 0 is off.
OSErr SetTrackVolume(Track track, std::int16_t volume);
// The track's classic dimensions: a movie in another aperture mode goes back to that one.
OSErr SetTrackDimensions(Track track, Fixed width, Fixed height);

// --- Time scales; paramErr for one below 1

// All times and durations of the movie are converted. badDuration when one would get too large. The clock
// counts microseconds: in a finer scale the movie's time moves on by several units at once.
OSErr SetMovieTimeScale(Movie movie, TimeScale scale);
// The media plays faster or slower; the track lasts as long as before and plays the same samples.
OSErr SetMediaTimeScale(Media media, TimeScale scale);

// --- Movies: the same for all tracks. The first track that fails ends the call; those before it have
// changed.

// Each track goes on in one of the destination that is like it, or in a new one, and refers there to the
// counterparts of the tracks that it refers to. Tracks of the destination that get nothing wait meanwhile.
// Pictures keep their places, also those that telephones turn and leave beside it: easy::layInPlace moves them first.
// Start and duration are in the time scale of `from`, the time is in that of `to`. That movie keeps its scale, and what
// is inserted lasts for whole units of it: songs that shall follow each other without a click need SetMovieTimeScale
// first, to the rate of their samples, such as 44100, since a new movie counts in 600ths of a second.
OSErr InsertMovieSegment(Movie from, Movie to, TimeValue start, TimeValue duration, TimeValue time);
// noSampleAtTime also behind the movie's end.
OSErr InsertEmptyMovieSegment(Movie movie, TimeValue time, TimeValue duration);
OSErr DeleteMovieSegment(Movie movie, TimeValue time, TimeValue duration);
OSErr ScaleMovieSegment(Movie movie, TimeValue time, TimeValue oldDuration, TimeValue newDuration);
// Adds the tracks of one movie to another, in front of those that are there. They begin with the selection,
// and last as long when that is not empty.
OSErr AddMovieSelection(Movie to, Movie from);

// --- Copies of tracks. NULL is in `newTrack`, which may be NULL itself, after an error.

// A track of the same kind and with the same settings that plays nothing yet. Its new data goes to the data
// reference, NULL for the one of the other track.
OSErr AddEmptyTrackToMovie(Track from, Movie to, Handle dataRef, OSType dataRefType, Track* newTrack);
// A track of the same movie that plays the same samples; with flag 0x2 it plays nothing yet.
OSErr AddClonedTrackToMovie(Track from, Movie to, std::uint32_t flags, Track* newTrack);
// Everything about the track and its media but the edits and the samples.
OSErr CopyTrackSettings(Track from, Track to);
// Whether one track can play what the other one plays: they look and sound alike and have media of one kind.
bool KMCompareTrackMediaCompatibility(Track a, Track b);

// --- Undoing. noSuchEditState for a snapshot that there is not, otherEditState for one of another track or
// movie, staleEditState when the track or the movie is gone. A snapshot can be used many times, and whoever
// takes it disposes of it.

// What a track plays. NULL after an error.
TrackEditState NewTrackEditState(Track track);
OSErr UseTrackEditState(Track track, TrackEditState state);
OSErr DisposeTrackEditState(TrackEditState state);
// What all tracks play, which tracks there are and which are enabled, and the selection. Tracks that were
// added since go, those that were removed come back.
MovieEditState NewMovieEditState(Movie movie);
OSErr UseMovieEditState(Movie movie, MovieEditState state);
OSErr DisposeMovieEditState(MovieEditState state);

}  // extern "C"

// Editing movies and their tracks.
//
// A track plays stretches of its media one after the other; editing changes these stretches and never the
// media's data. Track and movie times are in the movie's time scale, media times in the media's. Unless a
// call says otherwise, badDuration is the answer for a negative duration and noSampleAtTime for a negative
// time, and nothing has changed then.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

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

// How many bytes of data a part of the track uses. The older call answers 0 after an error and 0x7FFFFFFF for
// more than it can say.
OSErr GetTrackDataSize64(Track track, TimeValue start, TimeValue duration, std::int64_t* size);
std::int32_t GetTrackDataSize(Track track, TimeValue start, TimeValue duration);

// paramErr for 0 and for the ID of another track. References of other tracks keep the ID that they name.
OSErr SetTrackID(Track track, std::int32_t trackID);
// 8.8 fixed; below 0 is off.
OSErr SetTrackVolume(Track track, std::int16_t volume);
// The track's classic dimensions: a movie in another aperture mode goes back to that one.
OSErr SetTrackDimensions(Track track, Fixed width, Fixed height);

// --- Time scales; paramErr for one below 1

// All times and durations of the movie are converted. badDuration when one would get too large.
OSErr SetMovieTimeScale(Movie movie, TimeScale scale);
// The media plays faster or slower; the track lasts as long as before and plays the same samples.
OSErr SetMediaTimeScale(Media media, TimeScale scale);

}  // extern "C"

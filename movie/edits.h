// Which part of its media a track plays when, and times in the scales of movies and media. The calls that
// clients have too are described in kinemo/tracks.h.
#pragma once

#include "kinemo/types.h"
#include "movie/tracks/records.h"

TimeValue TrackTimeToMediaTime_priv(TimeValue time, Track track);
// Flag 0x1 ignores the movie's active segment.
TimeValue TrackTimeToMediaTimePriv_priv(TimeValue time, Track track, std::int32_t flags);
TimeValue64 TrackTimeToMediaDisplayTime_priv(TimeValue64 time, Track track);
// The same for whoever does not care about the movie's active segment.
TimeValue64 mediaTimeInWholeTrack(Track track, TimeValue64 time);

std::int32_t GetTrackEditCount_priv(Track track);
std::int32_t GetTrackEditIndex_priv(Track track, TimeValue time);
[[nodiscard]] OSErr GetTrackEditInfo_priv(Track track, std::int32_t index, TimeValue* start,
                                          TimeValue* duration, TimeValue* mediaTime, TimeValue* mediaDuration,
                                          Fixed* rate);
// What that call tells, with media times of any length.
struct TrackEdit {
  TimeValue start, duration;
  TimeValue64 mediaTime, mediaDuration;
  Fixed rate;
  TimeValue64 end() const { return TimeValue64{start} + duration; }
};
[[nodiscard]] OSErr getTrackEdit(Track track, std::int32_t index, TrackEdit* edit);
Fixed GetTrackEditRate_priv(Track track, TimeValue time);
Fixed GetTrackEditRate64_priv(Track track, TimeValue64 time);
TimeValue GetTrackOffset_priv(Track track);
void SetTrackOffset_priv(Track track, TimeValue offset);

// When the track presents a sample: the nearest time from `trackTime` on, backward when the direction is
// below 0. -1 when it does not.
[[nodiscard]] OSErr FindTrackSampleID_priv(Track track, std::int32_t sampleID, TimeValue trackTime,
                                           std::int32_t direction, TimeValue* foundTime);

// The edit list after its first slot: edit n is at [n - 1].
TrackEditEntry* trackEdits(Track track);

// A time of one scale in another. An edit plays its media at a rate; 0 counts as normal speed. Of the results
// without a rate there are only the lower 32 bits.
TimeValue64 trackToMediaTime(Track track, TimeValue64 value, Fixed rate);
TimeValue64 mediaToTrackTime(Media media, TimeValue64 value, Fixed rate);
TimeValue MediaTimeScaleToMediaTimeScale_priv(Media from, Media to, TimeValue value);
TimeValue MovieTimeScaleToMediaTimeScale(Movie movie, Media media, TimeValue value);
TimeValue MovieTimeScaleToMovieTimeScale_priv(Movie from, Movie to, TimeValue value);
TimeValue TrackTimeScaleToTrackTimeScale_priv(Track from, Track to, TimeValue value);

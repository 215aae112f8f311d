// Movie time and rate inside the library. The calls that clients have too are described in
// kinemo/movie_time.h.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

void StartMovie_priv(Movie movie);
void StopMovie_priv(Movie movie);
Fixed GetMovieRate_priv(Movie movie);
void SetMovieRate_priv(Movie movie, Fixed rate);
Fixed GetMoviePreferredRate_priv(Movie movie);
void SetMoviePreferredRate_priv(Movie movie, Fixed rate);
Fixed GetMovieEffectiveRate_priv(Movie movie);

TimeValue GetMovieTime_priv(Movie movie, TimeRecord* time);
void SetMovieTime_priv(Movie movie, const TimeRecord* time);
void SetMovieTimeValue_priv(Movie movie, TimeValue time);
void GoToBeginningOfMovie_priv(Movie movie);
void GoToEndOfMovie_priv(Movie movie);

// The first call lets the movie follow its time base.
TimeBase GetMovieTimeBase_priv(Movie movie);
void ChooseMovieClock_priv(Movie movie, std::int32_t flags);
// Another movie may have driven this one, and gone.
void replaceLostMaster(Movie movie);
void SetMovieMasterClock_priv(Movie movie, ComponentInstance clock, const TimeRecord* slaveZero);
void SetMovieMasterTimeBase_priv(Movie movie, TimeBase master, const TimeRecord* slaveZero);
[[nodiscard]] OSErr GetMovieRateChangeConstraints_priv(Movie movie, TimeRecord* minimumDelay,
                                                       TimeRecord* maximumDelay);

// What the movie does when the rate or the time of its time base has changed. They can also be called
// directly, with NULL for the callback.
void movieRateCallBackProc(KMCallBack callBack, Word movie);
void movieTimeCallBackProc(KMCallBack callBack, Word movie);
void DisposeMovieCallBacks_priv(Movie movie);

// When the movie's sound is now, in samples. A change of the rate that is still to come counts when
// `addsPending` is set.
TimeRecord soundTimeOfMovie(Movie movie, bool addsPending);
// Tells media that have an audio context of their own which sample belongs to the movie's time.
void tellMediaTimeStampCalibration(Movie movie, const TimeRecord& time);
// Tells the movie's audio context how fast it plays, unless the client keeps that to itself.
void tellSoundRate(Movie movie, Fixed rate);

// How often sound came too late so far; 0 and false when the audio context does not tell.
bool readSoundOverloads(Movie movie, std::uint32_t* count);

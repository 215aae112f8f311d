// The time of a movie: where it is, how fast it plays, and what drives it.
//
// Every movie plays on a time base of its own (kinemo/time_bases.h), which runs from 0 to the movie's
// duration. Set rate and time through the calls below rather than on the time base: they prepare the media
// and wait for what is on the screen.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

extern "C" {

// Activates and prepares the movie and sets its rate to the preferred one. A movie that is at its end stays
// there: GoToBeginningOfMovie first. One whose time base has the flag timeBaseLoops (SetTimeBaseFlags with
// GetMovieTimeBase, kinemo/time_bases.h) goes on from the beginning again and again.
void StartMovie(Movie movie);
void StopMovie(Movie movie);

// 0x10000 is normal speed, 0 stands still, below 0 runs backward. A movie that stops moves on to the picture
// that was shown last, when that is ahead of its time. One that has come to its end keeps its rate:
// IsMovieDone (kinemo/movie_tasking.h) tells.
Fixed GetMovieRate(Movie movie);
void SetMovieRate(Movie movie, Fixed rate);
// The rate of StartMovie, which is stored with the movie.
Fixed GetMoviePreferredRate(Movie movie);
void SetMoviePreferredRate(Movie movie, Fixed rate);
// The rate together with that of what drives the movie.
Fixed GetMovieEffectiveRate(Movie movie);

// A picture can begin between two moments of the movie's scale, and the moment before shows the picture before. So
// SetMovieTime takes the next one after a time of another scale, such as {n * 1001, 30000} for picture n. Who works
// out a TimeValue has to round it up too.
//
// The record, which may be NULL, receives all of a time that does not fit into 32 bits.
TimeValue GetMovieTime(Movie movie, TimeRecord* time);
void SetMovieTime(Movie movie, const TimeRecord* time);
void SetMovieTimeValue(Movie movie, TimeValue time);
void GoToBeginningOfMovie(Movie movie);
void GoToEndOfMovie(Movie movie);

// The movie owns it.
TimeBase GetMovieTimeBase(Movie movie);

// Takes the clock of the first media that has one, or else that of the movie's sound, or else the default
// clock. The library does so itself when tracks come and go, unless the movie was made with
// newMovieDontAutoUpdateClock. The flags are not used.
void ChooseMovieClock(Movie movie, std::int32_t flags);
// As SetTimeBaseMasterClock and SetTimeBaseMasterTimeBase. A clock stays until the library chooses one again, as
// above. A movie that follows a time base stays with that, also when it has sound.
void SetMovieMasterClock(Movie movie, ComponentInstance clock, const TimeRecord* slaveZero);
void SetMovieMasterTimeBase(Movie movie, TimeBase master, const TimeRecord* slaveZero);

// How long a change of rate takes at least and at most. Either address may be NULL.
OSErr GetMovieRateChangeConstraints(Movie movie, TimeRecord* minimumDelay, TimeRecord* maximumDelay);

}  // extern "C"

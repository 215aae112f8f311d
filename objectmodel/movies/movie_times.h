// Times in messages to movies, also to those that play in a track of another movie.
#pragma once

#include "kinemo/messages.h"
#include "kinemo/types.h"

// To the movie's time scale from that of the outermost movie around it.
void ConvertTimeFromRootTimeScale(Movie movie, TimeRecord* time);

// A time, or a plain number, in the scale that the record has. It stays as it was after an error.
[[nodiscard]] OSErr GetComponentMessageTimeParameter(ComponentMessage message, OSType name, TimeRecord* time);

// The parameter 'root' says that the times of a message are those of the outermost movie.
[[nodiscard]] OSErr setTimeResult(Movie movie, ComponentMessage message, TimeValue time);
[[nodiscard]] OSErr setTimeResult(Movie movie, ComponentMessage message, TimeRecord time);
[[nodiscard]] OSErr getTimeParameter(Movie movie, ComponentMessage message, OSType name, TimeRecord* time);

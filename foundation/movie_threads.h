// Movies that change threads, and the watch over what others draw where a movie plays.
#pragma once

#include "host/types.h"
#include "kinemo/types.h"

[[nodiscard]] OSErr AttachMovieToCurrentThread_priv(Movie movie);
[[nodiscard]] OSErr DetachMovieFromCurrentThread_priv(Movie movie);
[[nodiscard]] OSErr GetMovieThreadAttachState_priv(Movie movie, bool* attachedHere, bool* attachedAnywhere);

// While the frequent timer plays a movie, a drawing notification tells when somebody else draws into its
// area. Makes the notification, or moves it to where the movie is now.
void createOrUpdateMovieStompedNotification(Movie movie);
void disposeMovieStompedNotification(Movie movie);

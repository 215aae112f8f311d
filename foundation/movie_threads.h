// Movies that change threads.
#pragma once

#include "host/types.h"
#include "kinemo/types.h"

[[nodiscard]] OSErr AttachMovieToCurrentThread_priv(Movie movie);
[[nodiscard]] OSErr DetachMovieFromCurrentThread_priv(Movie movie);
[[nodiscard]] OSErr GetMovieThreadAttachState_priv(Movie movie, bool* attachedHere, bool* attachedAnywhere);

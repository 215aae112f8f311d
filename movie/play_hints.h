// Play hints and load settings inside the library. The calls are described in kinemo/play_hints.h.
#pragma once

#include "host/components.h"
#include "kinemo/play_hints.h"
#include "kinemo/types.h"

// None of the calls here returns an error, so the caller cannot tell a failure from the result.
void SetMoviePlayHints_priv(Movie movie, std::uint32_t flags, std::uint32_t mask);
void SetMediaPlayHints_priv(Media media, std::uint32_t flags, std::uint32_t mask);
void GetMediaPlayHints_priv(Media media, std::uint32_t* hints);
void SetTrackLoadSettings_priv(Track track, TimeValue time, TimeValue duration, std::uint32_t flags,
                               std::uint32_t hints);
// Gives the same four values in the same order as SetTrackLoadSettings_priv takes them, here
// through pointers.
void GetTrackLoadSettings_priv(Track track, TimeValue* time, TimeValue* duration, std::uint32_t* flags,
                               std::uint32_t* hints);
void SetMovieVideoOutput_priv(Movie movie, ComponentInstance output);

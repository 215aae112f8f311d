// How a client wishes its movie to be played: hints to the media, what to load beforehand, and the device for
// the pictures.
#pragma once

#include "host/components.h"
#include "kinemo/types.h"

extern "C" {

// Each hint is a bit, and only those of the mask change. A movie hands its hints to all its media.
void SetMoviePlayHints(Movie movie, std::uint32_t flags, std::uint32_t mask);
void SetMediaPlayHints(Media media, std::uint32_t flags, std::uint32_t mask);
void GetMediaPlayHints(Media media, std::uint32_t* hints);

// What of a track is loaded into memory when its movie opens; see TrackPreloadFlags. A time of -1 stands for
// the whole track. The hints go to the track's media at that moment. The addresses may be NULL.
void SetTrackLoadSettings(Track track, TimeValue time, TimeValue duration, std::uint32_t flags,
                          std::uint32_t hints);
void GetTrackLoadSettings(Track track, TimeValue* time, TimeValue* duration, std::uint32_t* flags,
                          std::uint32_t* hints);

// Lets the media of all enabled tracks show their pictures also in the world of a video output component, as
// large as they fit. NULL: no longer.
void SetMovieVideoOutput(Movie movie, ComponentInstance output);

}  // extern "C"

enum TrackPreloadFlags : std::uint32_t { preloadAlways = 0x1, preloadOnlyIfEnabled = 0x2 };

// Loading movies, tracks and media into memory. The calls that clients have too are described in
// kinemo/loading.h.
#pragma once

#include "kinemo/loading.h"
#include "kinemo/types.h"

// Beside the client's flags: which pass of a load this is, and that a track neither reports progress nor ends
// the loading.
enum : std::uint32_t {
  laterLoadPass = 0x10000000,
  firstLoadPass = 0x20000000,
  loadPartOnly = 0x40000000,
  loadForCopying = 0x80000000,  // whoever asks reads all of the data next
};

[[nodiscard]] OSErr LoadMovieIntoRam_priv(Movie movie, TimeValue time, TimeValue duration,
                                          std::uint32_t flags);
[[nodiscard]] OSErr LoadTrackIntoRam_priv(Track track, TimeValue time, TimeValue duration,
                                          std::uint32_t flags);
[[nodiscard]] OSErr LoadMediaIntoRam_priv(Media media, TimeValue time, TimeValue duration,
                                          std::uint32_t flags);

// A part of the track or media, without reporting progress.
[[nodiscard]] OSErr PrivateLoadTrackIntoRam_priv(Track track, TimeValue time, TimeValue duration,
                                                 std::uint32_t flags);
[[nodiscard]] OSErr PrivateLoadMediaIntoRam_priv(Media media, TimeValue64 time, TimeValue64 duration,
                                                 std::uint32_t flags);
// Tells the media that all of its parts have been asked for.
OSErr LoadMediaIntoRamComplete_priv(Media media);

[[nodiscard]] OSErr KMGetMovieMissingComponents_priv(Movie movie, MRDictionaryRef options,
                                                     MRArrayRef* missing);

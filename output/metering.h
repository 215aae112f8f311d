// Measuring how loud a movie is; kinemo/metering.h describes the calls.
#pragma once

#include "kinemo/metering.h"

[[nodiscard]] OSErr SetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool isEnabled);
[[nodiscard]] OSErr GetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool* isEnabled);
[[nodiscard]] OSErr GetMovieAudioVolumeLevels_priv(Movie movie, OSType kind, AudioVolumeLevels* averages,
                                                   AudioVolumeLevels* peaks);
[[nodiscard]] OSErr SetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind,
                                                                std::uint32_t* bands);
[[nodiscard]] OSErr GetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind,
                                                                std::uint32_t* bands);
[[nodiscard]] OSErr GetMovieAudioFrequencyMeteringBandFrequencies_priv(Movie movie, OSType kind,
                                                                       std::uint32_t bands,
                                                                       float* frequencies);
[[nodiscard]] OSErr GetMovieAudioFrequencyLevels_priv(Movie movie, OSType kind, AudioFrequencyLevels* levels);
[[nodiscard]] OSErr SetTrackAudioVolumeMeteringEnabled_priv(Track track, bool isEnabled);
[[nodiscard]] OSErr GetTrackAudioVolumeMeteringEnabled_priv(Track track, bool* isEnabled);
[[nodiscard]] OSErr GetTrackAudioVolumeLevels_priv(Track track, AudioVolumeLevels* averages,
                                                   AudioVolumeLevels* peaks);

// For whoever has found that the movie's channels, or its device, are others now.
void updateFrequencyMetering(Movie movie);

// The track that a movie without an audio context is metered through; NULL when there is none.
Track findTrackToMeter(Movie movie, bool forFrequencies);

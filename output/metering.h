// Measuring how loud a movie is; kinemo/metering.h describes the calls.
#pragma once

#include "kinemo/metering.h"

OSErr SetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool isEnabled);
OSErr GetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool* isEnabled);
OSErr GetMovieAudioVolumeLevels_priv(Movie movie, OSType kind, AudioVolumeLevels* averages,
                                     AudioVolumeLevels* peaks);
OSErr SetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands);
OSErr GetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands);
OSErr GetMovieAudioFrequencyMeteringBandFrequencies_priv(Movie movie, OSType kind, std::uint32_t bands,
                                                         float* frequencies);
OSErr GetMovieAudioFrequencyLevels_priv(Movie movie, OSType kind, AudioFrequencyLevels* levels);
OSErr SetTrackAudioVolumeMeteringEnabled_priv(Track track, bool isEnabled);
OSErr GetTrackAudioVolumeMeteringEnabled_priv(Track track, bool* isEnabled);
OSErr GetTrackAudioVolumeLevels_priv(Track track, AudioVolumeLevels* averages, AudioVolumeLevels* peaks);

// For whoever has found that the movie's channels, or its device, are others now.
void updateFrequencyMetering(Movie movie);

// The track that a movie without an audio context is metered through; NULL when there is none.
Track findTrackToMeter(Movie movie, bool forFrequencies);

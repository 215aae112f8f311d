// Measuring how loud a movie is. The kind says what is measured: 'dcly' the channels of the output device.
#pragma once

#include "kinemo/types.h"

// NULL for the bands switches it off.
OSErr GetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands);
OSErr SetMovieAudioFrequencyMeteringNumBands_priv(Movie movie, OSType kind, std::uint32_t* bands);
OSErr GetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool* enabled);
OSErr SetMovieAudioVolumeMeteringEnabled_priv(Movie movie, OSType kind, bool enabled);

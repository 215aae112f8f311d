// Watching how loud a movie is, by channel or by frequency.
//
// The kind of metering says which channels are meant: 'dcly' those of the output device, 'clay' those of the
// movie; for frequencies also 'momx' and 'stmx', all channels mixed to one or two.
#pragma once

#include "kinemo/types.h"

// `count` levels follow, in decibels; -200 is silence. The caller sets the count.
struct AudioVolumeLevels {
  std::uint32_t count;
  float levels[1];
};
// The levels of all bands of the first channel follow, then those of the next one; 0 is silence, 1 full. The
// caller sets both counts.
struct AudioFrequencyLevels {
  std::uint32_t channels, bands;
  float levels[1];
};

extern "C" {

// propertyNotAvailable when there is nothing to meter, or it is not metered.
OSErr SetMovieAudioVolumeMeteringEnabled(Movie movie, OSType kind, bool isEnabled);
OSErr GetMovieAudioVolumeMeteringEnabled(Movie movie, OSType kind, bool* isEnabled);
// The average, and the highest of late. Either may be NULL. A movie that stands still is silent.
OSErr GetMovieAudioVolumeLevels(Movie movie, OSType kind, AudioVolumeLevels* averages,
                                AudioVolumeLevels* peaks);

// `bands` receives how many there are then, 128 at most. NULL or 0 switches the metering off.
OSErr SetMovieAudioFrequencyMeteringNumBands(Movie movie, OSType kind, std::uint32_t* bands);
OSErr GetMovieAudioFrequencyMeteringNumBands(Movie movie, OSType kind, std::uint32_t* bands);
// The middle of each band, in hertz.
OSErr GetMovieAudioFrequencyMeteringBandFrequencies(Movie movie, OSType kind, std::uint32_t bands,
                                                    float* frequencies);
OSErr GetMovieAudioFrequencyLevels(Movie movie, OSType kind, AudioFrequencyLevels* levels);

// The same for one track, whose media handler does it.
OSErr SetTrackAudioVolumeMeteringEnabled(Track track, bool isEnabled);
OSErr GetTrackAudioVolumeMeteringEnabled(Track track, bool* isEnabled);
OSErr GetTrackAudioVolumeLevels(Track track, AudioVolumeLevels* averages, AudioVolumeLevels* peaks);

}  // extern "C"

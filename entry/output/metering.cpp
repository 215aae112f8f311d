/*
 * Public entry points for audio metering, covering volume levels for movies and tracks and
 * frequency levels for movies. Metering is switched on or given a band count by one call and its
 * levels are fetched by another, both naming the same movie and kind. Each forwards through enter
 * to its _priv counterpart, and no level is stored here.
 */
#include "output/metering.h"

#include "entry/enter.h"

OSErr SetMovieAudioVolumeMeteringEnabled(Movie movie, OSType kind, bool isEnabled) {
  return enter(SetMovieAudioVolumeMeteringEnabled_priv, movie, kind, isEnabled);
}
OSErr GetMovieAudioVolumeMeteringEnabled(Movie movie, OSType kind, bool* isEnabled) {
  return enter(GetMovieAudioVolumeMeteringEnabled_priv, movie, kind, isEnabled);
}
OSErr GetMovieAudioVolumeLevels(Movie movie, OSType kind, AudioVolumeLevels* averages,
                                AudioVolumeLevels* peaks) {
  return enter(GetMovieAudioVolumeLevels_priv, movie, kind, averages, peaks);
}
// Even the setting call takes bands by pointer, so the count can be altered for the caller; read
// it again afterwards instead of assuming the requested number.
OSErr SetMovieAudioFrequencyMeteringNumBands(Movie movie, OSType kind, std::uint32_t* bands) {
  return enter(SetMovieAudioFrequencyMeteringNumBands_priv, movie, kind, bands);
}
OSErr GetMovieAudioFrequencyMeteringNumBands(Movie movie, OSType kind, std::uint32_t* bands) {
  return enter(GetMovieAudioFrequencyMeteringNumBands_priv, movie, kind, bands);
}
// Here bands goes by value and tells how many floats the frequencies array has room for: with 8
// bands the caller provides 8 floats.
OSErr GetMovieAudioFrequencyMeteringBandFrequencies(Movie movie, OSType kind, std::uint32_t bands,
                                                    float* frequencies) {
  return enter(GetMovieAudioFrequencyMeteringBandFrequencies_priv, movie, kind, bands, frequencies);
}
OSErr GetMovieAudioFrequencyLevels(Movie movie, OSType kind, AudioFrequencyLevels* levels) {
  return enter(GetMovieAudioFrequencyLevels_priv, movie, kind, levels);
}
// The track calls have no kind parameter, unlike their movie counterparts.
OSErr SetTrackAudioVolumeMeteringEnabled(Track track, bool isEnabled) {
  return enter(SetTrackAudioVolumeMeteringEnabled_priv, track, isEnabled);
}
OSErr GetTrackAudioVolumeMeteringEnabled(Track track, bool* isEnabled) {
  return enter(GetTrackAudioVolumeMeteringEnabled_priv, track, isEnabled);
}
OSErr GetTrackAudioVolumeLevels(Track track, AudioVolumeLevels* averages, AudioVolumeLevels* peaks) {
  return enter(GetTrackAudioVolumeLevels_priv, track, averages, peaks);
}

/*
 * Publishes the playback hints of movies and media, the load settings of tracks, and the choice of
 * a movie's video output, each through enter to a private operation.
 */
#include "kinemo/play_hints.h"
#include "entry/enter.h"
#include "movie/play_hints.h"

// Flags and mask travel as two separate words. They are not combined here, nor is any current hint
// read first.
void SetMoviePlayHints(Movie movie, std::uint32_t flags, std::uint32_t mask) {
  return enter(SetMoviePlayHints_priv, movie, flags, mask);
}
void SetMediaPlayHints(Media media, std::uint32_t flags, std::uint32_t mask) {
  return enter(SetMediaPlayHints_priv, media, flags, mask);
}
void GetMediaPlayHints(Media media, std::uint32_t* hints) {
  return enter(GetMediaPlayHints_priv, media, hints);
}
void SetTrackLoadSettings(Track track, TimeValue time, TimeValue duration, std::uint32_t flags,
                          std::uint32_t hints) {
  return enter(SetTrackLoadSettings_priv, track, time, duration, flags, hints);
}
// Hands back through pointers the same four values, in the same order, that SetTrackLoadSettings
// takes.
void GetTrackLoadSettings(Track track, TimeValue* time, TimeValue* duration, std::uint32_t* flags,
                          std::uint32_t* hints) {
  return enter(GetTrackLoadSettings_priv, track, time, duration, flags, hints);
}
void SetMovieVideoOutput(Movie movie, ComponentInstance output) {
  return enter(SetMovieVideoOutput_priv, movie, output);
}

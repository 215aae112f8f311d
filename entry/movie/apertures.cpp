#include "kinemo/apertures.h"
#include "entry/enter.h"
#include "movie/apertures.h"

OSErr GenerateTrackApertureModeDimensions(Track track) {
  return enter(GenerateTrackApertureModeDimensions_priv, track);
}
OSErr GenerateMovieApertureModeDimensions(Movie movie) {
  return enter(GenerateMovieApertureModeDimensions_priv, movie);
}
OSErr SetTrackApertureModeDimensionsUsingSampleDescription(Track track, SampleDescriptionHandle description) {
  return enter(SetTrackApertureModeDimensionsUsingSampleDescription_priv, track, description);
}
OSErr SetTrackApertureModeDimensionsUsingTrack(Track track, Track source) {
  return enter(SetTrackApertureModeDimensionsUsingTrack_priv, track, source);
}
OSErr RemoveTrackApertureModeDimensions(Track track) {
  return enter(RemoveTrackApertureModeDimensions_priv, track);
}
OSErr RemoveMovieApertureModeDimensions(Movie movie) {
  return enter(RemoveMovieApertureModeDimensions_priv, movie);
}

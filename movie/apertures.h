// Aperture modes inside the library: properties of movies and tracks come here. The calls that clients have
// too are described in kinemo/apertures.h.
#pragma once

#include "kinemo/apertures.h"
#include "kinemo/types.h"

// 'clas' when none was set.
OSType GetMovieApertureMode(Movie movie);
// Resizes all tracks and tells the movie's listeners. paramErr for anything that is no mode.
[[nodiscard]] OSErr SetMovieApertureMode(Movie movie, OSType mode);
// Resizes one track and tells its media handler. 0 stands for 'clas'.
[[nodiscard]] OSErr SetTrackApertureMode(Track track, OSType mode);

// The value of the track properties 'cldi', 'cadi', 'prdi' and 'endi'.
struct TrackDimensions {
  Fixed width, height;
};
// A set that the track lacks reads as its classic dimensions.
[[nodiscard]] OSErr GetTrackApertureDimensionsValue(Track track, OSType identifier,
                                                    TrackDimensions* dimensions);
// Both numbers must be above 0. The track is resized at once when this is what it shows.
[[nodiscard]] OSErr SetTrackApertureDimensionsValue(Track track, OSType identifier,
                                                    const TrackDimensions* dimensions);

bool doesThisTrackHaveApertureModeDimensions(Track track);
bool doesAnyTrackHaveApertureModeDimensions(Movie movie);

[[nodiscard]] OSErr GenerateTrackApertureModeDimensions_priv(Track track);
[[nodiscard]] OSErr GenerateMovieApertureModeDimensions_priv(Movie movie);
[[nodiscard]] OSErr SetTrackApertureModeDimensionsUsingSampleDescription_priv(
    Track track, SampleDescriptionHandle description);
[[nodiscard]] OSErr SetTrackApertureModeDimensionsUsingTrack_priv(Track track, Track source);
[[nodiscard]] OSErr RemoveTrackApertureModeDimensions_priv(Track track);
[[nodiscard]] OSErr RemoveMovieApertureModeDimensions_priv(Movie movie);

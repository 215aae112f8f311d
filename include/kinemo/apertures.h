// Aperture modes: which part of its pictures a video track shows, and how large.
//
// Besides its classic dimensions a track can have those of its clean aperture, of its production aperture and
// of all encoded pixels. The movie's mode, which is its property 'visu' 'apmd', chooses one set for all
// tracks. A track that lacks it shows its classic dimensions. Files keep the dimensions, but not the mode:
// a movie opens in 'clas'.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

enum ApertureMode : OSType {
  classicAperture = 'clas',
  cleanAperture = 'clea',
  productionAperture = 'prod',
  encodedPixels = 'enco',
};

// A set of dimensions, as a property of the track.
enum ApertureDimensions : OSType {
  classicDimensions = 'cldi',
  cleanApertureDimensions = 'cadi',
  productionApertureDimensions = 'prdi',
  encodedPixelsDimensions = 'endi',
};

extern "C" {

// Works the dimensions out from the track's media. A media that has nothing to say about them changes
// nothing.
OSErr GenerateTrackApertureModeDimensions(Track track);
OSErr GenerateMovieApertureModeDimensions(Movie movie);
// The same from one description; NULL stands for the media's first.
OSErr SetTrackApertureModeDimensionsUsingSampleDescription(Track track, SampleDescriptionHandle description);
// Takes them over from another track. paramErr when one of them is empty: those before it are taken over
// then.
OSErr SetTrackApertureModeDimensionsUsingTrack(Track track, Track source);

// Back to the classic dimensions alone.
OSErr RemoveTrackApertureModeDimensions(Track track);
OSErr RemoveMovieApertureModeDimensions(Movie movie);

}  // extern "C"

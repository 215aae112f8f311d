// The dimensions that tracks have in each aperture mode.
#include "movie/apertures.h"

#include <algorithm>

#include "editing/editing.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "movie/ask_handler.h"
#include "movie/media_samples.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"

namespace {

// One of the sets besides the classic one, with its mode and its name as a property.
struct Set {
  // A movie is switched by the mode, while a single set is read and written by the identifier. The
  // member pointer lets one loop serve all three sets.
  OSType mode, identifier;
  TrackApertures::Dimensions TrackApertures::*dimensions;
};
// The classic set is not in the table, so both lookups answer NULL for it as they do for an
// unknown code. Callers must tell the two apart themselves.
constexpr Set sets[] = {
    {cleanAperture, cleanApertureDimensions, &TrackApertures::clean},
    {productionAperture, productionApertureDimensions, &TrackApertures::production},
    {encodedPixels, encodedPixelsDimensions, &TrackApertures::encoded},
};

// The dimensions of a set, or else the classic ones.
TrackDimensions dimensionsOf(const TrackType& track, const Set* set) {
  // A track with classic dimensions of 640 by 480 and no clean set answers 640 by 480 for the
  // clean mode.
  const TrackApertures& apertures = track.apertures;
  if (set && (apertures.*set->dimensions).isSet) {
    return {(apertures.*set->dimensions).width, (apertures.*set->dimensions).height};
  }
  return {apertures.classicWidth, apertures.classicHeight};
}

const Set* setOfMode(OSType mode) {
  for (const Set& set : sets) {
    if (set.mode == mode) return &set;
  }
  return nullptr;
}

const Set* setNamed(OSType identifier) {
  for (const Set& set : sets) {
    if (set.identifier == identifier) return &set;
  }
  return nullptr;
}

}  // namespace

OSType GetMovieApertureMode(Movie movie) {
  if (!isValid(movie)) return 0;
  // 0 in the record means that no mode was ever set.
  const OSType mode = (*movie)->space.apertureMode;
  return mode ? mode : OSType{classicAperture};
}

OSErr SetMovieApertureMode(Movie movie, OSType mode) {
  if (!isValid(movie)) return invalidMovie;
  if (mode != classicAperture && !setOfMode(mode)) return paramErr;
  if (mode == (*movie)->space.apertureMode) return noErr;
  // The mode is kept and listeners are told even if a track fails; the error is still returned.
  const OSErr error = ForEachTrack_priv(
      movie, [](Track track, Word wanted) { return SetTrackApertureMode(track, wanted.to<OSType>()); }, mode);
  (*movie)->space.apertureMode = mode;
  notifyMovieListeners(movie, 'visu', 'apmd');
  return error;
}

OSErr SetTrackApertureMode(Track track, OSType mode) {
  if (!isValid(track)) return invalidTrack;
  const Set* set = setOfMode(mode);
  if (!set && mode != 0 && mode != classicAperture) return paramErr;
  // The wanted set may be missing in this track, which then takes its classic dimensions and is no
  // error.
  const TrackDimensions dimensions = dimensionsOf(**track, set);
  (*track)->stateFlags |= trackChangesAperture;
  // The flag stands only around this call, so code that runs within it can see that the dimensions
  // follow from the mode.
  dropError("the call records it", SetTrackDimensions_priv(track, dimensions.width, dimensions.height));
  (*track)->stateFlags &= static_cast<std::uint16_t>(~trackChangesAperture);

  // Any set is enough for the handler to hear the mode itself, even when the wanted one is
  // missing. A track without sets reports classic.
  if (!set || !doesThisTrackHaveApertureModeDimensions(track)) mode = classicAperture;
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    KMSetComponentProperty(handler, 'visu', 'apmd', sizeof mode, &mode);
  }
  return noErr;
}

OSErr GetTrackApertureDimensionsValue(Track track, OSType identifier, TrackDimensions* dimensions) {
  if (!isValid(track)) return invalidTrack;
  const Set* set = setNamed(identifier);
  if (!set && identifier != classicDimensions) return paramErr;
  *dimensions = dimensionsOf(**track, set);
  return noErr;
}

OSErr SetTrackApertureDimensionsValue(Track track, OSType identifier, const TrackDimensions* dimensions) {
  if (!isValid(track)) return invalidTrack;
  const Set* set = setNamed(identifier);
  // Checked before anything is written: a width or height of 0 is refused just like one below 0.
  if (dimensions->width <= 0 || dimensions->height <= 0 || (!set && identifier != classicDimensions)) {
    return paramErr;
  }
  TrackApertures& apertures = (*track)->apertures;
  // Kept for comparison, so that writing the same values again leaves the track's seed alone. A
  // set that was missing counts as a change whatever its numbers.
  const TrackApertures before = apertures;
  if (set) {
    apertures.*set->dimensions = {true, dimensions->width, dimensions->height};
  } else {
    apertures.classicWidth = dimensions->width;
    apertures.classicHeight = dimensions->height;
  }
  if (apertures != before) BumpTrackSeed_priv(track);
  const OSType mode = set ? set->mode : OSType{classicAperture};
  // Only the set of the movie's present mode takes effect at once. Clean dimensions written in
  // classic mode are stored and wait for the mode to change.
  return GetMovieApertureMode((*track)->movie) == mode ? SetTrackApertureMode(track, mode) : OSErr{noErr};
}

bool doesThisTrackHaveApertureModeDimensions(Track track) {
  if (!isValid(track)) return false;
  const TrackApertures& apertures = (*track)->apertures;
  return apertures.clean.isSet || apertures.production.isSet || apertures.encoded.isSet;
}

bool doesAnyTrackHaveApertureModeDimensions(Movie movie) {
  if (!isValid(movie)) return false;
  const Track* tracks = (*movie)->tracks;
  return std::any_of(tracks, tracks + (*movie)->trackCount, doesThisTrackHaveApertureModeDimensions);
}

OSErr GenerateTrackApertureModeDimensions_priv(Track track) {
  if (!isValid(track)) return invalidTrack;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // A track without a media handler has nobody to work out dimensions, which counts as success.
  return handler ? recorded(ifAnswered(MediaGenerateApertureModeDimensions(handler))) : OSErr{noErr};
}

OSErr GenerateMovieApertureModeDimensions_priv(Movie movie) {
  return ForEachTrack_priv(
      movie, [](Track track, Word) { return GenerateTrackApertureModeDimensions_priv(track); }, nullptr);
}

OSErr SetTrackApertureModeDimensionsUsingSampleDescription_priv(Track track,
                                                                SampleDescriptionHandle description) {
  if (!isValid(track)) return invalidTrack;
  // Stays empty when the caller brings a description; otherwise it holds the media's first one and
  // frees it on every way out.
  OwnedHandle own;
  if (!description) {
    own = OwnedHandle(QRMemNewHandle(0));
    if (!own) return recorded(memFullErr);
    description = reinterpret_cast<SampleDescriptionHandle>(Handle{own});
    const OSErr error = GetMediaSampleDescription_priv((*track)->media, 1, description);
    if (error != noErr) return error;
  }
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  return recorded(
      ifAnswered(MediaSetTrackApertureModeDimensionsUsingSampleDescription(handler, description)));
}

// Afterwards the track has all three sets, even if the source has fewer. From a source with
// classic 720 by 480 and only a clean set of 704 by 480, production and encoded become 720 by 480.
// The track's own classic dimensions stay, and an error leaves the sets copied so far.
OSErr SetTrackApertureModeDimensionsUsingTrack_priv(Track track, Track source) {
  if (!isValid(track) || !isValid(source)) return invalidTrack;
  if (track == source) return noErr;
  for (const Set& set : sets) {
    const TrackDimensions dimensions = dimensionsOf(**source, &set);
    const OSErr error = SetTrackApertureDimensionsValue(track, set.identifier, &dimensions);
    if (error != noErr) return recorded(error);
  }
  return noErr;
}

OSErr RemoveTrackApertureModeDimensions_priv(Track track) {
  if (!isValid(track)) return invalidTrack;
  // Must be asked before the loop, after which no set is left to show that something changed.
  if (doesThisTrackHaveApertureModeDimensions(track)) BumpTrackSeed_priv(track);
  // Width and height keep their old numbers, but dimensionsOf doesn't look at them without isSet.
  for (const Set& set : sets) ((*track)->apertures.*set.dimensions).isSet = false;
  // Applying the movie's mode again brings the classic dimensions back, as no set is left, and the
  // handler hears classic.
  return recorded(SetTrackApertureMode(track, GetMovieApertureMode((*track)->movie)));
}

OSErr RemoveMovieApertureModeDimensions_priv(Movie movie) {
  return ForEachTrack_priv(
      movie, [](Track track, Word) { return RemoveTrackApertureModeDimensions_priv(track); }, nullptr);
}

// The atom 'tapt': the sizes that a track has in the aperture modes, one atom for each that was set.
#include <iterator>

#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

using Apertures = TrackApertures;
using Field = TrackApertures::Dimensions Apertures::*;

// Twelve bytes in the file, big-endian: a word of version and flags, then two fixed-point numbers.
// Reading and writing share this record, so a change here alters both.
struct StoredDimensions {
  Big<std::uint32_t> versionFlags;
  Big<Fixed> width, height;
};

// The list hands a reader only one word, which is the track. The field to fill is therefore a
// template argument, and each aperture gets a function of its own.
template <Field field>
OSErr getDimensions(PublicMovieReadState* state, Word track) {
  StoredDimensions stored;
  const OSErr error = readRecord(state, &stored);
  // The version and flags are read but not looked at. A size of 0 by 0 still counts as set, and
  // after a failed read the field keeps what it had.
  if (error == noErr) (*track.to<Track>())->apertures.*field = {true, stored.width, stored.height};
  return error;
}
constexpr auto getCleanAperture = getDimensions<&Apertures::clean>;
constexpr auto getProductionAperture = getDimensions<&Apertures::production>;
constexpr auto getEncodedPixels = getDimensions<&Apertures::encoded>;

OSErr putDimensions(PublicMovieWriteState* state, OSType type, const TrackApertures::Dimensions& dimensions) {
  // A size that was never set leaves no atom and is no error, so the caller can pass all three in
  // turn.
  if (!dimensions.isSet) return noErr;
  return putRecordAtom(state, type, StoredDimensions{0, dimensions.width, dimensions.height});
}

}  // namespace

OSErr GetTrackApertureModeDimensionsAtom(PublicMovieReadState* state, Word track) {
  AtomListEntry parts[] = {
      {'clef', atomIsSingle, getCleanAperture, track},
      {'prof', atomIsSingle, getProductionAperture, track},
      {'enof', atomIsSingle, getEncodedPixels, track},
  };
  return GetAtomList_priv(state, std::size(parts), parts);
}

OSErr PutTrackApertureModeDimensionsAtom(PublicMovieWriteState* state, Track track) {
  const Apertures apertures = (*track)->apertures;
  // Without this test a track with no aperture sizes would get an empty 'tapt'.
  if (!apertures.clean.isSet && !apertures.production.isSet && !apertures.encoded.isSet) return noErr;
  return putAtom(state, 'tapt', [&] {
    OSErr error = putDimensions(state, 'clef', apertures.clean);
    if (error == noErr) error = putDimensions(state, 'prof', apertures.production);
    if (error == noErr) error = putDimensions(state, 'enof', apertures.encoded);
    return error;
  });
}

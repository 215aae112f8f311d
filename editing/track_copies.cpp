// New tracks that are like other ones.
#include <algorithm>
#include <utility>

#include "editing/edit_list.h"
#include "editing/editing.h"
#include "editing/enough_memory.h"
#include "editing/mattes.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "metadata/metadata.h"
#include "metadata/user_data.h"
#include "movie/apertures.h"
#include "movie/ask_handler.h"
#include "movie/edits.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/settings.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "moviefile/held_files.h"
#include "moviefile/other_atoms.h"

namespace {

// Puts a copy of one handle, which may be NULL, into the place of another.
OSErr copyHandle(Handle from, Handle* to) {
  // QRMemHandToHand replaces the local `from` with the duplicate, so the caller's handle stays as
  // it was. An error returns before `*to` is touched.
  if (from) {
    if (const OSErr error = QRMemHandToHand(&from)) return error;
  }
  // The exchange also runs for a NULL source, which clears the target. What was there before is
  // disposed of when `old` goes out of scope.
  const OwnedHandle old(std::exchange(*to, from));
  return noErr;
}

// The copy is made before the target's clip is replaced, so the old clip survives a lack of
// memory. A source without a clip takes the clip away from the target.
OSErr copyClip(Track from, Track to) {
  OwnedRgn copy(CloneRgn_priv((*from)->space.clipRgn));
  if ((*from)->space.clipRgn && !copy) return memFullErr;
  replaceRegion(&(*to)->space.clipRgn, copy.release());
  return noErr;
}

OSErr copyMatte(Track from, Track to) {
  PixMapHandle copy = nullptr;
  if (PixMapHandle matte = (*from)->space.matte) {
    if (const OSErr error = CopyMatte_priv(matte, &copy)) return error;
  }
  // Only now that the copy exists does the old matte go. The handler is told afterwards, also when
  // the new matte is NULL, so that it does not keep a reference to the one disposed of.
  DisposeMatte_priv(std::exchange((*to)->space.matte, copy));
  const ComponentInstance handler = GetTrackMediaComponent_priv(to);
  return handler ? ifAnswered(MediaSetMatteReference(handler, copy)) : OSErr{noErr};
}

OSErr copyMediaProperties(ComponentInstance from, ComponentInstance to) {
  KMAtomContainer properties = nullptr;
  const ComponentResult result = MediaGetPropertyAtom(from, &properties);
  // Owned before the result is looked at, so the container is released on each way out.
  const OwnedHandle owned(properties);
  if (result != noErr) return ifAnswered(result);
  return properties ? ifAnswered(MediaSetPropertyAtom(to, properties)) : OSErr{noErr};
}

OSErr copyInputMap(Media from, Media to) {
  // This has to be read before copyHandle replaces the map. The handler hears of a map that came,
  // changed or went away, but not when there was none before and none after.
  const bool hadOne = (*to)->inputMap;
  if (const OSErr error = copyHandle((*from)->inputMap, &(*to)->inputMap)) return error;
  if (!hadOne && !(*to)->inputMap) return noErr;
  return ifAnswered(MediaTrackInputMapChanged((*to)->handler, (*to)->inputMap));
}

OSErr copyMediaSettings(Media from, Media to) {
  if (!from || !to) return noErr;
  (*to)->language = (*from)->language;
  (*to)->quality = (*from)->quality;
  OSErr error = copyHandle((*from)->extendedLanguageTag, &(*to)->extendedLanguageTag);
  if (error == noErr) error = copyHandle((*from)->handlerName, &(*to)->handlerName);
  if (error == noErr) error = CopyMediaUserData_priv(from, to, 'rplc');
  if (error == noErr) error = copyMetaDataTo(to, from);
  // Language, quality, names, user data and metadata lie outside the handlers and are copied even
  // if one of the tracks has no handler. The steps below need both.
  if (error != noErr || !(*from)->handler || !(*to)->handler) return error;
  error = ifAnswered(MediaCopySettingsFromComponent((*to)->handler, to, (*from)->handler));
  if (error == noErr) error = copyMediaProperties((*from)->handler, (*to)->handler);
  return error == noErr ? copyInputMap(from, to) : error;
}

OSErr copySettings(Track from, Track to) {
  (*to)->preload = (*from)->preload;
  // The preload was copied in units of the source's movie and is converted in place to those of
  // the target's movie.
  convertPreload(&(*to)->preload, (*(*from)->movie)->timeScale, (*(*to)->movie)->timeScale);
  copyPlainSettings(from, to);
  // From here the first error skips the steps after it, and what was copied before stays. A new
  // track is disposed of by addTrack then, but an existing one given to CopyTrackSettings_priv
  // keeps a part of the settings.
  OSErr error = SetTrackVolume_priv(to, (*from)->volume);
  if (error == noErr) error = copyClip(from, to);
  if (error == noErr) error = CopyTrackUserData_priv(from, to, 'rplc');
  if (error == noErr) error = copyMetaDataTo(to, from);
  Owned<MRTypeRef> profile;
  if (error == noErr) error = KMCopyTrackProfileInformation_priv(from, profile.out());
  if (error == noErr) error = KMSetTrackProfileInformation_priv(to, profile);
  if (error != noErr) return error;
  constexpr std::uint32_t allFlags = 0x00FFFFFF;
  SetTrackFlags_priv(to, GetTrackFlags_priv(from), allFlags);
  // Without its group, one that was switched off for another stays off.
  if ((*from)->alternateGroup == 0)
    (*to)->stateFlags |= (*from)->stateFlags & (trackWasSwitchedOff | trackIsUnresolved);
  error = copyHandle((*from)->sound.localization, &(*to)->sound.localization);
  if (error == noErr) error = copyOtherAtoms((*from)->otherAtoms, &(*to)->otherAtoms);
  if (error == noErr) error = copyMatte(from, to);
  if (error == noErr) error = copyMediaSettings((*from)->media, (*to)->media);
  if (error != noErr) return error;
  (*to)->apertures = (*from)->apertures;
  // The mode is that of the target's own movie, which may differ from the source's. An error here
  // is returned only after the matrix and the seed have been dealt with.
  error = SetTrackApertureMode(to, GetMovieApertureMode((*to)->movie));
  TrackMatrixChanged_priv(to);
  BumpTrackSeed_priv(to);
  return error;
}

// Where new media goes: the caller's data reference, or that of the source.
struct Place {
  // Filled only when the caller gave no reference. `dataRef` then points to the same handle, so it
  // must not be used after the Place is gone.
  OwnedHandle own;
  Handle dataRef = nullptr;
  OSType type = 0;

  Place(Media source, Handle given, OSType givenType) : dataRef(given), type(givenType) {
    if (dataRef || !(*source)->handler) return;
    withEnoughMemory(MediaGetDataRefBlob((*source)->handler, 1, own.out(), &type, nullptr));
    dataRef = own;
  }
  // Tells makeMediaLike whether the naming belongs to the reference in use and has to be copied
  // too. With a reference of the caller it is not copied.
  bool isOfSource() const { return Handle{own}; }
};

OSErr makeMediaLike(Media source, Track track, const Place& place) {
  const TimeScale scale = scaleOfCopy(source);
  OSErr error = noErr;
  if (const Media media = NewTrackMediaLocal_priv(track, (*source)->mediaType, scale, place.dataRef,
                                                  place.type, &error, nullptr, nullptr, 0)) {
    if (place.isOfSource()) copyNaming((*source)->handler, 1, (*media)->handler, 1);
    return noErr;
  }
  // Without the right handler the generic one keeps the media, as when it was opened: whether or not its file allows that.
  if (error != noHandlerFound) return error;
  // Taken by value, so the pointer passed below does not lead into the record of the source.
  const HandlerDescription description = (*source)->handlerDesc;
  const Media media = NewTrackMediaLocal_priv(track, 'gnrc', scale, place.dataRef, place.type, &error,
                                              &description, nullptr, 0);
  return media ? copyHandle((*source)->substituteHandlerData, &(*media)->substituteHandlerData) : error;
}

// Unlike makeMediaLike, this keeps the source's time scale as it is. The samples are shared and
// copyEdits takes over media times unconverted, so another scale would make the edits point
// elsewhere.
OSErr makeClone(Media source, Track track, const Place& place) {
  constexpr std::uint32_t sharesSamples = 0x1;
  OSErr error = noErr;
  NewTrackMediaLocal_priv(track, (*source)->mediaType, (*source)->timeScale, place.dataRef, place.type,
                          &error, nullptr, source, sharesSamples);
  return error;
}

// Durations are copied without conversion, which is right only within one movie;
// AddClonedTrackToMovie_priv refuses any other before it gets here.
OSErr copyEdits(Track from, Track to) {
  const std::int32_t count = (*from)->edits.count;
  if (const OSErr error = addSplitSpace_priv(to, count)) return error;
  std::copy(trackEdits(from), trackEdits(from) + count, trackEdits(to));
  (*to)->edits.count = count;
  (*to)->duration = (*from)->duration;
  return noErr;
}

// Makes a track of the same size; `fill` does the rest. Nothing is left of it after an error.
template <typename Fill>
OSErr addTrack(Track from, Movie to, Track* newTrack, Fill fill) {
  // Cleared first, so that the caller finds NULL after each error below.
  if (newTrack) *newTrack = nullptr;
  const TrackApertures& size = (*from)->apertures;
  MoviesErrorScope steps;
  const Track track = NewMovieTrack_priv(to, size.classicWidth, size.classicHeight, (*from)->volume);
  if (!track) {
    // A NULL track does not say why it failed, so the reason comes from the scope opened before
    // the call, with memFullErr where none was left.
    const OSErr error = steps.error();
    return error == noErr ? recorded(memFullErr) : error;
  }
  // An exception thrown by `fill` becomes an error here; otherwise it would pass by the disposal
  // below and leave a half-made track in the movie.
  const OSErr error = withoutExceptions([&] { return fill(track); });
  if (error != noErr) {
    DisposeMovieTrack_priv(track);
    return recorded(error);
  }
  steps.forget();
  if (newTrack) *newTrack = track;
  return noErr;
}

}  // namespace

// Lowers the scale by tens until the end of the media fits into 32 signed bits. With a scale of
// 90000 and an end of 27000000000, the first step gives 9000 and 2700000000, the second 900 and
// 270000000, which fits. Sound keeps its scale however long it is, and the check for 10 keeps the
// scale from reaching zero.
TimeScale scaleOfCopy(Media source) {
  TimeScale scale = (*source)->timeScale;
  if ((*source)->mediaType == 'soun') return scale;
  for (TimeValue64 end = (*source)->displayEndTime; end > INT32_MAX && scale >= 10; end /= 10) scale /= 10;
  return scale;
}

OSErr CopyTrackSettings_priv(Track from, Track to) {
  if (!isValid(from) || !isValid(to)) return invalidTrack;
  return from == to ? OSErr{noErr} : recorded(copySettings(from, to));
}

OSErr AddEmptyTrackToMovie_priv(Track from, Movie to, Handle dataRef, OSType dataRefType, Track* newTrack) {
  if (!isValid(to)) return invalidMovie;
  if (!isValid(from)) return invalidTrack;
  return addTrack(from, to, newTrack, [&](Track track) {
    OSErr error = noErr;
    // The media has to exist before the settings are copied, because copyMediaSettings does
    // nothing for a track without one. A source without media gives a track without media.
    if (Media source = (*from)->media) error = makeMediaLike(source, track, {source, dataRef, dataRefType});
    return error == noErr ? CopyTrackSettings_priv(from, track) : error;
  });
}

OSErr AddClonedTrackToMovie_priv(Track from, Movie to, std::uint32_t flags, Track* newTrack) {
  constexpr std::uint32_t withoutEdits = 0x2;
  if (!isValid(to)) return invalidMovie;
  if (!isValid(from)) return invalidTrack;
  // The clone shares samples with its source and takes over its edits unconverted, so both must be
  // in the same movie.
  if ((*from)->movie != to) return recorded(invalidMovie);
  if (!isValid((*from)->media)) return invalidMedia;
  return addTrack(from, to, newTrack, [&](Track track) {
    const Media source = (*from)->media;
    if (!source) return OSErr{invalidMedia};  // a client who heard of the new track has disposed of it
    OSErr error = makeClone(source, track, {source, nullptr, 0});
    // The clone refers to its source by a reference of type 'csrc', not the other way round.
    if (error == noErr) error = AddTrackReference_priv(track, from, 'csrc', nullptr);
    if (error == noErr && !(flags & withoutEdits)) error = copyEdits(from, track);
    if (error == noErr) error = CopyTrackSettings_priv(from, track);
    if (error == noErr) error = editedTrackSegment_priv(track, 0, (*track)->duration);
    TrackMatrixChanged_priv(track);
    return error;
  });
}

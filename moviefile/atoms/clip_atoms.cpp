// The atoms 'clip', with a region 'crgn', and 'matt', with a matte 'kmat'. Older files have the matte of a
// track in 'clip', as 'cmat'.
#include <cstring>

#include "editing/mattes.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "kinemo/handles.h"
#include "movie/records.h"
#include "moviefile/atoms/mattes.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

// Answered in the older form when a picture has no description, without which it can't be
// decompressed.
constexpr OSErr noDescription = -2001;

// A region begins with its size.
OSErr readRegion(PublicMovieReadState* state, RgnHandle* region) {
  Handle data = nullptr;
  const OSErr error = GetHandleAtom_priv(state, &data);
  // When no handle comes back without an error, the region stays as it was.
  if (error != noErr || !data) return error;
  const OwnedHandle storage(data);
  const Size there = QRMemGetHandleSize(data);
  Big<std::int16_t> size;
  // The two bytes of the size must be there before they are copied out.
  if (there < Size{sizeof size}) return badMovieAtom;
  std::memcpy(&size, *data, sizeof size);
  // The stored size may be smaller than the handle but not larger: in a handle of 12 bytes a size
  // of 10 passes and 14 is refused.
  if (size < 0 || size > there) return badMovieAtom;
  const RgnHandle read = KMNewRegionFromStorage(storage);
  if (!read) return memFullErr;
  // The old region goes only once the new one exists, so a failure above leaves it in place. A
  // second 'crgn' in the same clip thus replaces the first.
  if (*region) DisposeRgn(*region);
  *region = read;
  return noErr;
}

// --- Mattes: a description of the picture, and the picture

struct StoredMatte {
  OwnedHandle description, data;
};

// The handle is taken over even after an error, so that whatever the call left in it is disposed
// of with its owner.
OSErr readIntoOwned(PublicMovieReadState* state, OwnedHandle* owned) {
  Handle data = nullptr;
  const OSErr error = GetHandleAtom_priv(state, &data);
  owned->reset(data);
  return error;
}

// The older form has an atom for each.
OSErr readOlderMatte(PublicMovieReadState* state, StoredMatte* matte) {
  AtomListEntry parts[] = {
      {'mtid', 0,
       [](PublicMovieReadState* from, Word to) {
         const OSErr error = readIntoOwned(from, &to.to<StoredMatte*>()->description);
         return error == noErr && !Handle{to.to<StoredMatte*>()->description} ? noDescription : error;
       },
       matte},
      {'mtda', 0,
       [](PublicMovieReadState* from, Word to) { return readIntoOwned(from, &to.to<StoredMatte*>()->data); },
       matte},
  };
  const OSErr error = GetAtomList_priv(state, 2, parts);
  // The description may be missing only if the picture is too. With neither, the answer is noErr
  // and readMatte changes nothing.
  return error == noErr && Handle{matte->data} && !Handle{matte->description} ? noDescription : error;
}

OSErr readCurrentMatte(PublicMovieReadState* state, StoredMatte* matte) {
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  struct {
    Big<std::uint32_t> versionFlags, descriptionSize;
  } head;
  if (end - state->offset < sizeof head) return badMovieAtom;
  std::memcpy(&head, *state->buffer + state->offset, sizeof head);
  // Only the version and flags are passed over. The size just looked at is also the first field of
  // the image description, so it has to be read again as part of it.
  state->offset += sizeof head.versionFlags;
  const std::uint32_t descriptionSize = head.descriptionSize;
  // The version is the top byte: 0x01000000 is refused, while 0x00000001 has only a flag and
  // passes. The description's size counts its own four bytes and must fit in what is left of the
  // atom.
  if (head.versionFlags >> 24 != 0 || descriptionSize < sizeof(ImageDescription) ||
      descriptionSize > end - state->offset) {
    return badMovieAtom;
  }
  Handle read = nullptr;
  OSErr error = GetPublicOfSize_priv(state, &read, static_cast<std::int32_t>(descriptionSize));
  matte->description.reset(read);
  if (error != noErr) return error;
  // The length of the picture comes from the description, so it is checked against the rest of the
  // atom before anything is allocated for it.
  const std::uint32_t dataSize = (*reinterpret_cast<ImageDescriptionHandle>(read))->dataSize;
  if (dataSize > end - state->offset) return badMovieAtom;
  // The description's handle already has an owner. If it stayed here and the next call failed
  // without setting it, both members would own the same handle.
  read = nullptr;
  error = GetPublicOfSize_priv(state, &read, static_cast<std::int32_t>(dataSize));
  matte->data.reset(read);
  // Bytes after the picture are ignored, and the state ends up behind the atom even if the picture
  // could not be read.
  state->offset = end;
  return error;
}

// The size that the description claims must lie within its handle, since the decompressor is given
// the description as it is. The older form needs this most, as its reader takes a handle of
// whatever length the atom has.
bool isWhole(const StoredMatte& matte) {
  const Size size = QRMemGetHandleSize(matte.description);
  return size >= Size{sizeof(ImageDescription)} &&
         (*reinterpret_cast<ImageDescriptionHandle>(Handle{matte.description}))->size <= size;
}

OSErr readMatte(PublicMovieReadState* state, PixMapHandle* matte) {
  StoredMatte stored;
  const OSErr error =
      state->headerVersion == olderFormat ? readOlderMatte(state, &stored) : readCurrentMatte(state, &stored);
  // No picture means no matte, which is no error, and the caller's matte stays.
  if (error != noErr || !Handle{stored.data}) return error;
  if (!isWhole(stored)) return badMovieAtom;
  PixMapHandle read = nullptr;
  const OSErr result = DeCompressMatte_priv(
      &read, reinterpret_cast<ImageDescriptionHandle>(Handle{stored.description}), stored.data);
  DisposeMatte_priv(*matte);
  *matte = read;
  return result;
}

// Writes what readCurrentMatte expects: a zero word for version and flags, the description
// beginning with its size, then as many bytes of the picture as its dataSize says.
OSErr PutClipMatteAtom_priv(PublicMovieWriteState* state, PixMapHandle matte, OSType type) {
  ImageDescriptionHandle description = nullptr;
  Handle data = nullptr;
  const OSErr error = CompressMatte_priv(matte, &description, &data);
  const OwnedHandle ownedDescription(reinterpret_cast<Handle>(description)), ownedData(data);
  // If nothing was compressed and no error was told, no atom is written and the answer is noErr.
  if (error != noErr || !description || !data) return error;
  return putAtom(state, type, [&] {
    OSErr result = putRecord(state, Big<std::uint32_t>(0));
    if (result == noErr) result = PutSizedHandle_priv(state, ownedDescription);
    if (result == noErr) result = PutHandleOfSize_priv(state, data, (*description)->dataSize);
    return result;
  });
}

// Everything in the atom 'clip' that its owner wants. The last child decides what is answered.
struct Clip {
  RgnHandle region = nullptr;
  PixMapHandle matte = nullptr;
  // False for a movie, whose 'cmat' is then passed over like an unknown child.
  bool wantsMatte = false;
  OSErr result = noErr;
};

OSErr readClip(PublicMovieReadState* state, Clip* clip) {
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  // A remainder too short for another atom head ends the loop and is skipped.
  while (end - state->offset >= sizeof(AtomHead)) {
    const AtomHead child = atomAt(state);
    // A child of size 0 would keep the loop at the same place for ever, and one of 48 bytes with
    // 40 left would lead past the end. What earlier children gave stays in the clip, and the
    // callers take it despite the error.
    if (child.size < sizeof child || child.size > end - state->offset) return badMovieAtom;
    const std::uint32_t next = state->offset + child.size;
    if (child.type == 'crgn') {
      clip->result = readRegion(state, &clip->region);
    } else if (child.type == 'cmat' && clip->wantsMatte) {
      clip->result = readMatte(state, &clip->matte);
    }
    // The next child is found by this one's size, however much its reader used and whether or not
    // it failed. A bad region therefore doesn't keep a matte behind it from being read.
    state->offset = next;
  }
  state->offset = end;
  return clip->result;
}

}  // namespace

OSErr GetMovieClipAtom(PublicMovieReadState* state, Word reading) {
  Clip clip;
  const OSErr error = readClip(state, &clip);
  RgnHandle& region = (*reading.to<MovieReading*>()->movie)->space.clipRgn;
  // The movie's old region is disposed of only when there is a new one to take its place, and the
  // movie then owns that.
  if (region && clip.region) DisposeRgn(region);
  if (clip.region) region = clip.region;
  return error;
}

OSErr GetTrackClipAtom(PublicMovieReadState* state, Word track) {
  Clip clip;
  // Set before the children are read, because a track's older matte lies beside its region.
  clip.wantsMatte = true;
  const OSErr error = readClip(state, &clip);
  auto& space = (*track.to<Track>())->space;
  if (clip.region) space.clipRgn = clip.region;
  if (clip.matte) space.matte = clip.matte;
  return error;
}

OSErr GetTrackMatteAtom(PublicMovieReadState* state, Word refCon) {
  const Track track = refCon.to<Track>();
  // A matte that the track already has, such as one from 'cmat', is kept, and this atom is passed
  // over unread.
  if ((*track)->space.matte) return SkipAtom_priv(state);
  AtomListEntry parts[] = {
      {'kmat', 0,
       [](PublicMovieReadState* from, Word to) { return readMatte(from, &(*to.to<Track>())->space.matte); },
       track}};
  return GetAtomList_priv(state, 1, parts);
}

// Region and matte become two atoms side by side, each left out when its argument is null. The
// matte goes into 'matt', never into 'clip', so GetTrackMatteAtom is what reads it back.
OSErr PutClipAtom_priv(PublicMovieWriteState* state, RgnHandle region, PixMapHandle matte) {
  OSErr error = noErr;
  if (region) {
    // The form for storage is a separate handle that lives only until the atom is written; the
    // caller keeps its region.
    const OwnedHandle storage(KMNewRegionForStorage(region));
    if (!Handle{storage}) return memFullErr;
    error = putAtom(state, 'clip', [&] { return PutHandleSizedAtom_priv(state, storage, 'crgn'); });
  }
  if (error != noErr || !matte) return error;
  return putAtom(state, 'matt', [&] { return PutClipMatteAtom_priv(state, matte, 'kmat'); });
}

/*
 * Keeps a track's references to other tracks as a run of atoms in one handle, ordinarily one atom
 * for each type, holding a list of track IDs that counts from 1. Operations find their atom afresh
 * after a resize, because the block may have moved and older views no longer hold. Setting fills a
 * longer list up with zeroes, and 0 stands for a reference to nothing. Adding, setting and
 * deleting raise the movie's flag and the track's seed; trackRefsChanged_priv later lowers the
 * flag and tells the media handlers once, however many changes there were.
 */
#include "movie/track_references.h"

#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

using TrackID = Big<std::int32_t>;

// One atom of a track's references: a view that holds until the handle changes.
struct References {
  Size offset = 0;  // in the handle
  TrackReferenceAtom* atom = nullptr;

  explicit operator bool() const { return atom != nullptr; }
  std::int32_t count() const {
    // The size counts the header too: a header and 12 bytes make 3 references. atomAt lets no atom
    // through that is shorter than its header, so this cannot go below 0.
    return static_cast<std::int32_t>((atom->size - sizeof(TrackReferenceAtom)) / sizeof(TrackID));
  }
  TrackID& id(std::int32_t index) const { return reinterpret_cast<TrackID*>(atom + 1)[index - 1]; }
};

// The atom at an offset; none at the end, and where what lies there is no sound atom.
References atomAt(Handle handle, Size offset) {
  // No handle counts as no atoms, so the walks need no test of their own for a track without
  // references.
  const Size left = handle ? QRMemGetHandleSize(handle) - offset : 0;
  if (left < static_cast<Size>(sizeof(TrackReferenceAtom))) return {};
  auto* atom = reinterpret_cast<TrackReferenceAtom*>(*handle + offset);
  // A size below the header's could keep next at the same offset for ever, and one beyond what is
  // left would lead out of the block.
  if (atom->size < sizeof(TrackReferenceAtom) || atom->size > static_cast<std::uint64_t>(left)) return {};
  return {offset, atom};
}

References next(Handle handle, const References& references) {
  return atomAt(handle, references.offset + static_cast<Size>(references.atom->size));
}

References find(Track track, OSType type) {
  Handle handle = (*track)->trackReferences;
  References references = atomAt(handle, 0);
  while (references && references.atom->type != type) references = next(handle, references);
  return references;
}

void changedReferencesOf(Track track) {
  noteReferencesChanged((*track)->movie);
  BumpTrackSeed_priv(track);
}

// isTrack is asked rather than isValid, so a handle that is no track becomes 0 without an error
// being recorded.
std::int32_t idOf(Track track) { return isTrack(track) ? (*track)->trackID : 0; }

// Puts zeroes into a handle.
OSErr insertZeroes(Handle handle, Size offset, wide count) {
  const Size size = QRMemGetHandleSize(handle);
  if (size + count > INT32_MAX) return memFullErr;
  const OSErr error = QRMemSetHandleSize(handle, static_cast<Size>(size + count));
  if (error != noErr) return error;
  // The handle is read again, as the resize may have moved its block. With 20 bytes, offset 12 and
  // count 8, the last 8 bytes go from 12 to 20 and the gap at 12 is cleared.
  std::memmove(*handle + offset + count, *handle + offset, static_cast<std::size_t>(size - offset));
  std::memset(*handle + offset, 0, static_cast<std::size_t>(count));
  return noErr;
}

// Where a new atom goes: behind the last sound one.
Size endOfAtoms(Handle handle) {
  Size end = 0;
  for (References references = atomAt(handle, 0); references; references = next(handle, references)) {
    end = references.offset + static_cast<Size>(references.atom->size);
  }
  return end;
}

// Makes the list of a type at least this long, with references to nothing.
OSErr extend(Track track, OSType type, std::int32_t count) {
  OSErr error = noErr;
  if (!(*track)->trackReferences) (*track)->trackReferences = QRMemNewHandle(0, &error);
  Handle handle = (*track)->trackReferences;
  if (!handle) return error;
  const References references = find(track, type);
  if (!references) {
    const Size end = endOfAtoms(handle);
    const wide size = sizeof(TrackReferenceAtom) + wide{count} * static_cast<wide>(sizeof(TrackID));
    error = insertZeroes(handle, end, size);
    if (error != noErr) return error;
    auto* atom = reinterpret_cast<TrackReferenceAtom*>(*handle + end);
    atom->size = static_cast<std::uint32_t>(size);
    atom->type = type;
    return noErr;
  }
  const std::uint32_t size = references.atom->size;
  // A list is not shortened here. With 2 references and a count of 5, 3 are missing and 12 bytes
  // go in right behind the atom.
  const wide missing = wide{count} - references.count();
  if (missing <= 0) return noErr;
  const wide added = missing * static_cast<wide>(sizeof(TrackID));
  error = insertZeroes(handle, references.offset + static_cast<Size>(size), added);
  // Looked up again since the insertion may have moved the block. The size grows only once the
  // room is there, or the atom would swallow what follows it.
  if (error == noErr) find(track, type).atom->size = static_cast<std::uint32_t>(size + added);
  return error;
}

}  // namespace

OSErr AddTrackReference_priv(Track track, Track referred, OSType type, std::int32_t* index) {
  if (!isValid(track)) return invalidTrack;
  if (type == 0) return recorded(paramErr);
  const References references = find(track, type);
  // Nothing looks for the same track in the list, so it may be added twice.
  const std::int32_t place = references ? references.count() + 1 : 1;
  const OSErr error = SetTrackReference_priv(track, referred, type, place);
  if (error == noErr && index) *index = place;
  return error;
}

// An index beyond the list is allowed: setting place 5 in a list of 2 leaves 3 and 4 referring to
// nothing. A referred track that is none stores 0, which empties a place without moving the
// others.
OSErr SetTrackReference_priv(Track track, Track referred, OSType type, std::int32_t index) {
  if (!isValid(track)) return invalidTrack;
  if (type == 0 || index < 1) return recorded(paramErr);
  const OSErr error = extend(track, type, index);
  if (error != noErr) return recorded(error);
  find(track, type).id(index) = idOf(referred);
  changedReferencesOf(track);
  return noErr;
}

OSErr DeleteTrackReference_priv(Track track, OSType type, std::int32_t index) {
  if (!isValid(track)) return invalidTrack;
  const References references = type != 0 ? find(track, type) : References{};
  if (!references || index < 1 || index > references.count()) return recorded(paramErr);
  // The size is written while the view still holds, before the bytes are taken out. Later
  // references move down: deleting 2 of 3 makes the third the second. An atom that loses its last
  // reference stays, with a count of 0.
  references.atom->size = references.atom->size - sizeof(TrackID);
  const auto at = reinterpret_cast<char*>(&references.id(index)) - *(*track)->trackReferences;
  QRMemMunger((*track)->trackReferences, static_cast<Size>(at), nullptr, sizeof(TrackID), "", 0);
  changedReferencesOf(track);
  return noErr;
}

Track GetTrackReference_priv(Track track, OSType type, std::int32_t index) {
  if (!isValid(track) || !(*track)->trackReferences) return nullptr;
  if (type == 0 || index == 0) {
    RSetMoviesError_priv(paramErr);
    return nullptr;
  }
  const References references = find(track, type);
  // An index outside the list or an empty place gives NULL without an error being recorded here.
  if (!references || index < 1 || index > references.count() || references.id(index) == 0) return nullptr;
  return PrivateGetMovieTrack_priv((*track)->movie, references.id(index));
}

std::int32_t GetTrackReferenceCount_priv(Track track, OSType type) {
  if (!isValid(track)) return 0;
  if (type == 0) RSetMoviesError_priv(paramErr);
  const References references = type != 0 ? find(track, type) : References{};
  return references ? references.count() : 0;
}

// Steps through the types: 0 asks for the first, and each answer is handed in again for the next
// until 0 comes back. The walk resumes at the first atom of the type, so it counts on one atom for
// each type, as joinEqualTypes arranges.
OSType GetNextTrackReferenceType_priv(Track track, OSType type) {
  if (!isValid(track)) return 0;
  Handle handle = (*track)->trackReferences;
  References references = type == 0 ? atomAt(handle, 0) : find(track, type);
  if (type != 0 && references) references = next(handle, references);
  return references ? OSType{references.atom->type} : 0;
}

OSErr GetTrackIndReferenced_priv(Track track, OSType type, std::int32_t index, Track* referring,
                                 OSType* referenceType, std::int32_t* referenceIndex) {
  if (referring) *referring = nullptr;
  if (referenceType) *referenceType = 0;
  if (referenceIndex) *referenceIndex = 0;
  if (!isValid(track)) return invalidTrack;
  Movie movie = (*track)->movie;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track other = (*movie)->tracks[i];
    if (other == track) continue;
    Handle handle = (*other)->trackReferences;
    for (References references = atomAt(handle, 0); references; references = next(handle, references)) {
      if (type != 0 && references.atom->type != type) continue;
      for (std::int32_t place = 1; place <= references.count(); ++place) {
        // The index counts down only at a match, by the short circuit: with 2 asked for, the first
        // match leaves 1 and the second reaches 0.
        if (references.id(place) != (*track)->trackID || --index != 0) continue;
        if (referring) *referring = other;
        if (referenceType) *referenceType = references.atom->type;
        if (referenceIndex) *referenceIndex = place;
        return noErr;
      }
    }
  }
  return recorded(noTrackReference);
}

// Joins atoms of one type at the place of the first, keeping the order: A(1, 2), B(3), A(4)
// becomes A(1, 2, 4), B(3). When no type comes twice the handle stays untouched.
void joinEqualTypes(Handle handle) {
  std::vector<std::pair<OSType, std::vector<TrackID>>> lists;
  std::unordered_map<OSType, std::size_t> places;
  std::size_t count = 0;
  for (References references = atomAt(handle, 0); references;
       references = next(handle, references), ++count) {
    const OSType type = references.atom->type;
    const auto [place, isNew] = places.try_emplace(type, lists.size());
    if (isNew) lists.emplace_back(type, std::vector<TrackID>());
    std::vector<TrackID>& list = lists[place->second].second;
    list.insert(list.end(), &references.id(1), &references.id(1) + references.count());
  }
  if (lists.size() == count) return;
  // The IDs are copies by now, so the block can be written over from its start. The result fits,
  // as each atom joined to another saves a header.
  char* end = *handle;
  for (const auto& [type, list] : lists) {
    const std::size_t size = list.size() * sizeof(TrackID);
    const TrackReferenceAtom atom{static_cast<std::uint32_t>(sizeof atom + size), type};
    std::memcpy(end, &atom, sizeof atom);
    std::memcpy(end + sizeof atom, list.data(), size);
    end += sizeof atom + size;
  }
  QRMemSetHandleSize(handle, static_cast<Size>(end - *handle));
}

// Writes 0 instead of removing the place, so that the other references keep their index. Left
// alone, the ID could lead to a newer track once takeTrackID hands out free numbers again.
void forgetReferencedTrack(Track track, std::int32_t trackID) {
  Handle handle = (*track)->trackReferences;
  for (References references = atomAt(handle, 0); references; references = next(handle, references)) {
    for (std::int32_t place = 1; place <= references.count(); ++place) {
      if (references.id(place) == trackID) references.id(place) = 0;
    }
  }
}

void noteReferencesChanged(Movie movie) { (*movie)->tasking.referencesChanged = true; }

void trackRefsChanged_priv(Movie movie) {
  // The flag goes down before the handlers are told, so a change that one of them makes meanwhile
  // is told the next time.
  if (!isValid(movie) || (*movie)->disposing || !(*movie)->tasking.referencesChanged) return;
  (*movie)->tasking.referencesChanged = false;
  dropError("the handlers are only told", ForEachMedia_priv(
                                              movie,
                                              [](Media media, Word) {
                                                if (ComponentInstance handler = (*media)->handler)
                                                  MediaReferencesChanged(handler);
                                                return OSErr{noErr};
                                              },
                                              nullptr));
}

// The atom 'prfl': numbers under pairs of codes, which say what a player must be able to do.
#include <algorithm>
#include <cstddef>

#include "host/memory.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/error_numbers.h"
#include "metadata/user_data.h"
#include "movie/movie_properties.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

// The top byte of versionFlags is the version, and readEntries takes only version 0.
struct ProfileHead {
  Big<std::uint32_t> versionFlags;
  Big<std::int32_t> count;
};
// Sixteen bytes as stored. The reserved number is ignored when reading and written as 0.
struct ProfileEntry {
  Big<std::uint32_t> reserved;
  Big<OSType> first, second;
  Big<std::int32_t> value;
};

// Success is judged by looking the key up afterwards, which covers a key or number that could not
// be made as well as an insertion that failed. A pair that an earlier entry already brought in
// therefore passes too.
bool addEntry(MRMutableDictionaryRef dictionary, const ProfileEntry& entry) {
  const std::int32_t number = entry.value;
  const Owned<MRNumberRef> key(KMCreateNumericKeyForOSTypePair_priv(entry.first, entry.second));
  const Owned<MRNumberRef> value(MRNumberCreate(nullptr, kMRNumberSInt32, &number));
  if (key && value) MRDictionaryAddValue(dictionary, key, value);
  return key && MRDictionaryGetValue(dictionary, key);
}

// The caller owns the dictionary. An empty profile is NULL.
OSErr readEntries(PublicMovieReadState* state, MRDictionaryRef* profile) {
  *profile = nullptr;
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  const std::uint32_t size = end - state->offset;
  if (size < sizeof(ProfileHead)) return badMovieAtom;
  // The head and the entries are used in place, so the buffer must not move while the dictionary
  // and its numbers are allocated.
  const HandleLock lock(state->buffer);
  const auto head = reinterpret_cast<const ProfileHead*>(*state->buffer + state->offset);
  const std::int32_t count = head->count;
  // Dividing the space, instead of multiplying the count, cannot overflow. An atom of 48 bytes has
  // 40 behind its head; less the 8 of ProfileHead, that is room for 2 entries.
  const std::uint32_t room = (size - std::uint32_t{sizeof *head}) / sizeof(ProfileEntry);
  // A negative count is refused before the cast would make it a huge one.
  if (head->versionFlags >> 24 != 0 || count < 0 || static_cast<std::uint32_t>(count) > room)
    return badMovieAtom;
  // Bytes behind the counted entries are skipped, and from here on the state is past the atom even
  // if memory runs out.
  state->offset = end;
  if (count == 0) return noErr;
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, count, &kMRObjectElements, &kMRObjectElements));
  const auto entries = reinterpret_cast<const ProfileEntry*>(head + 1);
  // Stops at the first entry that fails; a partial dictionary is then dropped instead of being
  // given to the caller.
  const bool isComplete = dictionary && std::all_of(entries, entries + count, [&](const ProfileEntry& entry) {
                            return addEntry(dictionary, entry);
                          });
  if (!isComplete) return memFullErr;
  *profile = dictionary.give();
  return noErr;
}

// Without a profile the setter is not called, so an atom with a count of 0 changes nothing in the
// owner.
template <typename Owner>
OSErr readProfile(PublicMovieReadState* state, Owner owner, OSErr (*setProfile)(Owner, MRTypeRef)) {
  MRDictionaryRef dictionary = nullptr;
  const OSErr error = readEntries(state, &dictionary);
  if (error != noErr || !dictionary) return error;
  // Releases the dictionary on return, whatever the setter says.
  const Owned<MRDictionaryRef> profile(dictionary);
  return setProfile(owner, dictionary);
}

// What putEntry carries from one pair to the next. After the first error the remaining pairs are
// still visited, but do nothing.
struct ProfileWriting {
  PublicMovieWriteState* state;
  std::uint32_t count;
  OSErr error;
};

// What is no number under a pair of codes is left out.
void putEntry(const void* keyObject, const void* valueObject, void* context) {
  auto& writing = *static_cast<ProfileWriting*>(context);
  const auto key = static_cast<MRNumberRef>(keyObject), value = static_cast<MRNumberRef>(valueObject);
  OSType first = 0, second = 0;
  std::int32_t number = 0;
  // Both types are checked before either object is used as a number, since the casts above prove
  // nothing. A code of 0 counts as no code.
  if (writing.error != noErr || MRGetTypeID(key) != MRNumberGetTypeID() ||
      MRGetTypeID(value) != MRNumberGetTypeID() ||
      !KMGetOSTypePairFromNumericKey_priv(key, &first, &second) || first == 0 || second == 0 ||
      !MRNumberGetValue(value, kMRNumberSInt32, &number)) {
    return;
  }
  writing.error = putRecord(writing.state, ProfileEntry{0, first, second, number});
  writing.count += writing.error == noErr;
}

// How many pairs qualify is known only after all were visited, so the head goes out with a count
// of 0 and is patched. Of three pairs, one with a string as its value, two records are written and
// the count becomes 2.
OSErr putEntries(PublicMovieWriteState* state, MRDictionaryRef profile) {
  return putAtom(state, 'prfl', [&] {
    // Taken before the head is put, so that the count can be found again 4 bytes behind this
    // place.
    const std::uint32_t start = state->base + state->offset;
    ProfileWriting writing{state, 0, putRecord(state, ProfileHead{0, 0})};
    if (writing.error == noErr) MRDictionaryApply(profile, putEntry, &writing);
    if (writing.error != noErr) return writing.error;
    return state->patchLong(state, start + offsetof(ProfileHead, count), writing.count);
  });
}

template <typename Owner>
OSErr writeProfile(PublicMovieWriteState* state, Owner owner, OSErr (*copyProfile)(Owner, MRTypeRef*)) {
  MRTypeRef profile = nullptr;
  const OSErr error = copyProfile(owner, &profile);
  // Owned before the checks, so each way out releases it.
  const Owned<MRTypeRef> owned(profile);
  const bool isProfile = profile && MRGetTypeID(profile) == MRDictionaryGetTypeID();
  // A missing profile, or an object that is no dictionary, writes no atom and is no error.
  if (error != noErr || !isProfile) return error;
  return putEntries(state, static_cast<MRDictionaryRef>(profile));
}

}  // namespace

// The Word is the MovieReading here, but the track itself in the call for tracks.
OSErr GetMovieProfileAtom(PublicMovieReadState* state, Word reading) {
  return readProfile(state, reading.to<MovieReading*>()->movie, KMSetMovieProfileInformation_priv);
}
OSErr GetTrackProfileAtom(PublicMovieReadState* state, Word track) {
  return readProfile(state, track.to<Track>(), KMSetTrackProfileInformation_priv);
}
OSErr PutMovieProfileAtom(PublicMovieWriteState* state, Movie movie) {
  return writeProfile(state, movie, KMCopyMovieProfileInformation_priv);
}
OSErr PutTrackProfileAtom(PublicMovieWriteState* state, Track track) {
  return writeProfile(state, track, KMCopyTrackProfileInformation_priv);
}

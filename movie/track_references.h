// References between tracks inside the library. The calls that clients have too are described in
// kinemo/track_references.h.
#pragma once

#include "kinemo/types.h"

// One type of reference, as it lies in TrackType::trackReferences and in a file: the numbers of the tracks
// follow, 0 for an empty reference.
struct TrackReferenceAtom {
  Big<std::uint32_t> size;
  Big<OSType> type;
};
static_assert(sizeof(TrackReferenceAtom) == 8);

[[nodiscard]] OSErr AddTrackReference_priv(Track track, Track referred, OSType type, std::int32_t* index);
[[nodiscard]] OSErr SetTrackReference_priv(Track track, Track referred, OSType type, std::int32_t index);
[[nodiscard]] OSErr DeleteTrackReference_priv(Track track, OSType type, std::int32_t index);
Track GetTrackReference_priv(Track track, OSType type, std::int32_t index);
std::int32_t GetTrackReferenceCount_priv(Track track, OSType type);
OSType GetNextTrackReferenceType_priv(Track track, OSType type);
[[nodiscard]] OSErr GetTrackIndReferenced_priv(Track track, OSType type, std::int32_t index, Track* referring,
                                               OSType* referenceType, std::int32_t* referenceIndex);

// Calls `action(type, index)` for each reference of a track, as long as it answers true.
template <typename Action>
bool forEachReference(Track track, Action action) {
  for (OSType type = 0; (type = GetNextTrackReferenceType_priv(track, type)) != 0;) {
    const std::int32_t count = GetTrackReferenceCount_priv(track, type);
    for (std::int32_t index = 1; index <= count; ++index) {
      if (!action(type, index)) return false;
    }
  }
  return true;
}

// What a file has as references, where some programs write a type more than once: each gets one list.
void joinEqualTypes(Handle references);

// Empties every reference of the track to the track of this number.
void forgetReferencedTrack(Track track, std::int32_t trackID);

// References, or the set of tracks, have changed. All media hear of it with the next task, once ...
void noteReferencesChanged(Movie movie);
// ... or now, if there is anything to tell.
void trackRefsChanged_priv(Movie movie);

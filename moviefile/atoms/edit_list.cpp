// The atom 'edts' holds at most 'elst': which part of the media the track plays, and when.
#include <span>
#include <vector>

#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

struct EditListHead {
  Big<std::uint32_t> versionFlags, count;
};
struct StoredEdit {
  Big<TimeValue> trackDuration;
  Big<std::uint32_t> mediaTime;
  Big<Fixed> mediaRate;
};
constexpr std::uint32_t playsNothing = 0xFFFFFFFF;

OSErr readEditList(PublicMovieReadState* state, Word refCon) {
  const Track track = refCon.to<Track>();
  std::uint32_t end = 0;
  OSErr error = SubLeafAtom_priv(state, &end);
  if (error != noErr) return error;
  if (end - state->offset < sizeof(EditListHead)) return badMovieAtom;
  const HandleLock lock(state->buffer);
  const auto head = reinterpret_cast<const EditListHead*>(*state->buffer + state->offset);
  const std::uint32_t count = head->count;
  const std::uint32_t room = (end - state->offset - std::uint32_t{sizeof *head}) / sizeof(StoredEdit);
  if (head->versionFlags >> 24 != 0 || count > room) return badMovieAtom;
  // The list begins with a place that editing uses.
  constexpr Size sizeInMemory{sizeof(TrackEditEntry)};
  if (count >= INTPTR_MAX / sizeInMemory) return memFullErr;
  error = QRMemSetHandleSize((*track)->edits.list, sizeInMemory * (static_cast<Size>(count) + 1));
  if (error != noErr) return error;
  (*track)->edits.versionFlags = head->versionFlags;
  TrackEditEntry* next = trackEdits(track);
  for (const StoredEdit& edit : std::span(reinterpret_cast<const StoredEdit*>(head + 1), count)) {
    if (edit.trackDuration < 0) continue;  // a damaged one
    const TimeValue64 mediaTime = edit.mediaTime == playsNothing ? -1 : TimeValue64{edit.mediaTime};
    *next++ = {edit.trackDuration, mediaTime, edit.mediaRate};
  }
  (*track)->edits.count = static_cast<std::int32_t>(next - trackEdits(track));
  state->offset = end;
  return noErr;
}

OSErr PutEditListAtom_priv(PublicMovieWriteState* state, Track track) {
  const auto count = static_cast<std::uint32_t>((*track)->edits.count);
  if (count == 0) return noErr;
  return putAtom(state, 'elst', [&] {
    OSErr error = putRecord(state, EditListHead{(*track)->edits.versionFlags, count});
    for (std::uint32_t i = 0; i < count && error == noErr; ++i) {
      const TrackEditEntry edit = trackEdits(track)[i];
      if (edit.mediaTime >= playsNothing) return OSErr{badDuration};
      const std::uint32_t mediaTime =
          edit.mediaTime < 0 ? playsNothing : static_cast<std::uint32_t>(edit.mediaTime);
      error = putRecord(state, StoredEdit{edit.trackDuration, mediaTime, edit.mediaRate});
    }
    return error;
  });
}

}  // namespace

OSErr GetEditsAtom(PublicMovieReadState* state, Word track) {
  AtomListEntry parts[] = {{'elst', atomIsSingle, readEditList, track}};
  return GetAtomList_priv(state, 1, parts);
}
OSErr PutEditsAtom_priv(PublicMovieWriteState* state, Track track) {
  return putAtom(state, 'edts', [&] { return PutEditListAtom_priv(state, track); });
}

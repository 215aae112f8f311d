// The atom 'edts' holds at most 'elst': which part of the media the track plays, and when.
#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "host/fixed.h"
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
// In seconds. Who begins at the very end of a media shows its last pictures again.
constexpr TimeValue64 wellBehindEnd = 10;

// In version 1. That is only for media that count beyond 31 bits, as pictures of seven hours do in 90,000ths of a second,
// since not every program reads it. In version 0 others take such a time for a negative one.
struct LongStoredEdit {
  Big<TimeValue64> trackDuration, mediaTime;
  Big<Fixed> mediaRate;
};
constexpr std::uint32_t allFlags = 0xFFFFFF, longVersion = 1 << 24;

TimeValue64 mediaTimeOf(const StoredEdit& edit) {
  return edit.mediaTime == playsNothing ? -1 : TimeValue64{edit.mediaTime};
}
TimeValue64 mediaTimeOf(const LongStoredEdit& edit) { return std::max<TimeValue64>(edit.mediaTime, -1); }

// Puts those that a stored list has behind the one that editing uses.
template <typename Edit>
OSErr takeEdits(Track track, const EditListHead& head, std::size_t room) {
  const std::uint32_t count = head.count;
  if (count > room / sizeof(Edit)) return badMovieAtom;
  constexpr Size sizeInMemory{sizeof(TrackEditEntry)};
  if (count >= INTPTR_MAX / sizeInMemory) return memFullErr;
  const OSErr error = QRMemSetHandleSize((*track)->edits.list, sizeInMemory * (static_cast<Size>(count) + 1));
  if (error != noErr) return error;
  (*track)->edits.versionFlags = head.versionFlags & allFlags;
  TrackEditEntry* next = trackEdits(track);
  constexpr TimeValue64 lastTime = INT32_MAX;
  TimeValue end = 0;
  for (const Edit& edit : std::span(reinterpret_cast<const Edit*>(&head + 1), count)) {
    const TimeValue64 duration = edit.trackDuration;
    if (duration < 0 || duration > INT32_MAX) continue;  // a damaged one
    const TimeValue start = std::exchange(end, static_cast<TimeValue>(std::min(end + duration, lastTime)));
    *next++ = {end - start, mediaTimeOf(edit), edit.mediaRate};
  }
  // Nothing plays there, so nobody is to find it.
  if (next - trackEdits(track) > 1 && next[-1].trackDuration == 0 && next[-1].mediaTime >= 0) --next;
  (*track)->edits.count = static_cast<std::int32_t>(next - trackEdits(track));
  return noErr;
}

OSErr readEditList(PublicMovieReadState* state, Word refCon) {
  const Track track = refCon.to<Track>();
  std::uint32_t end = 0;
  OSErr error = SubLeafAtom_priv(state, &end);
  if (error != noErr) return error;
  if (end - state->offset < sizeof(EditListHead)) return badMovieAtom;
  const HandleLock lock(state->buffer);
  const auto head = reinterpret_cast<const EditListHead*>(*state->buffer + state->offset);
  const std::size_t room = end - state->offset - sizeof *head;
  const std::uint32_t version = head->versionFlags & ~allFlags;
  if (version != 0 && version != longVersion) return badMovieAtom;
  error = version == 0 ? takeEdits<StoredEdit>(track, *head, room)
                       : takeEdits<LongStoredEdit>(track, *head, room);
  if (error != noErr) return error;
  state->offset = end;
  return noErr;
}

// Some programs stop halfway where several edits play, unless one without a length lies behind them, which plays nothing.
// Behind a title it would take that one's length.
bool needsEditWithoutLength(std::span<const TrackEditEntry> edits, Media media) {
  const OSType type = media ? (*media)->mediaType : 0;
  return (type == 'vide' || type == 'soun') &&
         std::ranges::count_if(edits, [](const TrackEditEntry& edit) { return edit.mediaTime >= 0; }) > 1;
}

OSErr PutEditListAtom_priv(PublicMovieWriteState* state, Track track) {
  const TrackEditEntry* const first = trackEdits(track);
  std::vector<TrackEditEntry> edits(first, first + (*track)->edits.count);
  if (edits.empty()) return noErr;
  const Media media = (*track)->media;
  if (needsEditWithoutLength(edits, media))
    edits.push_back({0, (*media)->displayEndTime + wellBehindEnd * (*media)->timeScale, fixedOne});
  const bool areLong =
      std::ranges::any_of(edits, [](const TrackEditEntry& edit) { return edit.mediaTime > INT32_MAX; });
  return putAtom(state, 'elst', [&] {
    const std::uint32_t versionFlags = (*track)->edits.versionFlags | (areLong ? longVersion : 0);
    OSErr error = putRecord(state, EditListHead{versionFlags, static_cast<std::uint32_t>(edits.size())});
    for (const TrackEditEntry& edit : edits) {
      if (error != noErr) break;
      // Without a media time all bits are set.
      const auto mediaTime = std::max<TimeValue64>(edit.mediaTime, -1);
      error = areLong ? putRecord(state, LongStoredEdit{edit.trackDuration, mediaTime, edit.mediaRate})
                      : putRecord(state, StoredEdit{edit.trackDuration, static_cast<std::uint32_t>(mediaTime),
                                                    edit.mediaRate});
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

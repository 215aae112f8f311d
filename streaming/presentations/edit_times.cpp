/*
 * Turns an edit list, which gives only durations and media times, into entries with a start and an
 * end in both presentation and stream time, and answers questions about them.
 * KMSEditListToSCEditList builds the list by adding up durations, and the later lookups work on
 * its entries. Both kinds of list are read through entriesOf, which limits the count to what the
 * handle can hold. Times must be in the scale of the edit list, since nothing here converts them.
 */
#include "streaming/presentations/edit_times.h"

#include <algorithm>
#include <span>

#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"

namespace {

// What a handle holds of a list, whatever its count says.
template <typename List, typename Entry>
std::span<Entry> entriesOf(Handle handle, Entry (List::*entries)[1]) {
  // The record declares one entry, so the head is what remains without it. With a head of 4 bytes
  // and entries of 40, a handle of 84 bytes has room for 2: a count of 5 gives 2, a negative one
  // gives 0. The span points into the handle, so it must not be used after a resize.
  constexpr Size head = sizeof(List) - sizeof(Entry);
  const Size size = handle ? QRMemGetHandleSize(handle) : 0;
  if (size < head) return {};
  List* const list = reinterpret_cast<List*>(*handle);
  const Size room = (size - head) / static_cast<Size>(sizeof(Entry));
  return {list->*entries, static_cast<std::size_t>(std::clamp<Size>(list->count, 0, room))};
}
auto editsOf(Handle list) { return entriesOf(list, &KMSEditList::edits); }
auto entriesOf(Handle list) { return entriesOf(list, &KMSSCEditList::entries); }

}  // namespace

// A NULL or empty list passes, as it has no edit with another rate.
OSErr KMSEditListCheckForOddRates(Handle editList) {
  for (const KMSEdit& edit : editsOf(editList)) {
    if (edit.rate != fixedOne) return unknownStreamData;
  }
  return noErr;
}
bool KMSIsEmptyEdit(Handle editList, std::int32_t index) {
  const auto edits = editsOf(editList);
  // A media time of -1 marks an edit without media. An index outside the list gives false.
  return index >= 0 && static_cast<std::size_t>(index) < edits.size() &&
         edits[static_cast<std::size_t>(index)].mediaTime == -1;
}
bool KMSIsSCEmptyEdit(const KMSSCEditEntry* entry) { return entry->flags & KMSSCEditEntry::isEmpty; }

OSErr KMSEditListToSCEditList(Handle editList, Handle* list) {
  const auto edits = editsOf(editList);
  OSErr error = noErr;
  *list = QRMemNewHandleClear(static_cast<Size>(4 + edits.size() * sizeof(KMSSCEditEntry)), &error);
  if (!*list) return error;
  KMSSCEditList* const made = reinterpret_cast<KMSSCEditList*>(**list);
  made->count = static_cast<std::int32_t>(edits.size());
  // Each edit begins where the one before it ends: durations 600 and 300 become 0 to 600 and 600
  // to 900.
  std::int64_t time = 0;
  for (std::size_t i = 0; i < edits.size(); ++i) {
    KMSEditToSCEdit(&edits[i], &time, &made->entries[i]);
    // KMSEditToSCEdit has just written rate 1, so the edit's own rate must be set after it.
    made->entries[i].rate = edits[i].rate;
    time = made->entries[i].presentationEnd;
  }
  return noErr;
}

void KMSEditToSCEdit(const KMSEdit* edit, const std::int64_t* presentationStart, KMSSCEditEntry* entry) {
  const auto behind = [&](std::int64_t start) {
    std::int64_t end = 0;
    // An end beyond 64 bits stays at the greatest time instead of wrapping round to a negative
    // one.
    return __builtin_add_overflow(start, edit->duration, &end) ? INT64_MAX : end;
  };
  *entry = {*presentationStart, behind(*presentationStart),
            edit->mediaTime,    behind(edit->mediaTime),
            fixedOne,           edit->mediaTime == -1 ? KMSSCEditEntry::isEmpty : 0};
}

void KMSPresToStreamTimeWithSCEntry(const std::int64_t* time, const KMSSCEditEntry* entry,
                                    std::int64_t* streamTime, std::int64_t* streamEnd,
                                    KMSEditLocation* location) {
  KMSEditLocation place = kmsInEdit;
  // With an entry from 600 to 900 whose stream part is 1000 to 1300, time 700 gives 1100. Time 500
  // gives the start, 1000, and both keep 1300 as the end.
  std::int64_t found = *time - entry->presentationStart + entry->streamStart, end = entry->streamEnd;
  if (*time < entry->presentationStart) {
    place = kmsBeforeEdit;
    found = entry->streamStart;
  } else if (*time >= entry->presentationEnd) {
    place = kmsAfterEdit;
    found = end = 0;
  }
  if (streamTime) *streamTime = found;
  if (streamEnd) *streamEnd = end;
  if (location) *location = place;
}

KMSEditLocation KMSGetEditLocationWithSCEntry(const KMSSCEditEntry* entry, const std::int64_t* time,
                                              std::uint32_t tolerance) {
  if (*time > entry->presentationStart) return *time < entry->presentationEnd ? kmsInEdit : kmsAfterEdit;
  const auto missing =
      static_cast<std::uint64_t>(entry->presentationStart) - static_cast<std::uint64_t>(*time);
  return tolerance != 0 && missing <= tolerance ? kmsJustBeforeEdit : kmsBeforeEdit;
}

std::int32_t KMSFindEditIndexOfNextPlayTime(Handle list, const std::int64_t* time) {
  const auto entries = entriesOf(list);
  const auto found = std::find_if(entries.begin(), entries.end(), [&](const KMSSCEditEntry& entry) {
    // Testing the end alone also finds entries that have yet to begin. If 0 to 600 is empty and
    // 600 to 900 is not, time 100 gives index 1.
    return entry.presentationEnd > *time && !KMSIsSCEmptyEdit(&entry);
  });
  return found == entries.end() ? -1 : static_cast<std::int32_t>(found - entries.begin());
}

std::int32_t KMSFindNextNonEmptyEditIndex(Handle list, std::int32_t index) {
  const auto entries = entriesOf(list);
  // An index of -1 searches from the first entry; anything lower finds nothing.
  for (std::size_t next = static_cast<std::size_t>(index + 1); index >= -1 && next < entries.size(); ++next) {
    if (!KMSIsSCEmptyEdit(&entries[next])) return static_cast<std::int32_t>(next);
  }
  return -1;
}

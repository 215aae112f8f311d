// Where the time of a presentation lies in its stream, by the presentation's edit list.
#pragma once

#include "kinemo/presentations.h"

// An edit in both times, in the scale of the edit list. A list of them lies in a handle like KMSEditList.
#pragma pack(push, 4)
struct KMSSCEditEntry {
  static constexpr std::uint32_t isEmpty = 1;
  std::int64_t presentationStart, presentationEnd, streamStart, streamEnd;
  Fixed rate;
  std::uint32_t flags;
};
struct KMSSCEditList {
  std::int32_t count;
  KMSSCEditEntry entries[1];
};
#pragma pack(pop)
static_assert(sizeof(KMSSCEditEntry) == 40);

// unknownStreamData when an edit plays at another rate than 1.
[[nodiscard]] OSErr KMSEditListCheckForOddRates(Handle editList);
bool KMSIsEmptyEdit(Handle editList, std::int32_t index);
bool KMSIsSCEmptyEdit(const KMSSCEditEntry* entry);

[[nodiscard]] OSErr KMSEditListToSCEditList(Handle editList, Handle* list);
// One entry, at rate 1.
void KMSEditToSCEdit(const KMSEdit* edit, const std::int64_t* presentationStart, KMSSCEditEntry* entry);

enum KMSEditLocation : std::int32_t {
  kmsBeforeEdit = 1,
  kmsJustBeforeEdit = 2,  // within the tolerance
  kmsInEdit = 3,
  kmsAfterEdit = 4
};
// The outputs may be NULL. Behind the entry both times are 0.
void KMSPresToStreamTimeWithSCEntry(const std::int64_t* time, const KMSSCEditEntry* entry,
                                    std::int64_t* streamTime, std::int64_t* streamEnd,
                                    KMSEditLocation* location);
KMSEditLocation KMSGetEditLocationWithSCEntry(const KMSSCEditEntry* entry, const std::int64_t* time,
                                              std::uint32_t tolerance);

// The entry that plays at this time or after it, or after another entry; -1 when there is none.
std::int32_t KMSFindEditIndexOfNextPlayTime(Handle list, const std::int64_t* time);
std::int32_t KMSFindNextNonEmptyEditIndex(Handle list, std::int32_t index);

#include "metadata/metadata.h"

#include "host/memory.h"
#include "kinemo/types.h"
#include "metadata/user_data.h"
#include "movie/records.h"
#include "pending/metadata.h"

OSErr DisposeUserData_priv(UserData userData) {
  return QRMemDisposeHandle(reinterpret_cast<Handle>(userData));
}

OSErr KMCopyMovieMetaData_priv(Movie, KMMetaDataContext* metaData) {
  *metaData = nullptr;
  return 0;
}
OSErr KMCopyTrackMetaData_priv(Track, KMMetaDataContext* metaData) {
  *metaData = nullptr;
  return 0;
}
OSErr KMMetaDataGetNextItem_priv(KMMetaDataContext, OSType, KMMetaDataItem, OSType, const void*,
                                 std::uint32_t, KMMetaDataItem*) {
  return noSuchMetaDataItem;
}
OSErr KMMetaDataCopyItemValueAsMRType_priv(KMMetaDataContext, const KMMetaDataItem*, MRTypeRef*) {
  return noSuchMetaDataItem;
}

std::vector<PendingUserData> pendingUserData;

namespace {
const PendingUserData* find(UserData list, OSType type, std::int32_t index) {
  for (const PendingUserData& item : pendingUserData) {
    if (item.list == list && item.type == type && --index == 0) return &item;
  }
  return nullptr;
}
}  // namespace

std::int16_t CountUserDataType_priv(UserData list, OSType type) {
  std::int16_t count = 0;
  while (find(list, type, count + 1)) ++count;
  return count;
}
OSErr PrivateGetUserDataItem_priv(UserData list, void* item, Size size, OSType type, std::int32_t index) {
  const PendingUserData* found = find(list, type, index);
  if (!found) return noSuchUserData;
  if (static_cast<Size>(found->bytes.size()) != size) return -50;
  found->bytes.copy(static_cast<char*>(item), found->bytes.size());
  return 0;
}
OSErr PrivateGetUserDataText_priv(UserData list, Handle text, OSType type, std::int32_t index, std::int16_t) {
  const PendingUserData* found = find(list, type, index);
  return found ? QRMemPtrToXHand(found->bytes.data(), text, static_cast<Size>(found->bytes.size()))
               : noSuchUserData;
}
OSErr GetUserDataText_priv(UserData list, Handle text, OSType type, std::int32_t index,
                           std::int16_t language) {
  return PrivateGetUserDataText_priv(list, text, type, index, language);
}
OSErr copyUserDataFor(Movie, Movie from, UserData* copy) {
  auto handle = reinterpret_cast<Handle>((*from)->userData);
  const OSErr error = handle ? QRMemHandToHand(&handle) : OSErr{0};
  *copy = error ? nullptr : reinterpret_cast<UserData>(handle);
  return error;
}
OSErr copyMetaDataTo(Movie, Movie) { return 0; }

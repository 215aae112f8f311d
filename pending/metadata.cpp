#include "metadata/metadata.h"
#include "host/memory.h"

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

/*
 * Behaves as if no movie or track had metadata. The calls that make a context or an atom succeed
 * with null, so callers must test the pointer as well as the error. Looking for items fails with
 * noSuchMetaDataItem, which ends a loop over them at its first step.
 */
#include "metadata/metadata.h"

// No metadata object exists that could differ from the user data.
void KMMetaDataPrivTunaraSyncToUserData(KMMetaDataContext) {}
void KMMetaDataPrivTunaraSyncFromUserData(KMMetaDataContext) {}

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

OSErr copyMetaDataTo(Movie, Movie) { return 0; }
OSErr KMMetaDataNewFromBufferWithOwner_priv(const void*, std::uint32_t, Word, OSType, std::uint32_t,
                                            KMMetaDataContext* metaData) {
  *metaData = nullptr;
  return 0;
}
OSErr metaDataAtom(KMMetaDataContext, Handle* atom) {
  *atom = nullptr;
  return 0;
}

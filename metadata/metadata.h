// What other subsystems call of metadata objects.
#pragma once

#include "kinemo/metadata.h"

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData);
void KMMetaDataRelease_priv(KMMetaDataContext metaData);

// The caller owns a reference to what is answered, and it is made on first use.
OSErr KMCopyMovieMetaData_priv(Movie movie, KMMetaDataContext* metaData);
OSErr KMCopyTrackMetaData_priv(Track track, KMMetaDataContext* metaData);

// The first item of a key behind `previous`. A storage format of 0 stands for all, an empty previous item for
// the beginning. -2177 when there is none.
OSErr KMMetaDataGetNextItem_priv(KMMetaDataContext metaData, OSType storageFormat, KMMetaDataItem previous,
                                 OSType keyFormat, const void* key, std::uint32_t keySize,
                                 KMMetaDataItem* item);
// The caller owns the value.
OSErr KMMetaDataCopyItemValueAsMRType_priv(KMMetaDataContext metaData, const KMMetaDataItem* item,
                                           MRTypeRef* value);

// An object from the bytes of an atom 'meta'; the caller owns it. The owner is a movie, track or media, and
// the kind its tag.
OSErr KMMetaDataNewFromBufferWithOwner_priv(const void* atom, std::uint32_t size, Word owner, OSType kind,
                                            std::uint32_t flags, KMMetaDataContext* metaData);
// The atom 'meta' to be stored, which belongs to the object; NULL when there is nothing to say.
OSErr metaDataAtom(KMMetaDataContext metaData, Handle* atom);

// Gives a movie a copy of another movie's object. Nothing changes after an error.
OSErr copyMetaDataTo(Movie owner, Movie from);

// A movie's object and the item 'meta' of its user data say the same: these store what has changed in the
// object, and let it read the item anew. NULL does nothing.
void KMMetaDataPrivTunaraSyncToUserData(KMMetaDataContext metaData);
void KMMetaDataPrivTunaraSyncFromUserData(KMMetaDataContext metaData);

/*
 * Hands the counting of references to metadata objects over to Mirel.
 */
#include "metadata/metadata.h"

#include "host/mirel/object.h"

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData) { return MRRetain(metaData); }
void KMMetaDataRelease_priv(KMMetaDataContext metaData) { MRRelease(metaData); }

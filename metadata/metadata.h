// What other subsystems call of metadata objects.
#pragma once

#include "kinemo/types.h"

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData);
void KMMetaDataRelease_priv(KMMetaDataContext metaData);

OSErr DisposeUserData_priv(UserData userData);

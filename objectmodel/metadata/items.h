// The items that metadata messages are about.
#pragma once

#include "objectmodel/metadata/requests.h"

std::string readItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType property);
std::string readItemLocale(KMMetaDataContext metaData, KMMetaDataItem item);
OSType readItemCode(KMMetaDataContext metaData, KMMetaDataItem item, OSType property);

// Among items of the same key the user's languages decide, unless a locale is given.
[[nodiscard]] OSErr GetMetaDataItemForKey(KMMetaDataContext metaData, const MetaDataRequest& request,
                                          KMMetaDataItem* item);
[[nodiscard]] OSErr AddMetaDataValue(KMMetaDataContext metaData, const MetaDataRequest& request,
                                     const MetaDataValue& value);
// Adds an item when there is none.
[[nodiscard]] OSErr SetMetaDataValue(KMMetaDataContext metaData, const MetaDataRequest& request,
                                     const MetaDataValue& value);

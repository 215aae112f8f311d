// All metadata at once.
#pragma once

#include "kinemo/messages.h"
#include "metadata/metadata.h"

// Leaves a dictionary in the message: the value under each key, or with the property 'metx' a list of all
// items, with all that is known of them.
[[nodiscard]] OSErr answerWithMetaDataDictionary(OSType property, ComponentMessage message,
                                                 KMMetaDataContext metaData);

// Who hears of changed properties.
#pragma once

#include "host/mirel/dictionary.h"

using KMComponentPropertyListenerCollection = MRMutableDictionaryRef;

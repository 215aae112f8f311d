// Settings of the process that the library runs in.
#pragma once

#include "host/types.h"

OSErr KMGetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                                std::uint32_t* sizeUsed);

// Settings of the process inside the library; described in kinemo/process_properties.h.
#pragma once

#include "kinemo/process_properties.h"

OSErr KMGetProcessPropertyInfo_priv(OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
                                    std::uint32_t* flags);
OSErr KMGetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                                std::uint32_t* sizeUsed);
OSErr KMSetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size, const void* value);
OSErr KMAddProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                        KMProcessPropertyListenerUPP listener, Word refCon);
OSErr KMRemoveProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                           KMProcessPropertyListenerUPP listener, Word refCon);

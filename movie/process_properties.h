// Settings of the process inside the library; described in kinemo/process_properties.h.
#pragma once

#include "kinemo/process_properties.h"

// The result has to be looked at before type, size or flags are used; dropping it draws a compiler
// warning.
[[nodiscard]] OSErr KMGetProcessPropertyInfo_priv(OSType propertyClass, OSType property, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags);
[[nodiscard]] OSErr KMGetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size,
                                              void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMSetProcessProperty_priv(OSType propertyClass, OSType property, std::uint32_t size,
                                              const void* value);
[[nodiscard]] OSErr KMAddProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                                      KMProcessPropertyListenerUPP listener, Word refCon);
// Of the calls here that return an OSErr, only this one may have its result dropped without a
// warning. It takes the same four arguments as the adding call, so whoever adds a listener has to
// keep its refCon until the removal.
OSErr KMRemoveProcessPropertyListener_priv(OSType propertyClass, OSType property,
                                           KMProcessPropertyListenerUPP listener, Word refCon);

// A switch of the class 'kges'.
bool processHas(OSType property);

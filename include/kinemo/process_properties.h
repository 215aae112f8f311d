// Settings of the whole process. A property is named by a class and an identifier, as with movies.
#pragma once

#include "kinemo/callbacks.h"

extern "C" {

// Type, size and flags of a property; any address may be NULL. noSuchProperty for one that does not exist,
// here and below.
OSErr KMGetProcessPropertyInfo(OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
                               std::uint32_t* flags);

// bufferTooSmall when the buffer is too small, paramErr for a property that can only be set. A core object
// that is answered belongs to the caller. `sizeUsed` may be NULL.
OSErr KMGetProcessProperty(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                           std::uint32_t* sizeUsed);

// bufferTooSmall for another size, propertyIsReadOnly for a property that can only be read.
OSErr KMSetProcessProperty(OSType propertyClass, OSType property, std::uint32_t size, const void* value);

// Nobody can listen to these properties: noSuchProperty. Removing a listener answers 0 all the same.
OSErr KMAddProcessPropertyListener(OSType propertyClass, OSType property,
                                   KMProcessPropertyListenerUPP listener, Word refCon);
OSErr KMRemoveProcessPropertyListener(OSType propertyClass, OSType property,
                                      KMProcessPropertyListenerUPP listener, Word refCon);

}  // extern "C"

// What the MIME type of some data tells about it.
#pragma once

#include "host/types.h"

// Selectors: 'moov', it is that of movies of this library; 'dumb', it says nothing about the data. The answer
// is a bool, and its size must be given as 1. noHandlerFound without the component that knows the types; for
// 'moov' the answer counts even then.
[[nodiscard]] OSErr KMGetMIMETypeInfo_priv(const char* type, std::uint16_t length, OSType selector,
                                           void* info, std::uint32_t* infoSize);

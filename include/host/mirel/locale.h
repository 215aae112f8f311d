// Locales: a language and the country whose form of it is meant.
#pragma once

#include "host/mirel/object.h"

extern "C" {

// Any writing of an identifier that MRLocaleCreateCanonicalLocaleIdentifierFromString reads.
MRLocaleRef MRLocaleCreate(MRAllocatorRef allocator, MRStringRef identifier);

// The usual writing of an identifier: "EN-us" gives "en_US".
MRStringRef MRLocaleCreateCanonicalLocaleIdentifierFromString(MRAllocatorRef allocator,
                                                              MRStringRef identifier);

// Keys for MRLocaleGetValue; the values are strings: "en", "US".
extern const MRStringRef kMRLocaleLanguageCode, kMRLocaleCountryCode;

// A part of the locale, or NULL when its identifier does not name it.
MRTypeRef MRLocaleGetValue(MRLocaleRef locale, MRStringRef key);
}

// Strings to and from handles of text. The text has a closing zero ("C string"), or none ("text"), or
// consists of the machine's own UTF-16 units ("characters").
//
// Calls that make a handle answer whether they did; it belongs to the caller. Handles that are read keep
// their state.
#pragma once

#include "host/mirel/mirel.h"

// False also when the string has a character that the encoding lacks; the lossy form puts "?" in its place.
bool KMMRStringGetCStringHandle(MRStringRef string, TextEncoding encoding, Handle* text);
bool KMMRStringGetTextHandle(MRStringRef string, TextEncoding encoding, Handle* text);
bool KMMRStringGetTextHandleLossy(MRStringRef string, TextEncoding encoding, Handle* text);
bool KMMRStringGetTextHandleInternal(MRStringRef string, TextEncoding encoding, std::uint8_t lossByte,
                                     Handle* text);
bool KMMRStringGetCharacterHandle(MRStringRef string, Handle* text);

// The same for a part of the string.
bool KMMRStringGetCStringHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                         TextEncoding encoding, Handle* text);
bool KMMRStringGetTextHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                      TextEncoding encoding, Handle* text);
bool KMMRStringGetCharacterHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                           Handle* text);

// NULL when the text is none in that encoding.
MRStringRef KMMRStringCreateWithCStringHandle(MRAllocatorRef allocator, Handle text, TextEncoding encoding);
MRStringRef KMMRStringCreateWithCharacterHandle(MRAllocatorRef allocator, Handle text);
void KMMRStringAppendCStringHandle(MRMutableStringRef string, Handle text, TextEncoding encoding);

void KMMRArrayReverseValues(MRMutableArrayRef array);
bool KMMRCharacterIsUppercase(UniChar unit);

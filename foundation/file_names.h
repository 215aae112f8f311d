// The extension of a file's name as a four-character code: ".mov" is 'MOV ', "a." four blanks, and 0 stands
// for a name without one and for one that is longer than four characters.
#pragma once

#include "host/mirel/mirel.h"

// File types that say nothing about what is in the file.
extern const OSType gKMGenericFileTypes[6];
bool KMIsGenericFileType(OSType type);

// 0 when the file has a type that says what it is. Always answers 0.
[[nodiscard]] OSErr KMGetFileNameExtensionMRString(MRStringRef name, OSType fileType, OSType* extension);

// The code of an extension that stands in the name from its "." on, and where that is. Without an extension
// the place is the end of the name.
OSType KMExtractFileNameExtensionMRStringRange(MRStringRef name, MRIndex location, MRIndex length);
MRRange KMParseFileNameExtensionMRString(MRStringRef name);

// Puts another extension in the place of this one (location -1: behind the name) and answers its place. 0
// takes the extension away. A name that would get longer than the limit stays as it was.
MRRange KMUpdateFileNameExtensionMRString(MRMutableStringRef name, MRIndex location, MRIndex length,
                                          OSType extension, MRIndex limit, bool* changed);

// Change the letters of a code in place.
void OSTypeUpcase(char* code);
void OSTypeDowncase(char* code);

bool KMMRURLHasFileSchemeTag(MRURLRef url);

// The clipboard, which Ferrow calls scrap: one thing in several flavours, each some bytes of a type. All
// threads of the process share it.
#pragma once

#include <vector>

#include "host/errors.h"
#include "host/types.h"

inline constexpr OSErr noTypeErr = -102;  // the clipboard has no such flavour

void ClearScrap();
// Adds a flavour, or replaces it: memFullErr.
OSErr PutScrapFlavor(OSType type, const void* bytes, Size size);
// In the order in which they were added.
std::vector<OSType> GetScrapFlavors();
OSErr GetScrapFlavorSize(OSType type, Size* size);
// Puts the bytes in place of the handle's contents.
OSErr GetScrapFlavorData(OSType type, Handle data);

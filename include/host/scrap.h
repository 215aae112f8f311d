// The clipboard, which Ferrow calls scrap: one thing in several flavours, each some bytes of a type.
//
// Where there is a display, the user's programs share it: those of this host with all flavours, all others
// with texts, 'TEXT' in Halden Roman or 'utxt' in big-endian UTF-16. Else it is that of the process. The flavours
// lie in the folder that XDG_RUNTIME_DIR names, which belongs to the user alone; without it other programs get
// nothing but texts.
#pragma once

#include <vector>

#include "host/errors.h"
#include "host/types.h"

inline constexpr OSErr noTypeErr = -102;  // the clipboard has no such flavour

void ClearScrap();
// Adds a flavour, or replaces it: memFullErr.
OSErr PutScrapFlavor(OSType type, const void* bytes, Size size);
// The same for what is of no use elsewhere, since it refers to the memory of this program. Other programs
// don't see it.
OSErr PutOwnScrapFlavor(OSType type, const void* bytes, Size size);
// In the order in which they were added.
std::vector<OSType> GetScrapFlavors();
OSErr GetScrapFlavorSize(OSType type, Size* size);
// Puts the bytes in place of the handle's contents.
OSErr GetScrapFlavorData(OSType type, Handle data);

// Who a program is to the servers that it gets streams from, and what streaming components share.
//
// A text that is answered in a variable is a new block, which the caller disposes of with DisposePtr. Where a
// size is given, the text goes into the caller's buffer, with a closing zero and as much of it as fits.
#pragma once

#include "kinemo/types.h"

extern "C" {

// --- The name of the program, with the version of the library and more.

OSErr KMSGetNetworkAppName(std::uint32_t reserved, Ptr* name);
// Flag 1: this is the whole name, else the versions are added. NULL stands for the usual name.
OSErr KMSSetNetworkAppName(const char* name, std::uint32_t flags);
// What is added, as "name=value" fields.
OSErr KMSGetKMSUserAgentExtraTags(Ptr* tags);

// --- Versions: two digits, two times one, the stage (0x80 final), and the number of the build in that stage.

OSErr KMSGetKMSVersionString(std::uint32_t size, char* text);
OSErr KMSVersionToString(std::uint32_t version, std::uint32_t size, char* text);

// --- Handles that components find by a number. They stay their owner's; NULL removes the entry.

OSErr KMSSetTaggedHandle(std::uint32_t tag, Handle handle);
OSErr KMSGetTaggedHandle(std::uint32_t tag, Handle* handle);  // paramErr; memFullErr when there are none

// --- Connections are not configured by themselves: the first call answers streamingNotSupported, and the
// others have nothing to do.

OSErr KMSAutoConfigConnection(Word* result);
OSErr KMSAutoConfigIdle(Word config, bool* isDone);
OSErr KMSAutoConfigCancel(Word config);

// A copy, in a new block, of a record whose fifth word is its size.
OSErr KMSCopyNetInitInfo(const std::uint32_t* info, Ptr* copy);
// How the first stream described in an atom container travels; unknownStreamData when that is not there.
OSErr KMSGetMediaTransportFromContainer(KMAtomContainer container, KMAtom parent, OSType* transport);

}  // extern "C"

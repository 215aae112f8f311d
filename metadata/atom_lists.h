// Atoms inside atoms, as bytes in a buffer: walking through the children of one, and making room for more.
#pragma once

#include <span>

#include "host/memory.h"
#include "moviefile/atoms/reading.h"

// The bytes, and how many there are. A buffer that begins with an atom around all of it is as long as that
// says. The limit 0 trusts the parent's size.
struct AtomBuffer {
  const char* bytes;
  std::uint32_t limit;

  AtomBuffer(const char* start) : AtomBuffer(start, reinterpret_cast<const AtomHead*>(start)->size) {}
  AtomBuffer(const char* start, std::uint32_t size) : bytes(start), limit(size) {}
};

// Which children count: those whose type is in the list (mode 'add '), or those whose type is not ('remv').
// Any other mode chooses none.
struct AtomChoice {
  OSType mode = 'remv';
  std::span<const OSType> types = {};
};
inline AtomChoice ofType(const OSType& type) { return {'add ', {&type, 1}}; }

// Atoms are named by their offset in the buffer; 0 stands for none. Walks end at a child that does not fit
// its parent or is shorter than its head.
std::uint32_t KMAtomUtilCountChildren(AtomBuffer buffer, std::uint32_t parent, AtomChoice choice = {});
// Indexes begin at 1, which is also what is below stands for.
std::uint32_t KMAtomUtilFindChildAtomByIndex(AtomBuffer buffer, std::uint32_t parent, std::int32_t index,
                                             AtomChoice choice = {});
// The one behind the current one; 0 asks for the first.
std::uint32_t KMAtomUtilGetNextChild(AtomBuffer buffer, std::uint32_t parent, std::uint32_t current,
                                     AtomChoice choice = {});

// Opens a gap of zeroes at the offset, or takes out the -delta bytes there. paramErr for an offset or a part
// that is not in the handle. After an error nothing has changed.
[[nodiscard]] OSErr HandleUtilMakeRoomInHandle(Handle handle, Size offset, Size delta);

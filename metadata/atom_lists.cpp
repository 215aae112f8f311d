#include "metadata/atom_lists.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

std::uint32_t sizeAt(AtomBuffer buffer, std::uint64_t offset) {
  return reinterpret_cast<const AtomHead*>(buffer.bytes + offset)->size;
}

bool isChosen(OSType type, AtomChoice choice) {
  const bool isListed = std::find(choice.types.begin(), choice.types.end(), type) != choice.types.end();
  return choice.mode == (isListed ? 'add ' : 'remv');
}

// The next child, whatever its type.
std::uint32_t next(AtomBuffer buffer, std::uint32_t parent, std::uint32_t current) {
  constexpr std::uint64_t headSize = sizeof(AtomHead);
  if (buffer.limit && buffer.limit < parent + headSize) return 0;
  const std::uint64_t end = std::uint64_t{parent} + sizeAt(buffer, parent);
  if (buffer.limit && buffer.limit < end) return 0;
  if (current && current + headSize > end) return 0;
  const std::uint64_t size = current ? sizeAt(buffer, current) : headSize;
  const std::uint64_t offset = (current ? current : parent) + size;
  if (size < headSize || offset + headSize > end) return 0;
  const std::uint32_t childSize = sizeAt(buffer, offset);
  return childSize >= headSize && offset + childSize <= end ? static_cast<std::uint32_t>(offset) : 0;
}

}  // namespace

std::uint32_t KMAtomUtilGetNextChild(AtomBuffer buffer, std::uint32_t parent, std::uint32_t current,
                                     AtomChoice choice) {
  do {
    current = next(buffer, parent, current);
  } while (current && !isChosen(reinterpret_cast<const AtomHead*>(buffer.bytes + current)->type, choice));
  return current;
}

std::uint32_t KMAtomUtilCountChildren(AtomBuffer buffer, std::uint32_t parent, AtomChoice choice) {
  std::uint32_t count = 0, child = 0;
  while ((child = KMAtomUtilGetNextChild(buffer, parent, child, choice))) ++count;
  return count;
}

std::uint32_t KMAtomUtilFindChildAtomByIndex(AtomBuffer buffer, std::uint32_t parent, std::int32_t index,
                                             AtomChoice choice) {
  std::uint32_t child = 0;
  do {
    child = KMAtomUtilGetNextChild(buffer, parent, child, choice);
  } while (child && --index > 0);
  return child;
}

OSErr HandleUtilMakeRoomInHandle(Handle handle, Size offset, Size delta) {
  OSErr error = noErr;
  const Size size = QRMemGetHandleSize(handle, &error);
  if (error != noErr || offset < 0 || offset > size || delta < offset - size) return paramErr;
  if (delta > std::numeric_limits<std::int32_t>::max() - size) return memFullErr;
  const auto moveRest = [&](Size from, Size to) {
    std::memmove(*handle + to, *handle + from, static_cast<std::size_t>(size - from));
  };
  if (delta < 0) moveRest(offset - delta, offset);
  error = QRMemSetHandleSize(handle, size + delta);
  if (error == noErr && delta > 0) {
    moveRest(offset, offset + delta);
    std::memset(*handle + offset, 0, static_cast<std::size_t>(delta));
  }
  return error;
}

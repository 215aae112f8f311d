// Data references of type 'hndl': a handle, the name of the data behind its length byte, and further atoms of
// a big-endian size, a type and data. Name and atoms may be missing.
//
// With an atom of the type sharedMemoryAtom, which has no data, the handle belongs to those who read it: when the last
// data handler for it closes, it becomes empty.
#pragma once

#include <cstring>
#include <string_view>

#include "host/handle_contents.h"
#include "host/memory.h"

inline constexpr std::uint32_t sharedMemoryAtom = 'shar';

class HandleReference {
 public:
  // Looks at a data reference that stays where it is meanwhile.
  explicit HandleReference(Handle reference) : bytes_(bytesIn(reference)) {}

  // The handle with the data. NULL when there is none: references also come out of files, where anybody can
  // have written an address.
  Handle data() const {
    Handle data = nullptr;
    if (bytes_.size() >= sizeof data) std::memcpy(&data, bytes_.data(), sizeof data);
    return IsHandle(data) ? data : nullptr;
  }

  // With its length byte; empty without one.
  std::string_view name() const {
    if (bytes_.size() <= sizeof(Handle)) return {};
    const std::string_view rest = bytes_.substr(sizeof(Handle));
    const std::size_t length = 1 + static_cast<unsigned char>(rest[0]);
    return length <= rest.size() ? rest.substr(0, length) : std::string_view();
  }

  bool isShared() const { return atom(sharedMemoryAtom).data(); }
  // The data of the first atom of that type.
  std::string_view atom(OSType type) const {
    struct {
      Big<std::uint32_t> size;
      Big<OSType> type;
    } header;
    if (name().empty()) return {};
    std::string_view rest = bytes_.substr(sizeof(Handle) + name().size());
    while (rest.size() >= sizeof header) {
      std::memcpy(&header, rest.data(), sizeof header);
      if (header.size < sizeof header || header.size > rest.size()) return {};
      if (header.type == type) return rest.substr(sizeof header, header.size - sizeof header);
      rest.remove_prefix(header.size);
    }
    return {};
  }

 private:
  std::string_view bytes_;
};

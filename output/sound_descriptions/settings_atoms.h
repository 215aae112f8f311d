// The atoms inside the settings of a sound codec.
#pragma once

#include <cstring>
#include <span>

#include "host/handle_contents.h"
#include "host/memory.h"
#include "output/sound_descriptions.h"

// Calls `use(type, contents)` for each atom until it answers false. The run ends with an atom of type 0, with
// one that does not fit, or with the handle, which may be NULL.
template <typename Use>
void forEachSetting(Handle settings, Use use) {
  if (!settings || !*settings) return;
  const HandleLock lock(settings);
  std::span<const char> left = bytesIn(settings);
  while (left.size() >= sizeof(SoundAtom)) {
    SoundAtom head;
    std::memcpy(static_cast<void*>(&head), left.data(), sizeof head);
    if (head.type == 0 || head.size < sizeof head || head.size > left.size()) return;
    if (!use(+head.type, left.subspan(sizeof head, head.size - sizeof head))) return;
    left = left.subspan(head.size);
  }
}

// The value that an atom consists of; 0 when it has another size.
template <typename T>
T settingValue(std::span<const char> contents) {
  Big<T> value{};
  if (contents.size() == sizeof value) std::memcpy(static_cast<void*>(&value), contents.data(), sizeof value);
  return value;
}

// The atoms of settings that are plain values, see movie/settings.h: a flag that is set has one without data,
// a number one with its big-endian bytes.
#pragma once

#include <algorithm>
#include <bit>
#include <vector>

#include "host/errors.h"
#include "movie/settings.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/atoms/writing.h"

// Between the order of this machine and that of files.
inline void copyTurned(std::span<const std::byte> from, std::span<std::byte> to) {
  std::ranges::copy(from, to.begin());
  if constexpr (std::endian::native == std::endian::little) std::ranges::reverse(to);
}

template <typename Owner>
struct SettingReader {
  Owner owner;
  const Setting<Owner>* setting;

  [[nodiscard]] static OSErr read(PublicMovieReadState* state, Word refCon) {
    const auto [owner, setting] = *refCon.to<const SettingReader*>();
    if (setting->isFlag) {
      *static_cast<bool*>(setting->in(owner)) = true;
      return SkipAtom_priv(state);
    }
    std::byte stored[largestStoredSetting];
    const OSErr error = GetLockedFixedSizeAtom_priv(state, stored, setting->size);
    if (error == noErr) copyTurned({stored, setting->size}, setting->bytesIn(owner));
    return error;
  }
};

// Reads what the owner consists of: the atoms of the table, whose procedures get the Word, and its settings.
template <typename Owner, typename Part, std::size_t count>
[[nodiscard]] OSErr readParts(PublicMovieReadState* state, const Part (&parts)[count], Word refCon,
                              Owner owner) {
  return withoutExceptions([&]() -> OSErr {
    std::vector<AtomListEntry> entries;
    for (const Part& part : parts) entries.push_back({part.atom, part.flags, part.read, refCon});
    const auto settings = settingsOf(owner);
    std::vector<SettingReader<Owner>> readers;
    readers.reserve(settings.size());
    for (const Setting<Owner>& setting : settings) {
      if (setting.atom == 0) continue;
      readers.push_back({owner, &setting});
      entries.push_back({setting.atom, atomIsSingle, SettingReader<Owner>::read, &readers.back()});
    }
    return GetAtomList_priv(state, static_cast<std::int16_t>(entries.size()), entries.data());
  });
}

template <typename Owner>
[[nodiscard]] OSErr putSettingAtoms(PublicMovieWriteState* state, Owner owner) {
  for (const Setting<Owner>& setting : settingsOf(owner)) {
    if (setting.atom == 0) continue;
    const auto now = setting.bytesIn(owner);
    if (std::ranges::all_of(now, [](std::byte each) { return each == std::byte{}; })) continue;
    std::byte stored[largestStoredSetting];
    copyTurned(now, {stored, setting.size});
    const Size size = setting.isFlag ? 0 : static_cast<Size>(setting.size);
    const OSErr error = putAtom(state, setting.atom, [&] { return putBytes(state, stored, size); });
    if (error != noErr) return error;
  }
  return noErr;
}

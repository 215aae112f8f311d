// The user's preferences as objects show them.
#pragma once

#include "kinemo/types.h"

inline constexpr std::uint16_t anyLanguage = 32767;

// One preference, byte for byte. paramErr when it is not there or has another size; the value stays then.
[[nodiscard]] OSErr GetKMPrefsInfo(OSType type, std::int32_t size, void* value);
[[nodiscard]] OSErr SetKMPrefsInfo(OSType type, std::int32_t size, const void* value);

template <typename T>
[[nodiscard]] OSErr getPreference(OSType type, T* value) {
  return GetKMPrefsInfo(type, sizeof *value, value);
}
template <typename T>
[[nodiscard]] OSErr setPreference(OSType type, const T& value) {
  return SetKMPrefsInfo(type, sizeof value, &value);
}

std::uint16_t GetKMLanguage();  // a classic language code; anyLanguage when the user has chosen none
[[nodiscard]] OSErr SetKMLanguage(std::uint16_t language);

// The classic code of a language by its English name; capitals do not count. paramErr when there is none.
[[nodiscard]] OSErr GetLanguageNumFromName(ConstStr255Param name, std::int32_t* language);

// How playing begins while data still arrives.
struct FastStartPreference {
  Big<std::uint32_t> isOn, quality;
};

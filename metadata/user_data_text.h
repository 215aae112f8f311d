// Texts in user data, one for each language: an item of its list holds them one after the other.
#pragma once

#include "metadata/user_data.h"

// The characters follow.
struct UserDataText {
  Big<std::uint16_t> length, language;
  char* characters() { return reinterpret_cast<char*>(this + 1); }
};
static_assert(sizeof(UserDataText) == 4);

// Reads and removes the first text, whatever its language, unless the exact language is asked for.
inline constexpr std::int16_t anyLanguage = 32767;

[[nodiscard]] OSErr AddUserDataText_priv(UserData userData, Handle text, OSType type, std::int32_t index,
                                         std::int16_t language);
[[nodiscard]] OSErr GetUserDataText_priv(UserData userData, Handle text, OSType type, std::int32_t index,
                                         std::int16_t language);
[[nodiscard]] OSErr RemoveUserDataText_priv(UserData userData, OSType type, std::int32_t index,
                                            std::int16_t language);

// The same with a choice: whether `anyLanguage` is a language of its own.
[[nodiscard]] OSErr AddUserDataTextPriv(UserData userData, Handle text, OSType type, std::int32_t index,
                                        std::int16_t language, std::uint32_t isExact);
[[nodiscard]] OSErr RemoveUserDataTextPriv(UserData userData, OSType type, std::int32_t index,
                                           std::int16_t language, std::uint32_t isExact);

// These record no movies error. Raw copies what fits and does not say how much that was.
[[nodiscard]] OSErr PrivateGetUserDataText_priv(UserData userData, Handle text, OSType type,
                                                std::int32_t index, std::int16_t language);
[[nodiscard]] OSErr GetUserDataTextPriv(UserData userData, Handle text, OSType type, std::int32_t index,
                                        std::int16_t language, std::uint32_t flags);
[[nodiscard]] OSErr PrivateGetUserDataTextRaw(UserData userData, OSType type, std::int32_t index,
                                              std::int16_t language, void* buffer, std::uint32_t size);
[[nodiscard]] OSErr PrivateGetUserDataTextSize(UserData userData, OSType type, std::int32_t index,
                                               std::int16_t language, std::uint32_t* size);

std::int32_t CountUserDataStringPriv(UserData userData, OSType type, std::int32_t index);
// Steps through the languages of an item, each once: the first one, or the one that comes behind the current
// one.
[[nodiscard]] OSErr getNextUserDataScriptTag(UserData userData, OSType type, std::int32_t index, bool first,
                                             std::uint16_t current, std::uint16_t* language);

// Where an item and its text lie, until the handle moves or the lock is released; both are NULL when either is not
// there.
UserDataItem* findUserDataString_priv(const UserDataLock& list, OSType type, std::int32_t index,
                                      std::int16_t language, UserDataText** text);
UserDataItem* findUserDataStringPriv(const UserDataLock& list, OSType type, std::int32_t index,
                                     std::int16_t language, UserDataText** text, std::uint32_t isExact);

constexpr bool holdsTexts(OSType type) { return type >> 24 == 0xA9; }
std::int32_t countTexts(UserDataItem& item);

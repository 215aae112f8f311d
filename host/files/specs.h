// From an FSSpec or names to paths, and back. A path that comes out is canonical, see items.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/files.h"
#include "host/files/volumes.h"

// What the FSSpec of a canonical path says.
void describePath(const std::string& canonical, FSSpec* spec);
void describePath(const std::string& canonical, const Volume& volume, FSSpec* spec);

// The path that an FSSpec leads to. The item need not exist.
[[nodiscard]] OSErr pathOfSpec(const FSSpec& spec, std::string* path);

// The path of a folder by its volume and number, as FSMakeFSSpec takes them; dirNFErr when there is none.
[[nodiscard]] OSErr pathOfFolder(std::int16_t volume, std::int32_t folder, std::string* path);

// The path of an item by its folder and its name in Halden Roman or UTF-16.
[[nodiscard]] OSErr pathInFolder(const std::string& folder, std::string_view romanName, std::string* path);
[[nodiscard]] OSErr pathInFolder(const FSRef& folder, std::size_t length, const UniChar* name,
                                 std::string* path);

// The root of the volume with this name in Halden Roman; fnfErr when there is none.
[[nodiscard]] OSErr pathOfVolume(std::string_view romanName, std::string* path);

// What the name was before it was cut to fit into an FSSpec; nothing for any other one.
std::optional<std::u16string> nameBeforeCut(std::string_view romanName);
// A text in Halden Roman as users read it: when it is such a name, they see the whole one.
std::u16string textForUsers(std::string_view roman);

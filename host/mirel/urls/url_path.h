// Paths as they are written in different systems, turned into the host's own and back. All in UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The path with "/" between the names. One that begins with "/" starts at the root. A path with colons starts
// at a volume, unless it begins with a colon or is said to be relative. Nothing for an unknown style.
std::optional<std::string> pathFromStyle(std::string_view path, int style, bool isRelative);

// The other way round; a closing "/" falls away.
std::optional<std::string> pathInStyle(std::string_view path, int style);

// A name as the host's file calls have it, where "/" stands for ":" and the other way round.
std::string exchangeColons(std::string_view name);

// Settings that belong to a movie in a browser: its user data items 'plug', each a text "key=value".
#pragma once

#include <string>
#include <string_view>

#include "kinemo/types.h"

// The value without the blanks and quotes around it. Capitals do not count, and a key that begins with the
// one that is wanted is one too. An item that is not there leaves an empty value and is no error.
[[nodiscard]] OSErr GetPluginUserDataItem(Movie movie, std::string_view key, std::string* value);
// Replaces the item of that key.
[[nodiscard]] OSErr SetPluginUserDataItem(Movie movie, std::string_view key, std::string_view value);

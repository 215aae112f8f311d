// Keys that move the caret.
#pragma once

#include <optional>

#include "host/text_edit.h"

// Where such a key leads from an offset; nothing for other keys.
std::optional<int> offsetAfterKey(TEHandle edit, int offset, char key);

// Fields take every letter, and not only those of Halden Roman.
#pragma once

#include <optional>

#include "host/text_edit.h"

void typeInto(TEHandle edit, UniChar character);

// Where a key that moves the caret leads from an offset; nothing for other keys.
std::optional<int> offsetAfterKey(TEHandle edit, int offset, UniChar key);

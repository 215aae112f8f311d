// Fields take every letter, and not only those of Halden Roman.
#pragma once

#include <optional>

#include "host/text_edit.h"

void typeInto(TEHandle edit, UniChar character);

// How far below the top of a field its only line begins: in the middle, also where the field is lower than the line.
int topOfOnlyLine(int heightOfField, int heightOfLine);

// Where a key that moves the caret leads from an offset; nothing for other keys.
std::optional<int> offsetAfterKey(TEHandle edit, int offset, UniChar key);

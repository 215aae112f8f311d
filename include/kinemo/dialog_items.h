// Numbers and texts in the items of dialogs. All of it is for the main thread. Every address must be
// there.
#pragma once

#include "host/dialogs.h"
#include "host/text_tools.h"

// The modifier keys, and the mouse button, that are down.
enum KMModifierKeys : std::uint16_t {
  kmMouseButton = 0x0080,
  kmCommandKey = 0x0100,
  kmShiftKey = 0x0200,
  kmOptionKey = 0x0800,
  kmControlKey = 0x1000,
};

extern "C" {

// Texts become the text of a text item and the title of a button; other items stay as they are. With the
// colon, the one of the user's language goes behind the text.
void kmSetItemText(DialogRef dialog, std::int16_t item, ConstStr255Param text, bool appendColon);
void kmSetItemNumber(DialogRef dialog, std::int16_t item, std::int32_t value);
void kmSetItemFixed(DialogRef dialog, std::int16_t item, Fixed value, std::int16_t fractionDigits);

// As the user's country writes numbers, with at most 7 digits behind the point.
void kmConvertDoubleToString(double value, Str255 text, std::int16_t fractionDigits);
void kmAppendColonString(Str255 text);
// The format of that call, and the characters that it is made of.
void kmCreateCannonicalFormat(std::int16_t fractionDigits, NumberFormat* format, NumberParts* parts);

std::uint16_t kmGetModKeys();

}  // extern "C"

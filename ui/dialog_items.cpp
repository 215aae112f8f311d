/*
 * Puts texts and numbers into dialog items, formats numbers by the host's conventions and reads
 * the modifier keys. The number setters first ask for Roman input, turn the value into text and
 * hand it to kmSetItemText, which picks the right call for the kind of item. Fractions pass
 * through kmConvertDoubleToString, which has kmCreateCannonicalFormat build a fresh format at each
 * call.
 */
#include "kinemo/dialog_items.h"

#include <algorithm>
#include <cstring>

#include "foundation/resource_file.h"
#include "host/events.h"
#include "host/pascal_text.h"
#include "host/system.h"
#include "host/text.h"

namespace {

constexpr std::int16_t colonStrings = -18911, colon = 2;

// The feature bits count just when Gestalt knows the selector; without it the answer is false.
bool hasAppearance() {
  std::uint32_t features = 0;
  return Gestalt('appr', &features) == noErr && features & 1;
}

// Digits are typed in the letters that they are written in.
void preferRoman(DialogRef dialog, std::int16_t item) {
  ControlRef control = nullptr;
  constexpr OSType preferred = 'prmn';
  if (GetDialogItemAsControl(dialog, item, &control) == noErr)
    SetControlData(control, 0, 'kscr', sizeof preferred, &preferred);
}

// Tokens count from 1 and the array from 0. The low byte holds the character.
std::uint8_t character(const NumberParts& parts, NumberToken token) {
  return static_cast<std::uint8_t>(parts.tokens[token - 1] & 0xFF);
}

// Six digits, a 0 and the decimal point, then the digits behind it; without these seven digits.
std::string formatText(std::int16_t fractionDigits, const NumberParts& parts) {
  constexpr std::size_t whole = 7, most = 15;
  // -1 asks for as many digits as the 15 characters hold, which is 7 behind the point. With #, 0
  // and . as tokens, 2 fraction digits give 10 characters: ######0.##
  const int digits = fractionDigits == -1 ? 18 : fractionDigits;
  const std::size_t length = digits == 0 ? whole : std::min(std::size_t(digits + 8) & 0xFF, most);
  std::string text(length, static_cast<char>(character(parts, digitToken)));
  if (digits > 0 && length > whole) {
    text[whole - 1] = static_cast<char>(character(parts, zeroDigitToken));
    text[whole] = static_cast<char>(character(parts, decimalPointToken));
  }
  return text;
}

}  // namespace

void kmAppendColonString(Str255 text) {
  Str255 added{};
  if (KMGetDorvikIndString_priv(colonStrings, colon, 0, added) != noErr) return;
  // Cut to the room that is left: a text of 250 characters takes 5 more at most.
  const std::size_t count = std::min<std::size_t>(added[0], 255u - text[0]);
  std::memcpy(text + 1 + text[0], added + 1, count);
  text[0] = static_cast<std::uint8_t>(text[0] + count);
}

void kmSetItemText(DialogRef dialog, std::int16_t item, ConstStr255Param text, bool appendColon) {
  if (item < 1 || item > CountDITL(dialog)) return;
  // A copy, since the caller's text is constant and the colon needs room for up to 255 characters.
  Str255 whole;
  std::memcpy(whole, text, std::size_t{text[0]} + 1);
  if (appendColon) kmAppendColonString(whole);
  std::int16_t kind = 0;
  ControlRef control = nullptr, byItem = nullptr;
  GetDialogItem(dialog, item, &kind, &control, nullptr);
  // A disabled item carries an extra bit in its kind, and would match none of the comparisons
  // below.
  kind &= ~disabledItem;
  if (kind == staticTextItem || kind == editTextItem) {
    // With the Appearance Manager a text item may be a control of its own. If asking for it fails,
    // the handle from GetDialogItem stays in use.
    if (hasAppearance() && GetDialogItemAsControl(dialog, item, &byItem) == noErr) control = byItem;
    SetDialogItemText(control, whole);
  } else if (kind >= buttonItem && kind <= controlItem) {
    SetControlTitle(control, whole);
  }
}

void kmSetItemNumber(DialogRef dialog, std::int16_t item, std::int32_t value) {
  preferRoman(dialog, item);
  Str255 text;
  NumToString(value, text);
  kmSetItemText(dialog, item, text, false);
}

// The value is in 65536ths, so 0x18000 with one fraction digit stands for 1.5.
void kmSetItemFixed(DialogRef dialog, std::int16_t item, Fixed value, std::int16_t fractionDigits) {
  preferRoman(dialog, item);
  Str255 text;
  kmConvertDoubleToString(value / 65536.0, text, fractionDigits);
  kmSetItemText(dialog, item, text, false);
}

void kmConvertDoubleToString(double value, Str255 text, std::int16_t fractionDigits) {
  NumberParts parts{};
  NumberFormat format{};
  kmCreateCannonicalFormat(fractionDigits, &format, &parts);
  // Zero is a bare "0" whatever the number of fraction digits, not "0.00".
  if (value == 0) {
    std::memcpy(text,
                "\1"
                "0",
                2);
    return;
  }
  // Emptied first, so that a conversion that writes nothing leaves an empty text and not old
  // bytes.
  text[0] = 0;
  const Extended80 number = ExtendedFromDouble(value);
  ExtendedToString(&number, &format, &parts, text);
}

void kmCreateCannonicalFormat(std::int16_t fractionDigits, NumberFormat* format, NumberParts* parts) {
  GetSystemNumberParts(parts);
  // Numbers of some countries are grouped with the character that would quote text in a format.
  for (const NumberToken quote : {leftQuoteToken, rightQuoteToken}) {
    if (character(*parts, quote) == character(*parts, thousandsToken)) {
      // Just the low byte, the character, becomes a space. The changed parts go back to the
      // caller, who has to convert with the same parts that the format was built from.
      parts->tokens[quote - 1] = static_cast<std::uint16_t>((parts->tokens[quote - 1] & 0xFF00) | ' ');
    }
  }
  StringToFormatRec(PascalText(formatText(fractionDigits, *parts)), parts, format);
}

std::uint16_t kmGetModKeys() {
  static constexpr struct {
    int key;
    std::uint16_t bit;
  } modifiers[] = {{keyCommand, kmCommandKey},
                   {keyShift, kmShiftKey},
                   {keyOption, kmOptionKey},
                   {keyControl, kmControlKey}};
  std::uint8_t keys[16];
  GetKeys(keys);
  std::uint16_t bits = Button() ? +kmMouseButton : 0;
  for (const auto& each : modifiers) {
    // The key map has one bit per key, lowest bit first: key 56 is bit 0 of byte 7.
    if (keys[each.key / 8] >> each.key % 8 & 1) bits |= each.bit;
  }
  return bits;
}

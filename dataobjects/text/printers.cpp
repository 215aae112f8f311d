/*
 * Formats values as text for a handle, a bounded buffer, a Pascal string or a C string. For most
 * values macros generate the routines, so that one format string serves the different
 * destinations. Four-character codes bypass the formatter and go out byte by byte. A version is
 * first put together in a C string, which its other forms then pass on through "%s".
 */
#include "dataobjects/text/printers.h"

#include <cstring>

#include "dataobjects/text/format.h"
#include "dataobjects/text/scan.h"
#include "dataobjects/text/strings.h"
#include "host/memory.h"

// The printers of a value: one format with its arguments, sent to four places. `room` is what callers provide
// for the form with a closing zero; as much as it takes for some.
#define PRINTERS(Name, Type, room, ...)   \
  THREE_PRINTERS(Name, Type, __VA_ARGS__) \
  std::int32_t Name##2CString(char* text, Type value) { return cstringprintf(text, room, __VA_ARGS__); }
// The arguments are pasted into each body as written, so they have to call the parameter `value`.
#define THREE_PRINTERS(Name, Type, ...)                                                                   \
  std::int32_t Name##2TextHandle(Handle text, Type value) { return texthandleprintf(text, __VA_ARGS__); } \
  std::int32_t Name##2CharBuff(char* text, std::int32_t size, Type value) {                               \
    return charbuffprintf(text, size, __VA_ARGS__);                                                       \
  }                                                                                                       \
  std::int32_t Name##2PString(unsigned char* text, Type value) { return pstringprintf(text, __VA_ARGS__); }

static constexpr std::int32_t anyRoom = INT32_MAX;

// clang-format off
PRINTERS(Num, std::int32_t, anyRoom, "%ld", value)
PRINTERS(Double, double, anyRoom, "%lf", value)
PRINTERS(Float32, float, 32, "%f", double{value})
THREE_PRINTERS(Fixed, Fixed, "%.1F", value)
PRINTERS(Boolean, bool, 32, "%s", value ? "true" : "false")
PRINTERS(Point, Point, 32, "%ld,%ld", value.h, value.v)
PRINTERS(Rect, const Rect&, 64, "%ld,%ld,%ld,%ld", value.left, value.top, value.right, value.bottom)
PRINTERS(FixedPoint, const FixedPoint&, 32, "%.1F,%.1F", value.x, value.y)
PRINTERS(Matrix, const MatrixRecord&, 128, "%.1F, %.1F, %.1F\r%.1F, %.1F, %.1F\r%.1F, %.1F, %.1F",
         value.a, value.b, fractToFixed(value.u), value.c, value.d, fractToFixed(value.v),
         value.tx, value.ty, fractToFixed(value.w))
PRINTERS(RGB, const RGBColor&, anyRoom, "%d,%d,%d", value.red, value.green, value.blue)
PRINTERS(FindOffset, const std::int32_t*, 1024, "%d\r%d\r%d", value[0], value[1], value[2])
// clang-format on
#undef PRINTERS
#undef THREE_PRINTERS

std::int32_t OSType2CharBuff(char* text, std::int32_t room, OSType code) {
  if (room < 4) return paramErr;
  // The highest byte goes first, so 0x61620000 becomes "ab" and two blanks.
  for (int shift = 24; shift >= 0; shift -= 8) {
    const char c = static_cast<char>(code >> shift);
    *text++ = c ? c : ' ';
  }
  return 4;
}

std::int32_t OSType2CString(char* text, OSType code) {
  text[4] = 0;
  return OSType2CharBuff(text, 4, code);
}

std::int32_t OSType2PString(unsigned char* text, OSType code) {
  text[0] = 4;
  return OSType2CharBuff(reinterpret_cast<char*>(text) + 1, 4, code);
}

// The handle is dereferenced only after the resize, which may move the block.
std::int32_t OSType2TextHandle(Handle text, OSType code) {
  const OSErr error = QRMemSetHandleSize(text, 4);
  return error != noErr ? error : OSType2CharBuff(*text, 4, code);
}

// Its longest text is "255.15.15 b1515".
std::int32_t Version2CString(char* text, std::uint32_t version) {
  // Each field is printed as a binary number, not as decimal digits: 0x07306012 has major 7, minor
  // 3, fix 0, stage 0x60 and the low digits 1 and 2, which gives "7.3 b12".
  const std::uint32_t minor = version >> 20 & 15, fix = version >> 16 & 15, stage = version >> 8 & 0xFF;
  char* at = text;
  at += mysprintf(at, "%ld.%ld", version >> 24, minor);
  if (fix != 0) at += mysprintf(at, ".%ld", fix);
  // A stage below 0x80 shifted by 5 is 0 to 3, which keeps the index inside `letters`; from 0x80
  // on there is no suffix.
  if (stage < 0x80) {
    constexpr char letters[] = {'d', 'd', 'a', 'b'};  // below 0x20 nothing is laid down: the earliest stage
    at += mysprintf(at, " %c", letters[stage >> 5]);
    // A zero upper digit is left out, so 0x02 ends in "2" and 0x12 in "12".
    if ((version & 0xF0) != 0) at += mysprintf(at, "%ld", version >> 4 & 15);
    at += mysprintf(at, "%ld", version & 15);
  }
  return static_cast<std::int32_t>(at - text);
}

std::int32_t Version2CharBuff(char* text, std::int32_t room, std::uint32_t version) {
  char buffer[32];
  Version2CString(buffer, version);
  return charbuffprintf(text, room, "%s", buffer);
}

std::int32_t Version2PString(unsigned char* text, std::uint32_t version) {
  char buffer[32];
  Version2CString(buffer, version);
  return pstringprintf(text, "%s", buffer);
}

std::int32_t Version2TextHandle(Handle text, std::uint32_t version) {
  char buffer[32];
  Version2CString(buffer, version);
  return texthandleprintf(text, "%s", buffer);
}

// Only the upper byte of a component shows, so 0x80FF becomes "80". The length byte must be 1
// before the loop, because each append writes behind it and raises it by two, up to 7.
void RGBColor2HexPString(unsigned char* text, const RGBColor& color) {
  text[0] = 1;
  text[1] = '#';
  for (const std::uint16_t component : {color.red, color.green, color.blue}) {
    AppendTwoHexDigitsToPString(text, static_cast<std::uint8_t>(component >> 8));
  }
}

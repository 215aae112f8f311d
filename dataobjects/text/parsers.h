// Text to values. The name of a routine says from which form of text (see strings.h) to which value.
//
// Unless it says otherwise a parser answers whether it could read the value; the value may be half read when
// it could not. `end`, which may be NULL, receives the place behind what was read. Blanks in front are
// skipped.
#pragma once

#include "dataobjects/text/strings.h"
#include "kinemo/types.h"

// ---- Whole numbers: a sign and digits. Blanks or a sign alone count as 0.

// 2147483647 for a number beyond 32 bits.
std::int32_t CharBuff2Long(const char* text, std::uint32_t length, const char** end);
std::int32_t mystrtol(const char* text, const char** end);

// Limits the number to the type's range: 'int8', 'uin8', 'shor', 'ui16', 'long', 'ui32'. `out` is 32 bits
// wide for all of them.
bool CharBuff2Num(std::int32_t* out, const char* text, std::uint32_t length, const char** end, OSType type);
bool CString2Num(std::int32_t* out, const char* text, const char** end, OSType type);
bool PString2Num(std::int32_t* out, ConstStr255Param text, const char** end, OSType type);
bool TextHandle2Num(std::int32_t* out, Handle text, const char** end, OSType type);

// ---- Numbers with a fraction

// Cut off behind 16 bits; numbers beyond the range wrap around. When a point and zeros end the text, the
// zeros are not read.
bool CharBuff2Fixed(Fixed* out, const char* text, std::uint32_t length, const char** end);
bool CString2Fixed(Fixed* out, const char* text, const char** end);
bool PString2Fixed(Fixed* out, ConstStr255Param text, const char** end);
bool TextHandle2Fixed(Fixed* out, Handle text, const char** end);

// Each "-" in front changes the sign.
bool CharBuff2Double(double* out, const char* text, std::uint32_t length, const char** end);
bool CString2Double(double* out, const char* text, const char** end);
bool PString2Double(double* out, ConstStr255Param text, const char** end);
bool TextHandle2Double(double* out, Handle text, const char** end);
bool CString2Float32(float* out, const char* text, const char** end);

// ---- Words

// A text that begins with "true", or with as much of "false" as it has. 0 or unsupportedConversion. The
// blanks in front are taken off the length.
[[nodiscard]] OSErr CharBuff2Boolean(bool* out, const char* text, std::uint32_t* length);
[[nodiscard]] OSErr CString2Boolean(bool* out, const char* text);
[[nodiscard]] OSErr PString2Boolean(bool* out, ConstStr255Param text);
[[nodiscard]] OSErr TextHandle2Boolean(bool* out, Handle text);

// Four characters, which may stand between quotes of either kind. Blanks are not skipped.
bool CharBuff2OSType(OSType* out, const char* text, std::uint32_t length, const char** end);
bool CString2OSType(OSType* out, const char* text, const char** end);
bool PString2OSType(OSType* out, ConstStr255Param text, const char** end);
bool TextHandle2OSType(OSType* out, Handle text, const char** end);

// Letters and digits, or all between double quotes.
void CopyNextWord(char* out, const char* text, const char** end, bool* isQuoted);

// ---- Several numbers

// Three numbers, stored in the width of the type (see CharBuff2Num), with the separator between them. A text
// may end behind a separator; what is missing is left alone.
bool CharBuff2IntArray(void* out, const char* text, std::uint32_t length, const char** end, OSType type,
                       char separator);
// Three numbers on lines of their own.
bool CharBuff2FindOffset(std::int32_t* out, const char* text, std::uint32_t length, const char** end);
bool CString2FindOffset(std::int32_t* out, const char* text, const char** end);
bool PString2FindOffset(std::int32_t* out, ConstStr255Param text, const char** end);
bool TextHandle2FindOffset(std::int32_t* out, Handle text, const char** end);

// `count` is the room and receives how many numbers there were. Commas may be missing between whole numbers;
// the separator between Fixed ones may not.
void CString2Int16Array(const char* text, std::int16_t* out, std::int32_t* count, const char** end,
                        OSType type);
void CString2FixedArray(const char* text, Fixed* out, std::int32_t* count, char separator, const char** end);

// "h,v" and "left,top,right,bottom". Only the comma in the middle of a rectangle is needed.
bool CString2Pt(Point* out, const char* text, const char** end);
bool PString2Pt(Point* out, ConstStr255Param text);
bool CString2Rect(Rect* out, const char* text, const char** end);
bool PString2Rect(Rect* out, ConstStr255Param text);

// "x,y", and three rows of three numbers, each row on a line.
bool CString2FixedPoint(FixedPoint* out, const char* text, const char** end);
bool PString2FixedPoint(FixedPoint* out, ConstStr255Param text);
bool CString2Matrix(MatrixRecord* out, const char* text, const char** end);
bool PString2Matrix(MatrixRecord* out, ConstStr255Param text);

// ---- Colours

struct ColorName {
  const char* name;
  RGBColor color;
};
extern const ColorName colorNames[16];

// "#ff8000", a name, or "65535,0,0".
bool CharBuff2RGBColor(RGBColor* out, const char* text, std::uint32_t length, const char** end);
// The digits alone: a third of them for each component.
bool HexColorNum2RGB(RGBColor* out, const char* text, std::uint32_t length, const char** end);
// A text that begins with a name, or a name that begins with the text.
bool HTMLColorNameToRGB(const char* text, RGBColor* out);
// True for a name. Digits are read too, but the answer is false.
bool HTMLColorNum2RGB(const char* text, RGBColor* out);
// Three numbers, of which none gets beyond 32767; the first form also reads names.
bool String2RGBColor(const char* text, RGBColor* out);
bool CString2RGB(const char* text, RGBColor* out, const char** end);

// ---- Times

// "hours:minutes:seconds:frames", 30 frames a second, in the movie's time scale. Parts in front may be
// missing. False also for a movie that has no time scale.
bool CString2Time(Movie movie, const char* text, TimeValue* out);

// Text: conversion between encodings, comparison, and numbers as text. Nothing here depends on the locale.
#pragma once

#include <cstdint>

#include "host/types.h"

// --- Encodings. A 16-bit form has its own byte order on every machine; native units travel as char16_t.

enum : TextEncoding {
  encodingRoman = 0,        // Halden Roman, the classic one: a byte a character
  encodingFileNames = 255,  // the same
  encodingASCII = 0x600,
  encodingWindowsLatin1 = 0x500,
  encodingUTF16 = 0x100,  // big-endian
  encodingUTF8 = 0x08000100,
  encodingUTF16BigEndian = 0x10000100,
  encodingUTF16LittleEndian = 0x14000100,
};

// Converts text that may come in pieces. A character that the target lacks becomes "?", and so do bytes that
// mean nothing (U+FFFD where the target has it).
struct TextConverter;

// textEncodingUnknownErr: one of the two is not known on this machine.
OSErr TECCreateConverter(TextConverter** converter, TextEncoding from, TextEncoding to);
// Converts the next piece and tells how many bytes were used and produced. textOutputFullErr: the room is
// used up; call again with the rest of the piece. No character is cut: one that ends in the next piece is
// taken and kept until then.
OSErr TECConvertText(TextConverter* converter, const void* text, Size length, Size* used, void* out,
                     Size room, Size* produced);
// Ends the text: writes what was kept. textOutputFullErr as above.
OSErr TECFlushText(TextConverter* converter, void* out, Size room, Size* produced);
OSErr TECDisposeConverter(TextConverter* converter);

// The encoding of paths, of programs' own texts and of the system: UTF-8.
TextEncoding GetApplicationTextEncoding();
// The encoding of file names in an FSSpec: Halden Roman.
TextEncoding FSGetDefaultTextEncoding();

// --- Comparison of Halden Roman text. There is one order: letters first, then the marks on them, then case
// (capitals first). Each call says which of the last two count.

// -1, 0 or 1.
int RelString(ConstStr255Param a, ConstStr255Param b, bool caseCounts, bool marksCount);
bool EqualString(ConstStr255Param a, ConstStr255Param b, bool caseCounts, bool marksCount);
// Everything counts: the order for lists that people read. -1, 0 or 1.
int CompareText(const void* a, const void* b, Size lengthA, Size lengthB);
// 0 when equal, 1 when not: marks count, case does not. Right for extensions, MIME types and names.
int IdenticalText(const void* a, const void* b, Size lengthA, Size lengthB);
int IdenticalString(ConstStr255Param a, ConstStr255Param b);
// Turns small letters into capitals, and letters with marks into plain ones unless the marks are kept.
void UpperString(unsigned char* text, bool keepMarks);

// The system's script is Roman, whose letters have one byte: 0 for all of them.
std::int16_t CharacterByteType(const void* text, Size offset, std::int16_t script);

// --- Numbers as text.

void NumToString(std::int32_t number, unsigned char* text);
// Reads a sign and digits up to the first other character; 0 when there are none. A number beyond the range
// becomes the nearest one inside.
void StringToNum(ConstStr255Param text, std::int32_t* number);

// Reads the number at the beginning of the text, behind blanks: sign, digits with a point, exponent. False,
// and 0 for both, when there is none.
bool scanDecimal(const char* text, Size length, double* number, Size* used);
// Writes a number with so many digits behind the point. One that is too long for the text gets an exponent.
void printDecimal(double number, int fractionDigits, unsigned char* text);

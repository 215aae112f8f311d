// Lines of text in columns, for dumps that a debugger asks for. There is one line at a time in the process;
// it goes to the standard error. What is longer than a line can be is cut off.
//
// A column is a position in the line. Numbers end there, texts are followed by blanks up to there; a position
// that is passed already changes nothing.
#pragma once

#include <cstdint>

#include "host/types.h"

void PutLine();  // ends it
void PutChar(char c);
void PutSpace();
void PutSpacesTo(int column);

void PutUHexZTo(std::uintptr_t value, int digits, int column);
void PutUHexZ(std::uintptr_t value, int digits);
void PutUHexWord(std::uint16_t value);
void PutUDecTo(std::uint32_t value, int column);  // these begin with #
void PutUDec(std::uint32_t value);
void PutNegativeDecTo(std::uint32_t magnitude, int column);
void PutDecTo(std::int32_t value, int column);
void PutDec(std::int32_t value);

void PutOSType(OSType code);
void PutBytesTo(const char* bytes, int count, int column);
void PutCStrTo(const char* text, int column);
void PutCStr(const char* text);
void PutPStrTo(ConstStr255Param text, int column);
void PutPStr(ConstStr255Param text);
// The same for texts that must end before the column: an ellipsis stands for the rest.
void PutBytesTruncTo(const char* bytes, int count, int column);
void PutCStrTruncTo(const char* text, int column);
void PutPStrTruncTo(ConstStr255Param text, int column);

// A whole line with 16 bytes of memory, as numbers and as characters.
void PutMemoryLine(const void* address);

// The log of everything that has to do with missing software and updates: a text file "kmupdate.log" in the
// library's extension folder. Nothing is written unless that file is there. For the main thread.
//
// Formats are like those of printf, with conversions of their own; numbers have 32 bits, also behind "l":
//   d i u x X c   as usual; "x" right behind the "%" is a flag that puts "0x" in front: write "0x%lx"
//   s P S         texts: zero-terminated, length-prefixed, and with a width just as many bytes
//   O             a four-character code
//   H             all that a handle holds
//   f             a Fixed number
#pragma once

#include <cstdarg>

extern "C" {

// Looks whether the file is there. Once it was found the log stays on.
void UpdateLogFileCheck();

// Keep the file open between lines. They nest.
void UpdateLogFileOpen();
void UpdateLogFileClose();

void UpdateLogFilePrintfGuts(const char* format, va_list arguments);

}  // extern "C"

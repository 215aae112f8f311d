// Text for developers, in pieces.
#pragma once

#include <charconv>
#include <string>

#include "kinemo/messages.h"

class TextOutput {
 public:
  // Without a procedure the text goes to standard output.
  explicit TextOutput(ComponentMessageOutputProc procedure) : procedure_(procedure) {}

  // One piece, cut off at 511 characters. Fractions are formatted by number().
  __attribute__((format(printf, 2, 3))) void print(const char* format, ...) const;

 private:
  ComponentMessageOutputProc procedure_;
};

// As "%f" and "%g" print in the "C" locale, whatever the program has set.
std::string number(double value, std::chars_format format = std::chars_format::fixed);

// The characters of a code, whatever they are.
std::string fourCharacters(OSType code);

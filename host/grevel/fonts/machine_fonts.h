// Which font has which letter.
#pragma once

#include <fontconfig/fontconfig.h>
#include <hb.h>

#include <string>

#include "host/grevel/letters/line.h"

struct MachineFont {
  std::string file;
  int index;              // within the file, with the named variation in the upper half
  bool isBold, isItalic;  // by itself; else it is made so
  bool hasColors;
  FcCharSet* letters;
  bool isTried = false;
  hb_font_t* shape = nullptr;  // with lengths as those of lines; NULL: not tried, or the file cannot be read
};

// Fonts are known by numbers from 1 on, and never given up.
const MachineFont& machineFont(std::int32_t number);

// The best font that has a letter, in the forms of a language unless that is NULL. Where none has it, the style's
// own one, number 0 if the machine has no fonts at all.
std::int32_t fontFor(char32_t letter, bool isEmoji, LetterStyle style, const char* language = nullptr);

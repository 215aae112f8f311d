// What the samples of text media and their descriptions say.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "host/mirel/string.h"
#include "kinemo/text_descriptions.h"
#include "render.h"

// How a text looks, also when another program's description of subtitles tells it. False for neither.
struct TextLook {
  TextDescription description;
  std::int8_t vertical;  // 0: at the top of its box, 1: in the middle, -1: at the bottom
  bool hasNoBackground;  // whatever its colour is
};
bool readTextLook(Handle description, TextLook* look);

// Letters that look otherwise than the rest of their text.
struct TextStyle {
  std::size_t first, end;
  std::uint8_t face, size;  // 0: the size of the text
  RGBColor color;
};
std::vector<TextStyle> stylesIn(MediaHandler* handler, const ShownSample& shown, std::u16string_view text);

std::u16string lettersOf(MRStringRef text);

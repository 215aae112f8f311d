// Patterns of few colours that look like others.
#pragma once

#include "host/grevel/colors.h"

// 4 rows of 8 pixels of 1 bit that are as bright as the colour.
std::uint32_t blackAndWhitePattern(const RGBColor& color);

// 16 pixels of 4 bits, in two words: one of 256 levels of grey, from white on.
void greyPattern(int level, Big<std::uint32_t>* words);

// The entry that is nearest to a colour of three bytes.
int nearestCell(const InverseTable& inverse, int red, int green, int blue);

// 16 pixels of 4 bits that together look like the colour.
void colorPattern(const RGBColor& color, const InverseTable& inverse, Big<std::uint32_t>* words);

// 4 pixels in a row that together look like the colour. Each makes up for what the one before lacks.
std::uint32_t ditheredCell(int red, int green, int blue, const InverseTable& inverse,
                           const ColorTable& colors);

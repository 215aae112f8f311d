// Making the samples of a text media (kinemo/text_descriptions.h).
#pragma once

#include "handler.h"
#include "render.h"

inline constexpr RGBColor usualTextMark{0xB5B5, 0xD5D5, 0xFFFF};

// TextMediaAddTextSample. NULL and 0 stand for what is usual.
[[nodiscard]] OSErr addTextSample(MediaHandler* handler, const char* text, std::uint32_t length,
                                  std::int16_t font, std::int16_t size, std::uint8_t face,
                                  const RGBColor* color, const RGBColor* background, std::int16_t alignment,
                                  const Rect* box, std::uint32_t displayFlags, Word unused,
                                  std::int16_t firstMarked, std::int16_t lastMarked,
                                  const RGBColor* markColor, TimeValue duration, TimeValue* time);
// The characters that a sample has marked by itself; none: an empty mark.
TextMark markIn(MediaHandler* handler, const ShownSample& shown);

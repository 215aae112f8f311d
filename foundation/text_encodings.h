// Text conversion inside the library; kinemo/text_encodings.h has the rest.
#pragma once

#include "kinemo/text_encodings.h"

[[nodiscard]] OSErr ConvertBufferToHandle(const void* bytes, TextEncoding source, TextEncoding destination,
                                          Size length, Handle* text);

// A new handle with the two bytes of each unit exchanged; an odd last byte is dropped.
[[nodiscard]] OSErr KMFlipUnicodeTextBufferToHandle(const void* bytes, Size length, Handle* text);

void KMGetTextEncodingFromLangCode_priv(std::uint16_t language, std::uint32_t* encoding,
                                        std::uint32_t* windowsEncoding, std::int16_t* script);

// Text of media, whose encoding follows from their language.
#pragma once

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/types.h"

// The text as a string, which the caller owns; NULL after an error.
[[nodiscard]] OSErr copyTextOfLanguage(const void* bytes, Size size, std::int16_t language,
                                       MRStringRef* string);

// The one place that knows how text encodings look: bytes to native 16-bit units and back.
#pragma once

#include <cstddef>

#include "host/types.h"

// How far a conversion came. Everything before `used` is converted, into `produced` units or bytes.
struct Conversion {
  enum End {
    finished,
    full,     // the next character does not fit into the room
    cut,      // the text ends inside a character
    unknown,  // the next character (`length` bytes or units) is malformed, or the encoding lacks it
  } end;
  std::size_t used;
  std::size_t produced;
  std::size_t length;
};

// Whether the encoding is known on this machine.
bool isKnownEncoding(TextEncoding encoding);

// Both stop at the first character that cannot be converted and never cut one. Without a place for the result
// they measure, and the room is of no account. The encoding must be known.
Conversion decodeText(TextEncoding from, const void* text, std::size_t length, char16_t* units,
                      std::size_t room);
Conversion encodeText(TextEncoding to, const char16_t* units, std::size_t length, void* text,
                      std::size_t room);

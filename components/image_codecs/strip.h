// What the formats have in common: each turns strips of pixels into code and back.
#pragma once

#include <string>
#include <string_view>

#include "host/types.h"

// Some rows of pixels that lie in memory as Grevel has them.
struct Strip {
  std::uint8_t* pixels;  // NULL when there are none
  std::ptrdiff_t rowBytes;
  int width, height;
  int depth;  // 1, 2, 4, 8, 16 or 32 bits
  std::uint8_t* row(int v) const { return pixels + v * rowBytes; }
  std::size_t bytesInRow() const { return (std::size_t{1} * width * depth + 7) / 8; }
};

class StripCoder {
 public:
  virtual ~StripCoder() = default;
  virtual int height() const = 0;  // of a strip
  // Appends to the code. `before` is the same strip of the frame before; it has no pixels when there is none.
  virtual void encode(const Strip& strip, const Strip& before, std::string* code) = 0;
  // False for damaged code. What is as before stays in its place.
  virtual bool decode(std::string_view code, const Strip& strip) = 0;
  // No code for a strip is longer.
  virtual std::size_t longest(int width, int depth) const = 0;
};

// Code as it is read.
struct CodeReader {
  const std::uint8_t *at, *end;
  explicit CodeReader(std::string_view code)
      : at(reinterpret_cast<const std::uint8_t*>(code.data())), end(at + code.size()) {}
  bool isAtEnd() const { return at == end; }
  // NULL when there is not so much.
  const std::uint8_t* take(std::size_t size) {
    if (static_cast<std::size_t>(end - at) < size) return nullptr;
    const std::uint8_t* const bytes = at;
    at += size;
    return bytes;
  }
};

// Text behind a length byte, as the toolbox has it, and as a string.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "host/text.h"

// Cut to 255 characters.
inline void copyText(std::string_view text, unsigned char* out) {
  const std::size_t length = std::min<std::size_t>(text.size(), 255);
  out[0] = static_cast<unsigned char>(length);
  std::copy_n(text.data(), length, out + 1);
}

// The same as a value.
class PascalText {
 public:
  explicit PascalText(std::string_view text) { copyText(text, bytes_); }
  operator ConstStr255Param() const { return bytes_; }
  std::uint32_t size() const { return bytes_[0] + 1u; }

 private:
  Str255 bytes_;
};

// The first one looks at the text where it lies.
inline std::string_view charactersOf(ConstStr255Param text) {
  return {reinterpret_cast<const char*>(text + 1), text[0]};
}
inline std::string stringOf(ConstStr255Param text) { return std::string(charactersOf(text)); }

// Texts that differ at most in case, such as extensions and MIME types.
inline bool isSameText(std::string_view a, std::string_view b) {
  return IdenticalText(a.data(), b.data(), static_cast<Size>(a.size()), static_cast<Size>(b.size())) == 0;
}

// Names that people take for the same: neither case nor marks count.
inline bool isSameName(std::string_view a, std::string_view b) {
  return EqualString(PascalText(a), PascalText(b), false, false);
}

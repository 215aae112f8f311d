#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <string_view>

#include "host/memory.h"
#include "host/text.h"
#include "kinemo/streaming.h"

namespace {

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Three bytes as four characters; of fewer bytes the last characters are "=".
std::array<char, 4> encoded(const unsigned char* bytes, std::size_t count) {
  const std::uint32_t all = static_cast<std::uint32_t>(bytes[0]) << 16 |
                            (count > 1 ? static_cast<std::uint32_t>(bytes[1]) << 8 : 0) |
                            (count > 2 ? bytes[2] : 0u);
  return {alphabet[all >> 18], alphabet[all >> 12 & 63], count > 1 ? alphabet[all >> 6 & 63] : '=',
          count > 2 ? alphabet[all & 63] : '='};
}

// Four characters at a time. `take` gets the bytes and answers false when it has no room for them; the result
// is how much of the text was taken.
template <typename Take>
std::size_t decode(std::string_view text, Take take) {
  std::uint32_t bits = 0;
  std::size_t inGroup = 0, firstPadding = 4, taken = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char* const found = text[i] ? std::strchr(alphabet, text[i]) : nullptr;
    if (!found && text[i] != '=') {
      if (inGroup == 0) taken = i + 1;
      continue;
    }
    if (!found) firstPadding = std::min(firstPadding, inGroup);
    bits = bits << 6 | (found ? static_cast<std::uint32_t>(found - alphabet) : 0);
    if (++inGroup < 4) continue;
    static constexpr std::size_t counts[] = {0, 1, 1, 2, 3};
    const char bytes[] = {static_cast<char>(bits >> 16), static_cast<char>(bits >> 8),
                          static_cast<char>(bits)};
    if (!take(std::string_view(bytes, counts[firstPadding]))) return taken;
    taken = i + 1;
    bits = 0;
    inGroup = 0;
    firstPadding = 4;
  }
  return taken;
}

OSErr asHandle(const std::string& text, Handle* handle) {
  return QRMemPtrToHand(text.data(), handle, static_cast<Size>(text.size()));
}

void appendUTF8(std::string* text, std::uint32_t code) {
  if (code < 0x80) {
    *text += static_cast<char>(code);
    return;
  }
  int more = 1;
  while (more < 5 && code >> (5 * more + 6) != 0) ++more;
  *text += static_cast<char>((0xFF00u >> (more + 1)) | code >> (6 * more));
  while (more-- > 0) *text += static_cast<char>(0x80 | (code >> (6 * more) & 0x3F));
}

// One UTF-16 unit; the first half of a pair waits for the second.
void appendUnit(std::string* text, std::uint32_t unit, std::uint32_t* pending) {
  if (unit >= 0xD800 && unit < 0xDC00) {
    *pending = unit;
    return;
  }
  const bool endsPair = unit >= 0xDC00 && unit < 0xE000 && *pending != 0;
  appendUTF8(text, endsPair ? ((*pending - 0xD800) << 10) + (unit - 0xDC00) + 0x10000 : unit);
  *pending = 0;
}

}  // namespace

std::uint32_t KMSGetBase64MaxEncodeLength(std::uint32_t length) { return (length + 2) / 3 * 4 + 12; }
std::uint32_t KMSGetBase64MaxDecodeLength(std::uint32_t length) { return length; }

OSErr KMSBase64EncodeToBuffer(const void* bytes, std::uint32_t length, char* text, std::uint32_t* size) {
  if (!size) return paramErr;
  const std::uint32_t room = *size;
  const auto* next = static_cast<const unsigned char*>(bytes);
  *size = 0;
  for (; length > 0 && room - *size >= 4; *size += 4) {
    const std::uint32_t count = std::min(length, 3u);
    std::memcpy(text + *size, encoded(next, count).data(), 4);
    next += count;
    length -= count;
  }
  return length == 0 ? noErr : paramErr;
}
OSErr KMSBase64Encode(const void* bytes, std::uint32_t length, Handle* text) {
  if (!text || (!bytes && length > 0)) return paramErr;
  OSErr error = noErr;
  std::uint32_t size = KMSGetBase64MaxEncodeLength(length);
  OwnedHandle made(QRMemNewHandle(static_cast<Size>(size), &error));
  *text = nullptr;
  if (error != noErr) return error;
  error = KMSBase64EncodeToBuffer(bytes, length, *Handle{made}, &size);
  if (error == noErr) error = QRMemSetHandleSize(made, static_cast<Size>(size));
  if (error == noErr) *text = made.release();
  return error;
}

OSErr KMSBase64DecodeToBuffer(const char* text, std::uint32_t* length, void* bytes, std::uint32_t* size) {
  if (!length || !size) return paramErr;
  char* const start = static_cast<char*>(bytes);
  std::uint32_t used = 0;
  *length = static_cast<std::uint32_t>(decode({text, *length}, [&](std::string_view part) {
    if (part.size() > *size - used) return false;
    std::memcpy(start + used, part.data(), part.size());
    used += static_cast<std::uint32_t>(part.size());
    return true;
  }));
  *size = used;
  return noErr;
}
OSErr KMSBase64Decode(const char* text, std::uint32_t length, Handle* bytes) {
  return withoutExceptions([&]() -> OSErr {
    if (!bytes || (!text && length > 0)) return paramErr;
    std::string decoded;
    decode({text, length}, [&](std::string_view part) {
      decoded += part;
      return true;
    });
    *bytes = nullptr;
    return asHandle(decoded, bytes);
  });
}

OSErr KMSProcessRawDataIntoUTF8(std::uint32_t unit, Handle utf8, std::uint32_t* pending) {
  return withoutExceptions([&]() -> OSErr {
    if (!pending) return paramErr;
    std::string text;
    appendUnit(&text, unit, pending);
    return QRMemPtrAndHand(text.data(), utf8, static_cast<Size>(text.size()));
  });
}

OSErr KMSConvertBufferToUTF8(const void* text, std::uint32_t length, Handle* utf8) {
  return withoutExceptions([&]() -> OSErr {
    if (!text || !utf8) return paramErr;
    *utf8 = nullptr;
    std::string converted;
    std::uint32_t pending = 0;
    for (std::uint32_t i = 0; i < length; ++i) {
      appendUnit(&converted, static_cast<const unsigned char*>(text)[i], &pending);
    }
    return asHandle(converted, utf8);
  });
}

OSErr KMSConvertUTF8ToBuffer(const void* utf8, std::uint32_t length, Handle* text) {
  return withoutExceptions([&]() -> OSErr {
    if (!utf8 || !text) return paramErr;
    *text = nullptr;
    const auto* const bytes = static_cast<const unsigned char*>(utf8);
    std::string converted;
    for (std::uint32_t i = 0; i < length;) {
      // The first byte says how many follow.
      const std::uint32_t first = bytes[i++];
      const int more = first < 0xC0   ? 0
                       : first < 0xE0 ? 1
                       : first < 0xF0 ? 2
                       : first < 0xF8 ? 3
                       : first < 0xFC ? 4
                                      : 5;
      std::uint32_t code = more == 0 ? first : first & (0x3Fu >> more);
      for (int k = 0; k < more && i < length && (bytes[i] & 0xC0) == 0x80; ++k)
        code = code << 6 | (bytes[i++] & 0x3F);
      // The system's script has one byte for a character. Wide forms stand for ordinary ones.
      if (code >= 0xFF01 && code <= 0xFF5E) code -= 0xFF01 - '!';
      if (code < 0x100) converted += static_cast<char>(code);
    }
    return asHandle(converted, text);
  });
}

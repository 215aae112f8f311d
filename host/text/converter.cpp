/*
 * Converts text from one encoding to another in pieces of any length, through UTF-16 units as the
 * middle form. TECConvertText first completes a character kept from the call before, then converts
 * the new bytes and keeps a character cut at their end. TECFlushText belongs after the last piece:
 * it turns what is still kept into a replacement character. When the output runs full, both answer
 * textOutputFullErr, and the caller goes on with fresh room from the byte that was reported as
 * used.
 */
#include <algorithm>
#include <utility>

#include "host/errors.h"
#include "host/text.h"
#include "host/text/encodings.h"

namespace {

constexpr char16_t replacement = 0xFFFD;

// Where converted text goes.
struct Output {
  std::uint8_t* at;
  std::size_t room;

  // Writes units of whole characters, "?" for those that the encoding lacks. Answers how many it wrote: fewer
  // when the room is used up.
  std::size_t write(TextEncoding to, const char16_t* units, std::size_t count) {
    std::size_t written = 0;
    while (written < count && room > 0) {
      const Conversion part = append(to, units + written, count - written);
      // A "?" that finds no room leaves its character uncounted, so the caller still sees it as
      // not written.
      written += part.used;
      if (part.end != Conversion::unknown) break;
      if (append(to, u"?", 1).end == Conversion::full) break;
      written += part.length;
    }
    return written;
  }

 private:
  Conversion append(TextEncoding to, const char16_t* units, std::size_t count) {
    const Conversion part = encodeText(to, units, count, at, room);
    at += part.produced;
    room -= part.produced;
    return part;
  }
};

}  // namespace

struct TextConverter {
  const TextEncoding from, to;
  // A character whose rest is still to come, or which found no room.
  std::uint8_t kept[8] = {};
  // At most four are in use: a cut character has three bytes at most, and convertKept adds one
  // before it converts again.
  std::size_t keptCount = 0;

  // Converts the text up to a character that is cut or finds no room, which the second value tells apart.
  std::pair<std::size_t, bool> convert(const std::uint8_t* text, std::size_t length, Output& out) const {
    std::size_t used = 0;
    while (used < length) {
      char16_t units[1024];
      const Conversion part = decodeText(from, text + used, length - used, units, std::size(units));
      const std::size_t written = out.write(to, units, part.produced);
      if (written < part.produced) {
        // Only whole characters are written, so decoding again with room for just those units
        // tells how many bytes they came from.
        return {used + decodeText(from, text + used, length - used, units, written).used, false};
      }
      used += part.used;
      if (part.end == Conversion::cut) break;
      if (part.end != Conversion::unknown) continue;
      // Malformed input becomes U+FFFD, or "?" where the target lacks that. Without room, the
      // malformed bytes stay unused and are met again.
      if (out.write(to, &replacement, 1) == 0) return {used, false};
      used += part.length;
    }
    return {used, true};
  }

  // Converts what was kept, with the help of the bytes behind it. False: no room.
  bool convertKept(const std::uint8_t*& text, const std::uint8_t* end, Output& out) {
    // Bytes are borrowed one at a time, so that no more than the kept character needs is taken
    // from the text. With E2 82 kept in UTF-8, a following AC completes U+20AC.
    while (keptCount) {
      const auto [used, fits] = convert(kept, keptCount, out);
      std::copy(kept + used, kept + keptCount, kept);
      keptCount -= used;
      if (!fits) return false;
      if (keptCount == 0 || text == end) break;
      kept[keptCount++] = *text++;
    }
    return true;
  }
};

OSErr TECCreateConverter(TextConverter** converter, TextEncoding from, TextEncoding to) {
  return withoutExceptions([&]() -> OSErr {
    if (!converter) return paramErr;
    *converter = nullptr;
    if (!isKnownEncoding(from) || !isKnownEncoding(to)) return textEncodingUnknownErr;
    *converter = new TextConverter{from, to};
    return noErr;
  });
}

OSErr TECConvertText(TextConverter* converter, const void* text, Size length, Size* used, void* out,
                     Size room, Size* produced) {
  return withoutExceptions([&]() -> OSErr {
    if (!converter || length < 0 || room < 0) return paramErr;
    const auto* const begin = static_cast<const std::uint8_t*>(text);
    const auto* const end = begin + length;
    const auto* at = begin;
    Output target{static_cast<std::uint8_t*>(out), static_cast<std::size_t>(room)};
    bool fits = converter->convertKept(at, end, target);
    if (fits && at < end) {
      const auto result = converter->convert(at, end - at, target);
      at += result.first;
      fits = result.second;
      if (fits) {
        // Nothing kept is overwritten here: convertKept only leaves bytes behind when the text is
        // at its end or the room is gone. The bytes kept now count as used.
        converter->keptCount = end - at;
        std::copy(at, end, converter->kept);
        at = end;
      }
    }
    if (used) *used = at - begin;
    if (produced) *produced = room - target.room;
    return fits ? noErr : textOutputFullErr;
  });
}

OSErr TECFlushText(TextConverter* converter, void* out, Size room, Size* produced) {
  return withoutExceptions([&]() -> OSErr {
    if (!converter || room < 0) return paramErr;
    Output target{static_cast<std::uint8_t*>(out), static_cast<std::size_t>(room)};
    const std::uint8_t* nothing = nullptr;
    bool fits = converter->convertKept(nothing, nothing, target);
    if (fits && converter->keptCount) {
      // The kept bytes are dropped only once the replacement is written, so a flush that found no
      // room can be repeated.
      fits = target.write(converter->to, &replacement, 1) == 1;
      if (fits) converter->keptCount = 0;
    }
    if (produced) *produced = room - target.room;
    return fits ? noErr : textOutputFullErr;
  });
}

OSErr TECDisposeConverter(TextConverter* converter) {
  delete converter;
  return noErr;
}

TextEncoding GetApplicationTextEncoding() { return encodingUTF8; }

TextEncoding FSGetDefaultTextEncoding() { return encodingRoman; }

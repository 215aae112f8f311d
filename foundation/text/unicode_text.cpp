// Counting and converting the characters of Unicode text.
#include <algorithm>
#include <iterator>

#include "host/errors.h"
#include "kinemo/text_encodings.h"

namespace {

// The public calls that take an encoding refuse other with paramErr.
enum class Form { utf8, highByteFirst, lowByteFirst, other };

Form formOf(TextEncoding encoding) {
  // UTF-8 has to match as a whole value, while the 16-bit forms may vary in their low byte.
  if (encoding == 0x08000100) return Form::utf8;
  const std::uint32_t format = encoding >> 26 & 15;
  if ((encoding & 0xFF00) != 0x0100) return Form::other;
  if (format == 0 || format == 4) return Form::highByteFirst;
  return format == 5 ? Form::lowByteFirst : Form::other;
}

// By the lead byte alone; one that cannot lead counts for itself.
std::uint32_t utf8Length(std::uint8_t lead) {
  // This covers ASCII, bytes that only continue a sequence, and 0xC0 and 0xC1. Counting them as 1
  // keeps the loops moving forward.
  if (lead < 0xC2 || lead > 0xF4) return 1;
  return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}

// Clients compute counts; one below 0 is none.
std::int32_t limited(std::uint32_t count) { return std::max(static_cast<std::int32_t>(count), 0); }

// Sequences of up to six bytes, as in the encoding's first definition.
int trailingBytesForUTF8(std::uint8_t lead) {
  if (lead < 0xC0) return 0;
  if (lead < 0xE0) return 1;
  if (lead < 0xF0) return 2;
  if (lead < 0xF8) return 3;
  return lead < 0xFC ? 4 : 5;
}
// What the marks of a sequence add up to.
constexpr std::uint32_t offsetsFromUTF8[] = {0, 0x3080, 0xE2080, 0x3C82080, 0xFA082080, 0x82082080};
// Indexed by the number of bytes after the first, as is offsetsFromUTF8.
constexpr std::uint8_t firstByteMarks[] = {0, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC};
// The first character that no longer fits into 1, 2, 3, 4 or 5 bytes. 0x7F takes one byte and 0x80
// takes two.
constexpr std::uint32_t firstOfNextLength[] = {0x80, 0x800, 0x10000, 0x200000, 0x4000000};

}  // namespace

// The call gets no length for the text, so the caller must make sure that it holds all the
// characters skipped and counted. The skipped ones are not part of the result.
OSErr KMCountUTF8BytesForCharacters(const void* text, std::uint32_t skip, std::uint32_t characters,
                                    std::uint32_t* bytes) {
  if (!text || !bytes) return paramErr;
  const auto* start = static_cast<const std::uint8_t*>(text);
  for (std::int32_t i = limited(skip); i > 0; --i) start += utf8Length(*start);
  const std::uint8_t* end = start;
  for (std::int32_t i = limited(characters); i > 0; --i) end += utf8Length(*end);
  *bytes = static_cast<std::uint32_t>(end - start);
  return noErr;
}

OSErr KMCountCharactersForUTF8Bytes(const void* text, std::uint32_t offset, std::uint32_t bytes,
                                    std::uint32_t* characters) {
  if (!text || !characters) return paramErr;
  // The offset is in bytes, not characters, and should lie at the start of a character.
  const auto* start = static_cast<const std::uint8_t*>(text) + offset;
  *characters = 0;
  // A character counts when it begins within the bytes, even if it ends beyond them. With
  // characters of 2 and 3 bytes, a count of 4 gives 2. The sum has 64 bits because the last step
  // can go past the largest 32-bit count.
  for (std::int64_t passed = 0; passed < limited(bytes); ++*characters) passed += utf8Length(start[passed]);
  return noErr;
}

OSErr KMConvertUnicodeCharacterToUTF8Bytes(std::uint32_t character, void* buffer, std::uint32_t size,
                                           std::uint32_t* bytes) {
  if (!buffer || !bytes) return paramErr;
  std::uint32_t length = 1;
  while (length <= std::size(firstOfNextLength) && character >= firstOfNextLength[length - 1]) ++length;
  // Nothing has been written at this point, so the buffer is unchanged when it is too small.
  if (size < length) return paramErr;
  auto* out = static_cast<std::uint8_t*>(buffer);
  // Fills the sequence from its end, six bits at a time, and leaves the top bits for the first
  // byte. 0x20AC gives 0xAC, then 0x82, and the remaining 2 joins the mark 0xE0 as 0xE2.
  for (std::uint32_t i = length - 1; i > 0; --i, character >>= 6) out[i] = 0x80 | (character & 0x3F);
  out[0] = static_cast<std::uint8_t>(firstByteMarks[length - 1] | character);
  *bytes = length;
  return noErr;
}

OSErr KMConvertUTF8BytesToUnicodeCharacter(const void* bytes, std::uint32_t length,
                                           std::uint32_t* character) {
  const auto* in = static_cast<const std::uint8_t*>(bytes);
  if (!bytes || !character || length == 0) return paramErr;
  const int trailing = trailingBytesForUTF8(*in);
  // The whole sequence must be there; bytes after it are ignored.
  if (length < static_cast<std::uint32_t>(trailing) + 1) return paramErr;
  std::uint32_t sum = 0;
  // The bytes are added with their marks still in them, and one subtraction then removes all the
  // marks. 0xE2 0x82 0xAC adds up to 0xE412C, and less 0xE2080 that is 0x20AC.
  for (int i = 0; i <= trailing; ++i) sum = (sum << 6) + in[i];
  *character = sum - offsetsFromUTF8[trailing];
  return noErr;
}

// In the 16-bit forms a character means one unit of two bytes, so skip makes no difference and the
// text is not read.
OSErr KMCountBytesForCharacters(const void* text, TextEncoding encoding, std::uint32_t skip,
                                std::uint32_t characters, std::uint32_t* bytes) {
  const Form form = formOf(encoding);
  if (!text || !bytes || form == Form::other) return paramErr;
  if (form == Form::utf8) return KMCountUTF8BytesForCharacters(text, skip, characters, bytes);
  *bytes = characters * 2;
  return noErr;
}

OSErr KMCountCharactersForBytes(const void* text, TextEncoding encoding, std::uint32_t offset,
                                std::uint32_t bytes, std::uint32_t* characters) {
  const Form form = formOf(encoding);
  if (!text || !characters || form == Form::other) return paramErr;
  // Only UTF-8 needs the offset, as its characters differ in length. In the 16-bit forms 7 bytes
  // simply give 3 characters.
  if (form == Form::utf8) return KMCountCharactersForUTF8Bytes(text, offset, bytes, characters);
  *characters = bytes / 2;
  return noErr;
}

OSErr KMConvertCharacterToBytes(std::uint32_t character, TextEncoding encoding, void* buffer,
                                std::uint32_t size, std::uint32_t* bytes) {
  const Form form = formOf(encoding);
  if (!buffer || !bytes || form == Form::other) return paramErr;
  if (form == Form::utf8) return KMConvertUnicodeCharacterToUTF8Bytes(character, buffer, size, bytes);
  if (size < 2) return paramErr;
  auto* out = static_cast<std::uint8_t*>(buffer);
  const auto high = static_cast<std::uint8_t>(character >> 8), low = static_cast<std::uint8_t>(character);
  // 0x20AC becomes 0x20 0xAC with the high byte first, and 0xAC 0x20 otherwise.
  out[0] = form == Form::highByteFirst ? high : low;
  out[1] = form == Form::highByteFirst ? low : high;
  *bytes = 2;
  return noErr;
}

OSErr KMConvertBytesToCharacter(const void* bytes, std::uint32_t length, TextEncoding encoding,
                                std::uint32_t* character) {
  const Form form = formOf(encoding);
  if (!bytes || !character || form == Form::other) return paramErr;
  if (form == Form::utf8) return KMConvertUTF8BytesToUnicodeCharacter(bytes, length, character);
  // One unit is read, and bytes after it are ignored.
  if (length < 2) return paramErr;
  const auto* in = static_cast<const std::uint8_t*>(bytes);
  *character = form == Form::highByteFirst ? in[0] << 8 | in[1] : in[1] << 8 | in[0];
  return noErr;
}

// Tells the format by the mark at the beginning and answers where the text after it starts. That
// pointer leads into the caller's buffer, as nothing is copied.
void KMIdentifyTextBufferFormat(const void* buffer, std::uint32_t length, std::uint32_t* format,
                                const void** text, std::uint32_t* textLength) {
  if (!format || !text || !textLength) return;
  // Without a buffer no mark can match, and the answer is format 2 with a null text of length 0.
  if (!buffer) length = 0;
  const auto* bytes = static_cast<const std::uint8_t*>(buffer);
  const auto begins = [&](std::initializer_list<std::uint8_t> mark) {
    // Keeps the comparison within the buffer when it is shorter than the mark.
    if (length < mark.size()) return false;
    const std::uint8_t* byte = bytes;
    for (std::uint8_t expected : mark) {
      if (*byte++ != expected) return false;
    }
    return true;
  };
  // Text without a mark keeps format 2 and is passed on whole. The numbers 2, 4 and 5 are the same
  // as in the format bits of an encoding: 0x08000100 has 2 there.
  std::uint32_t skipped = 0;
  *format = 2;
  if (begins({0xFE, 0xFF})) {
    *format = 4;
    skipped = 2;
  } else if (begins({0xFF, 0xFE})) {
    *format = 5;
    skipped = 2;
  } else if (begins({0xEF, 0xBB, 0xBF})) {
    // This mark belongs to UTF-8, so the format stays 2 and only the three bytes are skipped.
    skipped = 3;
  }
  *text = bytes + skipped;
  *textLength = length - skipped;
}

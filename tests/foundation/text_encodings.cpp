/*
 * Tests counting, converting and recognising text in Unicode and older encodings. Single
 * characters go to bytes and back, whole texts go through converted into a new handle, and marks
 * at the beginning of a buffer decide its format. The last test maps language codes to encodings
 * and scripts.
 */
#include "foundation/text_encodings.h"

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"

namespace {
// The low 16 bits name the character set, 0x100 for Unicode, and the bits from 26 up its form: 2
// for UTF-8, 4 for high byte first, 5 for low byte first. The test of byte order marks expects the
// same three numbers.
constexpr TextEncoding utf8 = 0x08000100, highFirst = 0x10000100, lowFirst = 0x14000100, roman = 0;

// Gives "none" if no handle was made, which sets a failure apart from an empty result.
std::string converted(TextEncoding from, TextEncoding to, const std::string& text, OSErr expected = 0) {
  OwnedHandle result;
  EXPECT_EQ(KMTextConvertBufferToHandle(from, to, text.data(), static_cast<Size>(text.size()), result.out()),
            expected);
  return result ? std::string(*result, static_cast<std::size_t>(QRMemGetHandleSize(result))) : "none";
}
}  // namespace

TEST(TextEncodings, CountsCharactersAndBytes) {
  const char text[] =
      "a\xC3\xA9\xE2\x82\xAC"
      "b";
  std::uint32_t count = 0;
  EXPECT_EQ(KMCountBytesForCharacters(text, utf8, 1, 2, &count), 0);
  // The characters have 1, 2, 3 and 1 bytes; skipping the first, the next two take 5.
  EXPECT_EQ(count, 5u);
  EXPECT_EQ(KMCountCharactersForBytes(text, utf8, 1, 5, &count), 0);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(KMCountUTF8BytesForCharacters(text, 1, static_cast<std::uint32_t>(-1), &count), 0);
  // More characters than could ever be there are no error, but the count is 0.
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(KMCountBytesForCharacters(text, highFirst, 1, 3, &count), 0);
  EXPECT_EQ(count, 6u);
  EXPECT_EQ(KMCountBytesForCharacters(text, roman, 1, 2, &count), paramErr);
}

TEST(TextEncodings, SingleCharactersThereAndBack) {
  const struct {
    std::uint32_t character;
    TextEncoding encoding;
    std::string bytes;
  } cases[] = {{0x20AC, utf8, "\xE2\x82\xAC"},
               {0x1F600, utf8, "\xF0\x9F\x98\x80"},
               {0x7FFFFFFF, utf8, "\xFD\xBF\xBF\xBF\xBF\xBF"},
               {0xE9, lowFirst, std::string("\xE9\0", 2)},
               {0xE9, highFirst, std::string("\0\xE9", 2)}};
  for (const auto& c : cases) {
    char buffer[8];
    std::uint32_t size = 0, character = 0;
    EXPECT_EQ(KMConvertCharacterToBytes(c.character, c.encoding, buffer, 8, &size), 0);
    EXPECT_EQ(std::string(buffer, size), c.bytes);
    EXPECT_EQ(KMConvertBytesToCharacter(buffer, size, c.encoding, &character), 0);
    EXPECT_EQ(character, c.character);
    EXPECT_EQ(KMConvertBytesToCharacter(buffer, size - 1, c.encoding, &character), paramErr);
    // Comes last, as the call may overwrite the size that the checks above need.
    EXPECT_EQ(KMConvertCharacterToBytes(c.character, c.encoding, buffer, size - 1, &size), paramErr);
  }
}

TEST(TextEncodings, ByteOrderMarks) {
  const struct {
    const char* bytes;
    std::uint32_t length, format, skipped;
  } cases[] = {{"\xFF\xFE\x41\0", 4, 5, 2},
               {"\xFE\xFF\0\x41", 4, 4, 2},
               {"\xEF\xBB\xBFx", 4, 2, 3},
               {"\xEF\xBB", 2, 2, 0},
               {"", 0, 2, 0}};
  for (const auto& c : cases) {
    std::uint32_t format = 0, length = 0;
    const void* text = nullptr;
    KMIdentifyTextBufferFormat(c.bytes, c.length, &format, &text, &length);
    EXPECT_EQ(format, c.format);
    // The answer points into the given buffer, just behind the mark; it is no copy.
    EXPECT_EQ(text, c.bytes + c.skipped);
    EXPECT_EQ(length, c.length - c.skipped);
  }
}

TEST(TextEncodings, ConvertsWholeTexts) {
  const std::string low("\xE9\0\x41\0", 4), high("\0\xE9\0\x41", 4);
  // Between equal encodings the bytes are copied as they are, even an odd one at the end. A change
  // of byte order drops it, since it is only half a character.
  EXPECT_EQ(converted(lowFirst, lowFirst, low + "x"), low + "x");
  // Plain 0x100, without a form, means high byte first.
  EXPECT_EQ(converted(lowFirst, 0x100, low + "x"), high);
  EXPECT_EQ(converted(0x100, lowFirst, high), low);
  EXPECT_EQ(converted(0x100, highFirst, high), high);
  EXPECT_EQ(converted(utf8, lowFirst,
                      "\xC3\xA9"
                      "A"),
            low);
  EXPECT_EQ(converted(lowFirst, utf8, low),
            "\xC3\xA9"
            "A");
  EXPECT_EQ(converted(utf8, 0xFFFF, "a", -8738), "none");
  // Longer than the handle that the conversion begins with.
  std::string wide;
  for (int i = 0; i < 700; ++i) wide += "\xC3\xA9";
  EXPECT_EQ(converted(roman, utf8, std::string(700, '\xE9')), wide);
}

TEST(TextEncodings, OfLanguages) {
  const struct {
    std::uint16_t language;
    std::uint32_t encoding, windows;
    std::int16_t script;
  } cases[] = {{11, 1, 0x420, 1},
               {21, 9, 0xFFFF, 9},
               {151, 0, 0x500, 0},
               {152, 0xFFFF, 0xFFFF, 32},
               {100, 0, 0, 0},
               {48, 7, 0x502, 7},
               {10 << 10 | 16 << 5 | 14 /* jpn */, 1, 0x420, 1}};
  for (const auto& c : cases) {
    // The values 9999 occur in no row, so an answer that is not written shows up.
    std::uint32_t encoding = 9999, windows = 9999;
    std::int16_t script = 9999;
    KMGetTextEncodingFromLangCode(c.language, &encoding, &windows, &script);
    EXPECT_EQ(encoding, c.encoding) << c.language;
    EXPECT_EQ(windows, c.windows) << c.language;
    EXPECT_EQ(script, c.script) << c.language;
  }
}

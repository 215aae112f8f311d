/*
 * Tests the conversion of text between encodings, through converters that are fed piece by piece
 * and through the inner functions beneath them. The helper drives a converter from creation to
 * flush and gives back the whole text, or a word that tells how it failed. The tests compare its
 * results with a table, with the text they started from, and with conversions in larger pieces.
 * Encodings that rest on the C library's tables are expected only where these exist.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <random>
#include <string>

#include "host/errors.h"
#include "host/text.h"
#include "host/text/encodings.h"

using namespace std::string_literals;

namespace {

constexpr bool hasLibraryTables = sizeof(void*) == 8;  // the second machine's C library has none

// Converts with so many bytes of text and of room at a time.
std::string convert(TextEncoding from, TextEncoding to, const std::string& text, std::size_t piece = 1 << 20,
                    std::size_t room = 1 << 20) {
  TextConverter* converter;
  if (TECCreateConverter(&converter, from, to) != noErr) return "unknown";
  std::string result, buffer(room, '\0');
  Size used, produced;
  // Moves on by what was used and not by what was offered. After success the whole piece is used,
  // even if it ends inside a character, whose beginning the converter keeps. When the room is
  // full, the rest is offered again.
  for (std::size_t at = 0; at < text.size(); at += used) {
    const Size length = std::min(piece, text.size() - at);
    const OSErr error =
        TECConvertText(converter, text.data() + at, length, &used, buffer.data(), room, &produced);
    result.append(buffer, 0, produced);
    EXPECT_TRUE(error == noErr ? used == length : error == textOutputFullErr);
    // Full without any output means that the same call would repeat for ever.
    if (error && !produced) return "stuck";
  }
  // What was kept back may need more than one call to come out. The last call ends the loop, and
  // its output is added after it.
  while (TECFlushText(converter, buffer.data(), room, &produced) == textOutputFullErr && produced) {
    result.append(buffer, 0, produced);
  }
  result.append(buffer, 0, produced);
  TECDisposeConverter(converter);
  return result;
}

}  // namespace

TEST(Conversion, KnowsTheEncodings) {
  // Characters that a one-byte target lacks become '?', and bytes without meaning become U+FFFD.
  // In \xC0\xAF\xED\xA0\x80 each byte gives one, while the unfinished \xE2\x82 at the end gives
  // one in all. The suffix s keeps the zero bytes in a text.
  const struct {
    TextEncoding from, to;
    std::string text, expected;
  } cases[] = {
      {encodingRoman, encodingUTF8, "A\xA9\xC9\x85", "A\u00A9\u2026\u00C9"},
      {encodingFileNames, encodingUTF16, "\x80", "\x20\xAC"},
      {encodingUTF8, encodingRoman, "\u00C9\u2026\u4E00\U0001F600.", "\x85\xC9??."},
      {encodingWindowsLatin1, encodingUTF8, "\x85\xC9", "\u2026\u00C9"},
      {encodingUTF8, encodingASCII, "na\u00EFve", "na?ve"},
      {encodingUTF8, encodingUTF16, "a\U0001F600", "\0a\xD8\x3D\xDE\x00"s},
      {encodingUTF8, encodingUTF16BigEndian, "a", "\0a"s},
      {encodingUTF8, encodingUTF16LittleEndian, "a\U0001F600", "a\0\x3D\xD8\x00\xDE"s},
      {encodingUTF16LittleEndian, encodingUTF8, "\x3D\xD8\x00\xDE"s, "\U0001F600"},
      // Bytes that mean nothing: a lone surrogate, a longer form than needed, an end inside a character.
      {encodingUTF16, encodingUTF8, "\xD8\x3D\0a"s, "\uFFFDa"},
      {encodingUTF8, encodingUTF8, "\xC0\xAF\xED\xA0\x80.\xE2\x82", "\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD.\uFFFD"},
      {encodingASCII, encodingUTF8, "a\xE9", "a\uFFFD"},
      {encodingUTF16, encodingRoman, "\0a\0"s, "a?"},
      {38, encodingUTF8, "\xE9", "\u00E9"},
      {encodingUTF8, 0xFFFF, "a", "unknown"},
      {0x0C000100, encodingUTF8, "a", "unknown"},
      {0x501, encodingUTF8, "\xB3", hasLibraryTables ? "\u0142" : "unknown"},
      {7, encodingUTF8, "\xC4\xE0", hasLibraryTables ? "\u0414\u0430" : "unknown"},
      {0x420, encodingUTF8, "a\x93\xFA\x96{\xB1", hasLibraryTables ? "a\u65E5\u672C\uFF71" : "unknown"},
      {encodingUTF8, 0x421, "\u4E2D\u00E9.", hasLibraryTables ? "\xD6\xD0\xA8\xA6." : "unknown"},
      {3, encodingUTF8, "\xC7\xD1", hasLibraryTables ? "\uD55C" : "unknown"},
      {encodingUTF8, 2, "\u4E2D", hasLibraryTables ? "\xA4\xA4" : "unknown"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(convert(each.from, each.to, each.text), each.expected)
        << std::hex << each.from << " " << each.to;
  }
}

// The way there and back gives the same 256 bytes only if no two of them share a character and
// none is lost.
TEST(Conversion, EveryByteOfHaldenRomanSurvives) {
  std::string all;
  for (int c = 0; c < 256; ++c) all += static_cast<char>(c);
  for (const TextEncoding other : {encodingUTF8, encodingUTF16, encodingUTF16LittleEndian}) {
    EXPECT_EQ(convert(other, encodingRoman, convert(encodingRoman, other, all)), all);
  }
}

TEST(Conversion, SmallPiecesAndLittleRoomGiveTheSameText) {
  // The fixed seed makes a failure come again.
  std::mt19937 random(1);
  // Many lead bytes, surrogates and characters that the targets lack.
  const std::string parts[] = {"a",    "\xE2\x82\xAC", "\xF0\x9F\x98\x80", "\xE2\x82", "\xC3", "\xD8",
                               "\x3D", "\xDE"};
  for (int round = 0; round < 200; ++round) {
    std::string text;
    for (int i = 0; i < 12; ++i) text += parts[random() % std::size(parts)];
    for (const TextEncoding from : {encodingUTF8, encodingUTF16, encodingUTF16LittleEndian, encodingRoman}) {
      for (const TextEncoding to : {encodingUTF8, encodingUTF16, encodingRoman}) {
        const std::string whole = convert(from, to, text);
        // Pieces have 1 to 5 bytes and the room 4 to 8. Four is the least that holds the longest
        // character, in UTF-8 as well as in a pair of UTF-16 units.
        EXPECT_EQ(convert(from, to, text, 1 + random() % 5, 4 + random() % 5), whole);
      }
    }
  }
}

TEST(Conversion, InnerFunctionsStopBeforeWhatTheyCannotConvert) {
  char16_t units[4];
  // The last character needs two units, but after a and b one of the three is left. It is not
  // split: two bytes are used, and the caller can go on from there.
  Conversion result = decodeText(encodingUTF8, "ab\U0001F600", 6, units, 3);
  EXPECT_EQ(result.end, Conversion::full);
  EXPECT_EQ(result.used, 2u);
  // Without a buffer the units are merely counted: two letters and a pair make 4.
  result = decodeText(encodingUTF8, "ab\U0001F600", 6, nullptr, 0);
  EXPECT_EQ(result.end, Conversion::finished);
  EXPECT_EQ(result.produced, 4u);
  char bytes[8];
  // The call stops before the character that ASCII lacks, and length tells how many units it
  // takes, here 2, so that a caller can step over it.
  result = encodeText(encodingASCII, u"a\U0001F600", 3, bytes, sizeof bytes);
  EXPECT_EQ(result.end, Conversion::unknown);
  EXPECT_EQ(result.used, 1u);
  EXPECT_EQ(result.length, 2u);
  // Two of the three units end inside the pair, which is told apart from a character that cannot
  // be converted.
  result = encodeText(encodingUTF8, u"a\U0001F600", 2, bytes, sizeof bytes);
  EXPECT_EQ(result.end, Conversion::cut);
}

TEST(Conversion, TablesThatCannotBeReadOnceAreReadLater) {
  if (!hasLibraryTables) GTEST_SKIP();
  // The Greek table must not have been used earlier in the process, or it could be at hand without
  // opening anything.
  constexpr TextEncoding eastern = 0x501, greek = 0x503;
  EXPECT_EQ(convert(eastern, encodingUTF8, "\xE8"), "\u010D");
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  // Only the soft limit drops to zero. The hard one stays, so that the usual limit can be set
  // again.
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const std::string without = convert(greek, encodingUTF8, "\xE1");
  // The limit goes back before anything is checked. The second try must then succeed, so the
  // failure may not be remembered.
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(without, "unknown");
  EXPECT_EQ(convert(greek, encodingUTF8, "\xE1"), "\u03B1");
}

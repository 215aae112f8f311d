#include "host/mirel/string.h"

#include <gtest/gtest.h>

#include <locale.h>

#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "host/mirel/number.h"
#include "host/same_letters.h"
#include "tests/host/mirel/support.h"

namespace {

constexpr MRRange all{0, INT32_MAX};

std::string bytesOf(MRDataRef data) {
  return {reinterpret_cast<const char*>(MRDataGetBytes(data)),
          static_cast<std::size_t>(MRDataGetLength(data))};
}

TEST(Strings, EveryEncodingThereAndBack) {
  using namespace std::string_literals;
  const struct {
    TextEncoding encoding;
    const char* text;
    std::string bytes;     // as MRStringGetBytes gives them
    std::string external;  // with a byte-order mark, if any
  } cases[] = {
      {encodingASCII, "Clip 1", "Clip 1", "Clip 1"},
      {encodingRoman, "Größe™", "Gr\xF6\xDF\x65\x99", "Gr\xF6\xDF\x65\x99"},
      {encodingWindowsLatin1, "Größe™", "Gr\xF6\xDF\x65\x99", "Gr\xF6\xDF\x65\x99"},
      {encodingUTF8, "ö€𝄞", "ö€𝄞", "ö€𝄞"},
      {encodingUTF16, "ö𝄞", "\0\xF6\xD8\x34\xDD\x1E"s, "\xFE\xFF\0\xF6\xD8\x34\xDD\x1E"s},
      {encodingUTF16LittleEndian, "ö𝄞", "\xF6\0\x34\xD8\x1E\xDD"s, "\xF6\0\x34\xD8\x1E\xDD"s},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.encoding);
    const auto string = str(c.text);
    char buffer[32];
    MRIndex used = 0;
    EXPECT_EQ(MRStringGetBytes(string, all, c.encoding, 0, false, buffer, sizeof buffer, &used),
              MRStringGetLength(string));
    EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(used)), c.bytes);
    EXPECT_LE(used, MRStringGetMaximumSizeForEncoding(MRStringGetLength(string), c.encoding));

    const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, string, c.encoding, 0));
    EXPECT_EQ(bytesOf(data), c.external);
    EXPECT_EQ(textOf(MRStringCreateWithBytes(nullptr, MRDataGetBytes(data), MRDataGetLength(data), c.encoding,
                                             true)),
              c.text);
  }
  // The mark decides, and goes; without `external` it is a character.
  EXPECT_EQ(textOf(MRStringCreateWithBytes(nullptr, "\xFF\xFE\x41\0", 4, encodingUTF16, true)), "A");
  EXPECT_EQ(textOf(MRStringCreateWithBytes(nullptr, "\xEF\xBB\xBF\x41", 4, encodingUTF8, true)), "A");
  EXPECT_EQ(textOf(MRStringCreateWithBytes(nullptr, "\xEF\xBB\xBF\x41", 4, encodingUTF8, false)),
            "\uFEFF"
            "A");
}

TEST(Strings, BytesThatAreNoTextGiveNull) {
  EXPECT_EQ(MRStringCreateWithCString(nullptr, "a\xC3", encodingUTF8), nullptr);
  EXPECT_EQ(MRStringCreateWithCString(nullptr, "\xE9", encodingASCII), nullptr);
  EXPECT_EQ(MRStringCreateWithBytes(nullptr, "abc", 3, encodingUTF16, false), nullptr);
  EXPECT_EQ(MRStringCreateWithBytes(nullptr, "abc", 3, 0x7777, false), nullptr);
  EXPECT_EQ(MRStringCreateWithBytes(nullptr, "abc", -1, encodingASCII, false), nullptr);
}

TEST(Strings, ConvertingStopsAtTheBufferAndAtUnknownCharacters) {
  const struct {
    const char* text;
    TextEncoding encoding;
    std::uint8_t loss;
    MRIndex size, converted;
    std::string bytes;
  } cases[] = {
      {"añ𝄞b", encodingUTF8, 0, 99, 5, "añ𝄞b"},
      {"añ𝄞b", encodingUTF8, 0, 6, 2, "añ"},  // the next character has four bytes
      {"añ𝄞b", encodingUTF8, 0, 2, 1, "a"},
      {"añ𝄞b", encodingASCII, 0, 99, 1, "a"},
      {"añ𝄞b", encodingASCII, '?', 99, 5, "a??b"},  // one for the pair
      {"añ𝄞b", encodingASCII, '?', 2, 2, "a?"},
      {"añ𝄞b", encodingASCII, '?', 0, 0, ""},
  };
  for (const auto& c : cases) {
    const auto string = str(c.text);
    char buffer[16];
    MRIndex used = 0;
    EXPECT_EQ(MRStringGetBytes(string, all, c.encoding, c.loss, false, buffer, c.size, &used), c.converted);
    EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(used)), c.bytes);
    if (c.size != 99) continue;
    MRIndex measured = 0;
    EXPECT_EQ(MRStringGetBytes(string, all, c.encoding, c.loss, false, nullptr, 0, &measured), c.converted);
    EXPECT_EQ(measured, used);
  }
  // Half a pair is no character.
  const UniChar half[] = {'a', 0xD834};
  const Owned<MRStringRef> broken(MRStringCreateWithCharacters(nullptr, half, 2));
  char buffer[8];
  EXPECT_EQ(MRStringGetBytes(broken, all, encodingUTF8, 0, false, buffer, 8, nullptr), 1);
  EXPECT_EQ(MRStringGetBytes(broken, all, encodingUTF8, '?', false, buffer, 8, nullptr), 2);
}

TEST(Strings, ShortBuffersAnswerFalseAndHoldNoHalves) {
  char c[5];
  EXPECT_TRUE(MRStringGetCString(MRLiteral("four"), c, 5, encodingASCII));
  EXPECT_STREQ(c, "four");
  EXPECT_FALSE(MRStringGetCString(MRLiteral("fives"), c, 5, encodingASCII));
  EXPECT_STREQ(c, "");
  EXPECT_FALSE(MRStringGetCString(MRLiteral("ö"), c, 5, encodingASCII));

  unsigned char p[256];
  EXPECT_TRUE(MRStringGetPString(MRLiteral("four"), p, 5, encodingASCII));
  EXPECT_EQ(textOf(MRStringCreateWithPString(nullptr, p, encodingASCII)), "four");
  const Owned<MRStringRef> tooLong(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%256d"), 1));
  EXPECT_FALSE(MRStringGetPString(tooLong, p, 300, encodingASCII));
  EXPECT_EQ(p[0], 0);
}

TEST(Strings, TheSmallestEncodingHoldsEverything) {
  const struct {
    const char* text;
    TextEncoding encoding;
  } cases[] = {{"plain", encodingASCII},
               {"Größe", encodingRoman},

               {"plain €uro Ж", encodingUTF8},
               {"漢字漢字", encodingUTF16}};
  for (const auto& c : cases) EXPECT_EQ(MRStringGetSmallestEncoding(str(c.text)), c.encoding) << c.text;
}

TEST(Strings, FormatsTakeNumbersTextAndObjects) {
  // The comma of the user's locale has no place here.
  setlocale(LC_ALL, "de_DE.UTF-8");
  const auto format = [](const char* pattern, auto... arguments) {
    return textOf(MRStringCreateWithFormat(nullptr, nullptr, str(pattern), arguments...));
  };
  const auto number = [](double value) {
    return Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberFloat64, &value));
  };
  EXPECT_EQ(format("%d%% of %ld, %lld and %hhd", 50, 200L, 1LL << 40, 300),
            "50% of 200, 1099511627776 and 44");
  EXPECT_EQ(format("%5.2f|%-4d|%04x|%+i|%*d|%.*f", 3.14159, 7, 255, 3, 4, 9, 1, 2.25),
            " 3.14|7   |00ff|+3|   9|2.2");
  EXPECT_EQ(format("%s, %.2s, %5s|%c%c", "Größe", "abc", "ö", 'x', '\xA9'), "Größe, ab,     ö|x©");
  EXPECT_EQ(format("%@/%@ %@ %@", str("a€").get(), number(-0.25).get(), number(1e21).get(), kMRBooleanTrue),
            "a€/-0.25 1000000000000000000000 true");
  EXPECT_EQ(format("%4@|%@|%s", str("ab").get(), nullptr, static_cast<const char*>(nullptr)),
            "  ab|(null)|(null)");
  int untouched = 5;
  EXPECT_EQ(format("a%nb", &untouched), "ab");
  EXPECT_EQ(untouched, 5);
  EXPECT_EQ(format("%d %y %d", 1, 2, 3), "1 %y %d");
  EXPECT_EQ(format("end %"), "end %");
  EXPECT_EQ(format("%300d", 1).size(), 300u);

  const Owned<MRMutableStringRef> string(MRStringCreateMutable(nullptr, 0));
  MRStringAppendFormat(string, nullptr, MRLiteral("%d "), 1);
  MRStringAppendFormat(string, nullptr, MRLiteral("%d"), 2);
  EXPECT_EQ(text(string), "1 2");
}

TEST(Strings, ComparingAndSearching) {
  const struct {
    const char *a, *b;
    std::uint32_t options;
    int order;
  } orders[] = {{"a", "a", 0, 0},
                {"a", "b", 0, -1},
                {"B", "a", 0, -1},
                {"B", "a", kMRCompareCaseInsensitive, 1},
                {"ab", "a", 0, 1},
                {"", "a", 0, -1},
                {"ÀЖ", "àж", kMRCompareCaseInsensitive, 0},
                {"～", "𝄞", 0, 1}};  // the order of the units, not of the characters
  for (const auto& c : orders) {
    EXPECT_EQ(MRStringCompare(str(c.a), str(c.b), c.options), c.order) << c.a << c.b;
    EXPECT_EQ(MRStringCompare(str(c.b), str(c.a), c.options), -c.order) << c.a << c.b;
  }

  const auto string = str("a/B/b/a");
  const struct {
    const char* find;
    MRRange range;
    std::uint32_t options;
    MRIndex place;  // -1: absent
  } searches[] = {{"/", all, 0, 1},       {"/", all, kMRCompareBackwards, 5},
                  {"/", {2, 2}, 0, 3},    {"/", {2, 1}, 0, -1},
                  {"b", all, 0, 4},       {"b", all, kMRCompareCaseInsensitive, 2},
                  {"a/B/b/a", all, 0, 0}, {"a/B/b/a/", all, 0, -1},
                  {"", all, 0, -1}};
  for (const auto& c : searches) {
    MRRange found{-1, 0};
    EXPECT_EQ(MRStringFind(string, str(c.find), c.range, c.options, &found), c.place >= 0);
    EXPECT_EQ(found.location, c.place) << c.find;
  }
  EXPECT_TRUE(MRCharacterIsUppercase(u'Ä') && MRCharacterIsUppercase(u'Z') && MRCharacterIsUppercase(u'Ÿ'));
  EXPECT_FALSE(MRCharacterIsUppercase(u'ä') || MRCharacterIsUppercase(u'1') || MRCharacterIsUppercase(u'ſ'));
}

#ifndef __powerpc__  // which is built without HarfBuzz
TEST(Strings, FindingLettersWithAccentsHoweverTheyAreWritten) {
  const struct {
    const char *text, *find;
    std::uint32_t options;
    MRIndex place, length;
  } cases[] = {
      {"un cafe\u0301 noir", "caf\u00E9", 0, 3, 5},
      {"un caf\u00E9 noir", "cafe\u0301 n", 0, 3, 6},
      {"CAFE\u0301", "caf\u00E9", kMRCompareCaseInsensitive, 0, 5},
      {"\u00E9 e\u0301 \u00E9 e", "\u00E9", kMRCompareBackwards, 5, 1},
      {"a\u0323\u0302", "\u1EAD", 0, 0, 3},       // two accents
      {"\u00E2\u0323", "\u1EAD", 0, 0, 2},        // the upper one was typed first
      {"\uD55C", "\u1112\u1161\u11AB", 0, 0, 1},  // a syllable
      {"a \u1EAD", "\u00E2", 0, -1, 0},           // another letter
      {"cafe", "caf\u00E9", 0, -1, 0},
  };
  for (const auto& c : cases) {
    MRRange found{-1, 0};
    FindSameLetters(str(c.text), str(c.find), all, c.options, &found);
    EXPECT_EQ(found.location, c.place) << c.text << ", " << c.find;
    EXPECT_EQ(found.length, c.length) << c.text << ", " << c.find;
  }
}
#endif

TEST(Strings, Changing) {
  const struct {
    const char *text, *find, *with;
    MRRange range;
    std::uint32_t options;
    MRIndex count;
    const char* result;
  } cases[] = {{"a%20b%20c", "%20", " ", all, 0, 2, "a b c"},
               {"aaa", "aa", "b", all, 0, 1, "ba"},
               {"aaa", "aa", "b", all, kMRCompareBackwards, 1, "ab"},
               {"xAxax", "a", "", all, kMRCompareCaseInsensitive, 2, "xxx"},
               {"aaaa", "a", "bb", {1, 2}, 0, 2, "abbbba"},
               {"a", "", "b", all, 0, 0, "a"}};
  for (const auto& c : cases) {
    const Owned<MRMutableStringRef> string(MRStringCreateMutableCopy(nullptr, str(c.text)));
    EXPECT_EQ(MRStringFindAndReplace(string, str(c.find), str(c.with), c.range, c.options), c.count);
    EXPECT_EQ(text(string), c.result);
  }

  const Owned<MRMutableStringRef> string(MRStringCreateMutableCopy(nullptr, MRLiteral(" \t0123 \r\n")));
  MRStringTrimWhitespace(string);
  MRStringReplace(string, {1, 2}, MRLiteral("-"));
  EXPECT_EQ(text(string), "0-3");
  for (int i = 0; i < 3; ++i) MRStringAppend(string, string);
  EXPECT_EQ(text(string), "0-30-30-30-30-30-30-30-3");
  const Owned<MRStringRef> copy(MRStringCreateCopy(nullptr, string));
  MRStringReplace(string, all, MRLiteral("  "));
  MRStringTrimWhitespace(string);
  EXPECT_EQ(text(string), "");
  EXPECT_EQ(MRStringGetLength(copy), 24);
  EXPECT_EQ(textOf(MRStringCreateWithSubstring(nullptr, copy, {22, 99})), "-3");
}

TEST(Strings, SplittingAndJoining) {
  const struct {
    const char *text, *separator;
    MRIndex parts;
  } cases[] = {{"a,,b", ",", 3}, {"", ",", 1}, {",", ",", 2}, {"abc", "", 1}, {"a::b", "::", 2}};
  for (const auto& c : cases) {
    const Owned<MRArrayRef> parts(MRStringSplit(str(c.text), str(c.separator)));
    EXPECT_EQ(MRArrayGetCount(parts), c.parts) << c.text;
    EXPECT_EQ(textOf(MRStringJoin(parts, str(c.separator))), c.text);
  }
}

TEST(Strings, WholeNumbersInText) {
  const struct {
    const char* text;
    std::int32_t value;
  } cases[] = {{" -12px", -12},
               {"+7", 7},
               {"x1", 0},
               {"", 0},
               {"99999999999", INT32_MAX},
               {"-99999999999", INT32_MIN}};
  for (const auto& c : cases) EXPECT_EQ(MRStringGetIntValue(str(c.text)), c.value) << c.text;
}

TEST(Strings, DirectPointersShowTheSameText) {
  const auto string = str("plain");
  EXPECT_EQ(std::u16string(MRStringPeekCharacters(string), 5), u"plain");
  EXPECT_STREQ(MRStringPeekCString(string, encodingUTF8), "plain");
  EXPECT_EQ(MRStringPeekCString(string, encodingUTF16), nullptr);
  EXPECT_EQ(MRStringPeekCString(str("ö"), encodingUTF8), nullptr);
}

}  // namespace

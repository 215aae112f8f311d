#include "streaming/toolkit/texts.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "host/errors.h"
#include "host/memory.h"
#include "tests/support/bytes.h"

namespace {

struct Text {
  Str255 bytes;
  Text(const std::string& text = "") { CopyCToPStr(text.c_str(), bytes); }
  operator unsigned char*() { return bytes; }
  std::string text() const { return {reinterpret_cast<const char*>(bytes + 1), bytes[0]}; }
};

std::int32_t sizeOf(const std::string& text) { return static_cast<std::int32_t>(text.size()); }

TEST(StreamingTexts, StopAtTheirLimits) {
  Text text(std::string(300, 'a'));
  EXPECT_EQ(text.text().size(), 255u);
  pcharcat(text, 'b');
  pnumcat(text, 12);
  postypecat(text, 'moov');
  EXPECT_EQ(text.text(), std::string(255, 'a'));

  Text four("four");
  pstrncat(four, Text("teen"), 6);
  EXPECT_EQ(four.text(), "fourt");
  pstrncpy(four, Text("hello"), 3);
  EXPECT_EQ(four.text(), "he");

  char room[8] = "ab";
  MyStrnCat(room, "cdefgh", 5);
  EXPECT_STREQ(room, "abcde");
  MyStrnCat(room, "x", 3);
  EXPECT_STREQ(room, "abcde");
  MyStrnCpy(room, "abc", 0);
  EXPECT_STREQ(room, "");
}

TEST(StreamingTexts, TakeAReplacementForTheMark) {
  const OwnedHandle out(NewHandle(0));
  EXPECT_EQ(KMSSubstituteAndAppend(Text("Error ^0, ^0"), Text("-43"), '\r', out), noErr);
  EXPECT_EQ(KMSSubstituteAndAppend(Text("^0"), nullptr, '.', out), noErr);
  EXPECT_EQ(KMSSubstituteAndAppend(Text(std::string(250, 'a') + "^0"), Text("123456789"), '!', out), noErr);
  EXPECT_EQ(contentsOf(out), "Error -43, ^0\r." + std::string(250, 'a') + "12345!");
  EXPECT_TRUE(HandleCatIfNotNil("end", out, true));
  EXPECT_FALSE(HandleCatIfNotNil("", out, true));
  EXPECT_TRUE(contentsOf(out).ends_with("!\rend"));
}

TEST(StreamingTexts, AreFoundWhateverTheirCase) {
  const std::string text = "Content-Type: text/plain";
  const auto find = [&](const std::string& pattern) {
    const char* const found = ScanToString(text.data(), sizeOf(text), pattern.data(), sizeOf(pattern));
    return found ? found - text.data() : -1;
  };
  EXPECT_EQ(find("type"), 8);
  EXPECT_EQ(find("PLAIN"), 19);
  EXPECT_EQ(find("plains"), -1);
  EXPECT_EQ(find(""), -1);
  EXPECT_TRUE(StartsWith(text.data(), sizeOf(text), "content", 7));
  EXPECT_TRUE(EndsWith(text.data(), sizeOf(text), "Plain", 5));
  EXPECT_FALSE(StartsWith("con", 3, "content", 7));
  EXPECT_EQ(MyStrCmp("abc", "ABC"), -MyStrCmp("ABC", "abc"));
  EXPECT_NE(MyStrCmp("abc", "ABC"), 0);
  EXPECT_EQ(MyStrnCmp("abcd", "ABCx", 3), 0);
}

TEST(StreamingTexts, AreReadLineByLine) {
  const std::string text = "\r\n first\r\n\r\nsecond";
  const char* const end = text.data() + text.size();
  const char* lineEnd = nullptr;
  const char* line = GetNextLine(text.data(), end, 1, &lineEnd);
  EXPECT_EQ(std::string(line, lineEnd), "first");
  line = GetNextLine(lineEnd, end, 0, &lineEnd);
  EXPECT_EQ(std::string(line, lineEnd), "second");
  EXPECT_EQ(GetNextLine(lineEnd, end, 0, &lineEnd), nullptr);
}

TEST(StreamingTexts, BecomeNumbers) {
  struct Case {
    const char* text;
    std::uint32_t flags, number;
    bool isNumber;
  };
  for (const Case& one : {Case{"  42  ", tokenIsNumberOnly, 42, true},
                          {"  42  ", tokenIsNumberOnly | tokenKeepsTrailingBlanks, 42, false},
                          {" 42", tokenKeepsLeadingBlanks, 0, false},
                          {"42 and more", 0, 42, true},
                          {"-42", 0, 0, false},
                          {"4294967295", 0, 4294967295, true},
                          {"4294967296", 0, 0, false},
                          {"99999999999999999999999999", 0, 0, false},
                          {"", 0, 0, false}}) {
    bool isNumber = !one.isNumber;
    EXPECT_EQ(TokenToLong(one.text, mystrlen(one.text), one.flags, &isNumber), one.number) << one.text;
    EXPECT_EQ(isNumber, one.isNumber) << one.text;
  }
  bool isRight = false;
  EXPECT_EQ(StringToFixed("-1.5x", 5, &isRight), -0x18000);
  EXPECT_TRUE(isRight);
  EXPECT_EQ(StringToFixed("x", 1, &isRight), 0);
  EXPECT_FALSE(isRight);
  EXPECT_EQ(StringToOSType("ab", 2, 0, nullptr), OSType{'ab  '});
  EXPECT_EQ(StringToOSType("ab", 2, 1, nullptr), OSType{'ab  '} & 0xFFFF0000);
}

TEST(StreamingTexts, AreMadeOfNumbers) {
  const std::pair<Fixed, const char*> cases[] = {{0, "0"},
                                                 {0x18000, "1.5"},
                                                 {-0x20000, "-2"},
                                                 {0x1FFFF, "2"},
                                                 {0x8000, ".5"},
                                                 {1, "0"},
                                                 {-1, "0"},
                                                 {0x10000 + 8192, "1.125"},
                                                 {0xFFFF, "1"},
                                                 {0x7FFF8000, "32767.5"},
                                                 {std::numeric_limits<Fixed>::min(), "-32768"}};
  for (const auto& [value, text] : cases) {
    Text made;
    KMSFixedToString(value, made);
    EXPECT_EQ(made.text(), text) << value;
  }
  Text padded;
  PadNumToString(-5, padded, 4);
  EXPECT_EQ(padded.text(), "00-5");
}

TEST(StreamingTexts, OfAListEndWithTheirHandle) {
  const OwnedHandle list(NewHandle(0));
  PtrAndHand("\0\3\3one\3two\x7F!", list, 12);
  Text text;
  GetIndStringFromHandle(list, 2, text);
  EXPECT_EQ(text.text(), "two");
  for (const std::int16_t index : {0, 3, 4}) {
    GetIndStringFromHandle(list, index, text);
    EXPECT_EQ(text.text(), "") << index;
  }
  EXPECT_EQ(GetNumIndStringsFromHandle(nullptr), 0);
}

}  // namespace

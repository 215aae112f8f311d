/*
 * Checks comparing, searching, copying and handle calls on C strings, Pascal strings and handles
 * against fixed answers. A small wrapper turns a std::string into a counted string, so that
 * literals can go straight into the calls and results can be read back. In the copying and handle
 * tests the steps build on one another: a buffer, string or handle keeps what an earlier call
 * left, and later expectations count on it, so their order matters. The forced allocation failure
 * comes last because the calls before it need memory.
 */
#include "dataobjects/text/strings.h"

#include <gtest/gtest.h>

#include <string>

#include "host/memory.h"
#include "host/testing/memory.h"
#include "tests/support/bytes.h"

namespace {

struct PString {
  PString(const std::string& from) {
    // The count is a single byte, so the source may have at most 255 characters. Bytes after the
    // text stay unset.
    text[0] = static_cast<unsigned char>(from.size());
    from.copy(reinterpret_cast<char*>(text) + 1, from.size());
  }
  std::string string() const { return {reinterpret_cast<const char*>(text) + 1, text[0]}; }
  operator unsigned char*() { return text; }
  Str255 text;
};

// The tables state only which side is greater, so differences of any size are folded to -1, 0 or
// 1.
int sign(std::int32_t number) { return (number > 0) - (number < 0); }

}  // namespace

TEST(TextStrings, Comparing) {
  const struct {
    const char *a, *b;
    std::uint32_t limit;
    int bounded, whole, exact;  // the signs of what the three comparisons answer
    int end;                    // where the first one stops; -1: it does not say
  } cases[] = {
      {"abc", "ABCD", 10, 0, -1, 1, 3}, {"", "a", 10, -1, -1, -1, -1},   {"a", "", 10, 1, 1, 1, -1},
      {"", "", 10, 0, 0, 0, 0},         {"abx", "aby", 2, 0, -1, 0, 2},  {"abx", "aby", 3, -1, -1, -1, 2},
      {"\xE9", "A", 5, -1, -1, -1, 0},  {"same", "same", 9, 0, 0, 0, 4},
  };
  for (const auto& c : cases) {
    // Null tells a call that leaves the end alone, as with an empty text, from one that stops at
    // the first character: the first gives -1, the second 0.
    const char* end = nullptr;
    EXPECT_EQ(sign(kmstrncasecmp(c.a, c.b, c.limit, &end)), c.bounded) << c.a << " " << c.b;
    EXPECT_EQ(end ? end - c.a : -1, c.end) << c.a << " " << c.b;
    EXPECT_EQ(sign(kmstrcasecmp(c.a, c.b)), c.whole) << c.a << " " << c.b;
    EXPECT_EQ(sign(mystrncmp(c.a, c.b, c.limit)), c.exact) << c.a << " " << c.b;
  }
  EXPECT_EQ(pstrcasecmp(PString("Movie"), PString("mOVIE")), 0);
  EXPECT_NE(pstrcasecmp(PString("Movie"), PString("movies")), 0);
  EXPECT_TRUE(pstrequal(PString("abc"), PString("abc")));
  EXPECT_FALSE(pstrequal(PString("abc"), PString("abC")));
  const unsigned char constant[] = {2, 'a', 'b'};  // without the room of a variable
  // The counts differ, 202 against 2, so the answer must come without reading past the three bytes
  // of the constant.
  EXPECT_FALSE(pstrequal(PString("ab" + std::string(200, 'c')), constant));
  EXPECT_FALSE(pstrnequal(PString("abc"), PString("ab"), 2));
}

TEST(TextStrings, Finding) {
  const char* const keywords[] = {"active", "usesystempref", nullptr};
  const char* const key = "ACTIVE+usesystempref";
  const char* end = nullptr;
  std::int32_t index = 7;
  EXPECT_TRUE(StringLookup(&index, key, 20, keywords, &end));
  EXPECT_TRUE(index == 0 && *end == '+');
  EXPECT_FALSE(StringLookup(&index, "other", 5, keywords));
  EXPECT_EQ(index, -1);
  const std::uint32_t values[] = {5, 6};
  EXPECT_TRUE(IDLookup(&index, 6, values, 2) && index == 1);
  EXPECT_FALSE(IDLookup(&index, 5, values, 0));
  // Positions count from one and case is ignored: "DE" starts at the fourth character. Zero means
  // not found.
  EXPECT_EQ(StringOffset(0, "DE", "abcdef", 2, 6), 4u);
  EXPECT_EQ(StringOffset(0, "dx", "abcdef", 2, 6), 0u);
  EXPECT_EQ(StringOffset(0, "abc", "ab", 3, 2), 0u);
  EXPECT_EQ(HashString("Movie", 5), HashString("MOVIE", 5));
  EXPECT_EQ(HashString("", 0), 1u);
  // The seed is the length plus one; each step shifts by 5 and mixes in the capital letter. For
  // "ab": 3 gives 96 ^ 65 = 33, then 1056 ^ 66 = 1122.
  EXPECT_EQ(HashString("ab", 2), ((3u << 5 ^ 'A') << 5) ^ 'B');
}

TEST(TextStrings, CopiesKeepToTheirRoom) {
  char buffer[8] = "1234567";
  mystrncpy(buffer, "ab", 5);
  // The literal is split because "\067" would be read as one octal escape. The unused part of the
  // room of 5 is zeroed, and the 6 behind it stays.
  EXPECT_EQ(std::string(buffer, 8), std::string("ab\0\0\0"
                                                "67\0",
                                                8));
  mystrncpy(buffer, "abcdef", 3);
  EXPECT_EQ(std::string(buffer, 4), std::string("abc\0", 4));
  // Two characters are added at the zero in place 3 and no closing zero follows, so the old 6
  // comes right after them.
  mystrncat(buffer, "xyz", 2);
  EXPECT_EQ(std::string(buffer, 6), "abcxy6");

  PString text(std::string(100, 'a'));
  pstrcat(text, PString(std::string(200, 'b')));
  EXPECT_EQ(text.string(), std::string(100, 'a') + std::string(155, 'b'));
  const std::string longest(255, 'c');
  EXPECT_TRUE(myc2pstrcpy(text, longest.c_str()));
  EXPECT_TRUE(myc2pstrcat(text, ""));
  EXPECT_FALSE(myc2pstrcpy(text, (longest + "d").c_str()));
  EXPECT_EQ(text.string(), longest);

  EXPECT_EQ(CharBuffCpy(buffer, 4, "0123456789", 10), 6);
  EXPECT_EQ(CharBuffCpy(buffer, 4, "xyz", 3), 3);
  // The 3 is left from the first copy and the y from mystrncat: neither copy adds a zero or goes
  // beyond four bytes.
  EXPECT_EQ(std::string(buffer, 5), "xyz3y");

  const char* at = "name=value";
  CollectPStrToChar(&at, text, '=');
  // The separator is not consumed: the text takes "name" and the pointer stops at "=value".
  EXPECT_EQ(text.string() + at, "name=value");
  EXPECT_EQ(NumAndPString(text, -12, ' '), 4);
  AppendTwoHexDigitsToPString(text, 0xA5);
  EXPECT_EQ(text.string(), "name -12a5");
}

TEST(TextStrings, Handles) {
  OwnedHandle text(QRMemNewHandle(300)), other(QRMemNewHandle(0));
  PString string("");
  EXPECT_EQ(TextHandle2PString(string, text), 255);
  EXPECT_EQ(CString2TextHandle(text, "abc"), 0);
  EXPECT_EQ(PStrAndHandle(text, PString("de")), 0);
  EXPECT_EQ(TextHandleCpy(other, text), 0);
  EXPECT_EQ(TextHandleCpy(other, other), 0);
  EXPECT_EQ(ZeroTerminateHandle(other), 0);
  // A second call finds the closing zero already there and must not add another, so the size stays
  // 6.
  EXPECT_EQ(ZeroTerminateHandle(other), 0);
  EXPECT_EQ(contentsOf(text), "abcde");
  EXPECT_EQ(contentsOf(other), std::string("abcde\0", 6));
  EXPECT_EQ(CStrAndHandle(nullptr, "x"), nilHandleErr);

  EXPECT_EQ(NewCStrHandleFromPStr(nullptr, other.out()), 0);
  EXPECT_EQ(contentsOf(other), std::string(1, '\0'));
  char* copy = nullptr;
  EXPECT_EQ(NewCStrPointerFromCStr(&copy, nullptr), paramErr);
  EXPECT_EQ(NewCStrPointerFromCharBuff(&copy, "abcd", 3), 0);
  EXPECT_STREQ(copy, "abc");
  QRMemDisposePtr(copy);
  unsigned char* counted = nullptr;
  EXPECT_EQ(NewPStrPointerFromCStr(&counted, std::string(300, 'x').c_str()), 0);
  EXPECT_EQ(counted[0], 255);
  QRMemDisposePtr(counted);
  const MemoryFailure failure(1);
  EXPECT_EQ(NewCStrPointerFromCStr(&copy, "abc"), memFullErr);
  // The pointer still held the address released above, so null shows that the failed call cleared
  // it.
  EXPECT_EQ(copy, nullptr);
}

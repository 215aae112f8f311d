#include "dataobjects/text/format.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "host/memory.h"
#include "host/testing/memory.h"

namespace {

template <typename... T>
std::string printed(const char* format, T... arguments) {
  char text[400];
  const std::int32_t length = mysprintf(text, format, arguments...);
  EXPECT_EQ(text[length], 0);
  return {text, static_cast<std::size_t>(length)};
}

}  // namespace

TEST(TextFormat, WholeNumbers) {
  const struct {
    const char* format;
    std::uint32_t number;
    const char* text;
  } cases[] = {
      {"%5d", 42, "42"},
      {"%05d", 42, "00042"},
      {"%05d", 0u - 5, "000-5"},
      {"%+d", 42, "+42"},
      {"% d", 42, " 42"},
      {"%+d", 0u - 42, "-42"},
      {"%+x", 255, "+ff"},
      {"%X", 0xABCDEF, "ABCDEF"},
      {"%u", ~0u, "4294967295"},
      {"%x", 1u << 31, "80000000"},
      {"%d", 1u << 31, "-2147483648"},
      {"%hd", 131071, "-1"},
      {"%hu", 131071, "65535"},
      {"%.3d", 5, "05"},
      {"%.2x", 5, "5"},
      {"%.30d", 5, "0000000005"},
      {"%.5d", 0, "0"},
      {"%#x", 255, "0xff"},
      {"%#x", 0, "0"},
      {"%#08X", 255, "0000000XFF"},
      {"%c", 'A', "A"},
      {"%O", 0x61620000, "ab  "},
      {"%-5d", 42, "%-5d"},
      {"100%%", 0, "100%"},
      {"a%5", 1, "a"},
      {"%ld!", 7, "7!"},
  };
  for (const auto& c : cases) EXPECT_EQ(printed(c.format, c.number), c.text) << c.format;
  EXPECT_EQ(printed("%0*d|%.*s", 4, 7, 2, "abc"), "0007|ab");
}

TEST(TextFormat, Fractions) {
  const struct {
    const char* format;
    double number;
    const char* text;
  } cases[] = {{"%f", 0.5, ".5"},
               {"%f", 3.14159, "3.1"},
               {"%f", -0.5, "-.5"},
               {"%f", 0, ".0"},
               {"%+8.3f", 3.14159, "+00003.142"},
               {"%4.2f", -1, "-01.00"},
               {"%lf", 1e20, "100000000000000000000.0"},
               {"%.0f", 1.5, "%0f"}};
  for (const auto& c : cases) EXPECT_EQ(printed(c.format, c.number), c.text) << c.format;
  const struct {
    Fixed number;
    const char* text;
  } fixed[] = {{0x10000, "1.0"},    {0x4000, "0.2500"},      {-0x10000, "-1.0"}, {0x028F, "0.0100"},
               {0x1FFFF, "1.9999"}, {INT32_MIN, "-32768.0"}, {1, "0.0"}};
  for (const auto& c : fixed) EXPECT_EQ(printed("%.1F", c.number), c.text);
}

TEST(TextFormat, Strings) {
  Str255 longest;
  std::fill(std::begin(longest), std::end(longest), 200);
  EXPECT_EQ(printed("%P", longest), std::string(200, '\xC8'));
  EXPECT_EQ(printed("%.2s|%s", "abcdef", "gh"), "ab|gh");
}

// The closing zero ends the last piece.
TEST(TextFormat, Pieces) {
  for (const std::size_t length : {79, 80}) {
    std::vector<std::int32_t> pieces;
    const DataOutFcn output = [](const void*, std::int32_t count, void* refCon) -> OSErr {
      static_cast<std::vector<std::int32_t>*>(refCon)->push_back(count);
      return 0;
    };
    EXPECT_EQ(strprintf(output, &pieces, "%s", std::string(length, 'x').c_str()), length);
    EXPECT_EQ(pieces, length == 79 ? std::vector{80} : (std::vector{80, 1}));
  }
}

TEST(TextFormat, BuffersAndHandles) {
  char buffer[5] = "####";
  EXPECT_EQ(charbuffprintf(buffer, 3, "%d", 12), 2);
  EXPECT_EQ(std::string(buffer, 4), std::string("12\0#", 4));
  EXPECT_EQ(charbuffprintf(buffer, 3, "%d", 123456), 3);
  EXPECT_EQ(std::string(buffer, 4), "123#");
  EXPECT_EQ(charbuffprintf(buffer, 0, "%d", 7), 0);
  EXPECT_EQ(cstringprintf(buffer, 3, "%d", 456), 2);
  EXPECT_STREQ(buffer, "45");

  OwnedHandle text;
  QRMemPtrToHand("ab", text.out(), 2);
  EXPECT_EQ(texthandleprintf(text, "%d", 7), 1);
  EXPECT_EQ(std::string(*text, QRMemGetHandleSize(text)), "ab7");
  const std::string longText(5000, 'x');
  const MemoryFailure failure(1);
  EXPECT_EQ(texthandleprintf(text, "%s", longText.c_str()), memFullErr);
}

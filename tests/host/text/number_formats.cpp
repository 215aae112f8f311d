/*
 * Turns numbers into text by way of format patterns, takes doubles to 80 bits and back, and
 * replaces keys in a text. A pattern is parsed into a record first, and printing then needs that
 * record together with the number parts. Printed numbers come back as Pascal strings, whose first
 * byte is the length.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/text_tools.h"

TEST(NumberFormats, WriteNumbersAsTheirTextSays) {
  NumberParts parts;
  ASSERT_TRUE(GetSystemNumberParts(&parts));
  // A # place shows a digit only where it is needed, while a 0 place pads. The sign is settled
  // after rounding: -0.001 becomes 0 at two places and so loses its minus.
  const struct {
    const char* format;
    double number;
    const char* text;
  } cases[] = {
      {"######0.##", 3.14159, "3.14"},
      {"######0.##", 2.5, "2.5"},
      {"######0.##", -7, "-7"},
      {"######0.##", -0.001, "0"},
      {"######0.00", 2.5, "2.50"},
      {"#######", 12.6, "13"},
      {"000", 7, "007"},
      {"#,##0.0", 1234567, "1,234,567.0"},
      {"#.##", 0.25, ".25"},
  };
  for (const auto& each : cases) {
    NumberFormat format;
    ASSERT_EQ(StringToFormatRec(PascalText(each.format), &parts, &format), noErr);
    const Extended80 number = ExtendedFromDouble(each.number);
    Str255 text;
    ASSERT_EQ(ExtendedToString(&number, &format, &parts, text), noErr);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(text + 1), text[0]), each.text) << each.format;
  }
  NumberFormat format;
  EXPECT_EQ(StringToFormatRec(PascalText("##x"), &parts, &format), paramErr);
}

TEST(NumberFormats, KeepDoublesInEightyBits) {
  // 1e-310 is subnormal as a double but normal in the wider exponent range of 80 bits, so it has
  // to be renormalised both ways.
  for (const double number : {0.0, 1.0, -2.5, 1e300, 1e-310, 0.1}) {
    EXPECT_EQ(DoubleFromExtended(ExtendedFromDouble(number)), number);
  }
  const Extended80 one = ExtendedFromDouble(1);
  EXPECT_EQ(std::memcmp(&one, "\x3F\xFF\x80\0\0\0\0\0\0\0", sizeof one), 0);
}

TEST(TextTools, ReplaceEveryKeyOnce) {
  Handle text = nullptr, with = nullptr;
  QRMemPtrToHand("^0 and ^0", &text, 9);
  QRMemPtrToHand("x^0", &with, 3);
  // The inserted x^0 holds the key itself, so the search must go on behind it; scanning it again
  // would find a new key each time.
  EXPECT_EQ(ReplaceText(text, with, PascalText("^0")), 2);
  EXPECT_EQ(std::string(*text, static_cast<std::size_t>(QRMemGetHandleSize(text))), "x^0 and x^0");
  EXPECT_EQ(ReplaceText(text, with, PascalText("^1")), 0);
  EXPECT_LT(ReplaceText(text, with, PascalText("")), 0);
  QRMemDisposeHandle(text);
  QRMemDisposeHandle(with);
}

// The text library's parsers and printers.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "dataobjects/text/parsers.h"
#include "dataobjects/text/printers.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "kinemo/movies.h"
#include "movie/records.h"

namespace {

// Each case: a text, whether it is read, the value, and how many characters were read.
template <typename Value>
struct ParserCase {
  const char* text;
  bool isRead;
  Value value;
  int used;
};

// Runs one parser over a table. The parser takes the place for the value, the text, its length and
// the place for the end, and answers whether it could read the text. Parsers with another
// signature need a small adapter.
template <typename Value, typename Parse, std::size_t n>
void expectParsed(Parse parse, const ParserCase<Value> (&cases)[n]) {
  for (const auto& c : cases) {
    Value value = {};
    const char* end = nullptr;
    // No closing zero: a parser must not look beyond the length.
    const std::string text = std::string(c.text) + "9";
    // The length leaves out the added 9. Being a digit, it would change a number if it were read:
    // "12" would become 129.
    EXPECT_EQ(parse(&value, text.data(), static_cast<std::uint32_t>(text.size() - 1), &end), c.isRead)
        << c.text;
    // For a refused text neither the value nor the end is checked, so the zeros in those rows are
    // only fillers.
    if (!c.isRead) continue;
    EXPECT_EQ(value, c.value) << c.text;
    EXPECT_EQ(end - text.data(), c.used) << c.text;
  }
}

}  // namespace

TEST(TextParsers, Numbers) {
  // Numbers too large for 32 bits stop at the limit, yet their digits are still consumed. A blank
  // after the sign ends the number: "- 5" gives 0 and uses one character.
  const ParserCase<std::int32_t> wholes[] = {{"2147483648", true, INT32_MAX, 10},
                                             {"99999999999", true, INT32_MAX, 11},
                                             {"-99999999999", true, INT32_MIN, 12},
                                             {"- 5", true, 0, 1},
                                             {" +12x", true, 12, 4},
                                             {"x", true, 0, 0}};
  // CharBuff2Long returns the number itself and has no way to refuse, so the adapter stores it and
  // answers true. That is why "x" counts as read here, with nothing used.
  expectParsed<std::int32_t>(
      [](auto* out, auto text, auto length, auto end) {
        *out = CharBuff2Long(text, length, end);
        return true;
      },
      wholes);

  const struct {
    const char* text;
    OSType type;
    bool isRead;
    std::int32_t value;
  } typed[] = {{"70000", 'ui16', true, 65535},   {"-300", 'int8', true, -128}, {"300", 'uin8', true, 255},
               {"-40000", 'shor', true, -32768}, {"5", 'sing', false, 5},      {"x", 'long', false, 0}};
  // The type sets the limits, so 70000 as 'ui16' becomes 65535. A false answer can still come with
  // a stored number, as for 'sing', where 5 is written.
  for (const auto& c : typed) {
    std::int32_t value = 0;
    EXPECT_EQ(CString2Num(&value, c.text, nullptr, c.type), c.isRead) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
  }

  // Fixed has 16 bits of fraction, so 12.5 is 0xC8000, and 0.1 is cut, not rounded: 6553.6 becomes
  // 0x1999. Unlike the whole numbers, a blank may follow the sign. An exponent is not read: "1e3"
  // ends before the e and gives 1.
  const ParserCase<Fixed> fixed[] = {{"+ 3", true, 0x30000, 3},
                                     {"000012.5", true, 0xC8000, 8},
                                     {"1.2.3", false, 0, 0},
                                     {"12", true, 0xC0000, 2},
                                     {"0.1", true, 0x1999, 3},
                                     {"40000", true, INT32_MAX, 5},
                                     {"-65535.5", true, INT32_MIN, 8},
                                     {"abc", false, 0, 0},
                                     {".", true, 0, 1},
                                     {"1e3", true, 0x10000, 1},
                                     {"2.000", true, 0x20000, 2},
                                     {"-1.500", true, -0x18000, 6},
                                     {"", false, 0, 0},
                                     {"-", false, 0, 0}};
  expectParsed<Fixed>(CharBuff2Fixed, fixed);

  // Signs may repeat and cancel each other, so "- -2.5x" gives 2.5 and stops at the x. Exponents
  // are read here.
  const ParserCase<double> doubles[] = {{"- -2.5x", true, 2.5, 6},
                                        {"-1e2", true, -100, 4},
                                        {"x", false, 0, 0},
                                        {" .5", true, 0.5, 3},
                                        {"", false, 0, 0}};
  expectParsed<double>(CharBuff2Double, doubles);
}

TEST(TextParsers, Words) {
  const struct {
    const char* text;
    OSErr error;
    bool value;
  } truths[] = {
      {"truex", 0, true}, {"tru", unsupportedConversion, false}, {"  False ", 0, false},
      {"f", 0, false},    {"", unsupportedConversion, false},    {"fast", unsupportedConversion, false}};
  for (const auto& c : truths) {
    // Starting with the opposite of the expected value shows both that a good text writes it and
    // that a refused one leaves it alone.
    bool value = !c.value;
    EXPECT_EQ(CString2Boolean(&value, c.text), c.error) << c.text;
    EXPECT_EQ(value, c.error == 0 ? c.value : !c.value) << c.text;
  }
  // A code is four characters, or four between two quotes, which count as used: 6 for 'moov'.
  // Without the closing quote, or with fewer characters, it is refused.
  const ParserCase<OSType> codes[] = {{"abcdef", true, 'abcd', 4},
                                      {"'moov'", true, 'moov', 6},
                                      {"mo", false, 0, 0},
                                      {"'moov", false, 0, 0},
                                      {"'moo", false, 0, 0}};
  expectParsed<OSType>(CharBuff2OSType, codes);
  char word[20];
  const char* end = nullptr;
  bool isQuoted = false;
  CopyNextWord(word, "\t\"two words\" next2;", &end, &isQuoted);
  EXPECT_TRUE(isQuoted && std::strcmp(word, "two words") == 0);
  // Goes on where the first word ended. The blank between them is skipped, the flag is set back
  // for a word without quotes, and the semicolon ends the word without being consumed.
  CopyNextWord(word, end, &end, &isQuoted);
  EXPECT_TRUE(!isQuoted && std::strcmp(word, "next2") == 0 && *end == ';');
}

TEST(TextParsers, Colours) {
  // Hex digits are repeated to fill 16 bits: 80 becomes 0x8080, and the single 8 becomes 0x8888.
  // Names may be shortened, and "g" means grey here. Decimal parts are limited to 65535, and
  // carriage returns do not separate them.
  const ParserCase<RGBColor> colors[] = {{"#ff8000", true, {0xFFFF, 0x8080, 0}, 7},
                                         {"#f80", true, {0xFFFF, 0x8888, 0}, 4},
                                         {"#f", false, {}, 0},
                                         {" Navy", true, {0, 0, 0x8000}, 5},
                                         {"g", true, {0x8000, 0x8000, 0x8000}, 1},
                                         {"65535,0,70000", true, {65535, 0, 65535}, 13},
                                         {"1\r2\r3", false, {}, 0}};
  expectParsed<RGBColor>(CharBuff2RGBColor, colors);
  RGBColor color = {};
  EXPECT_TRUE(HTMLColorNameToRGB("aquamarine", &color) && color == (RGBColor{0, 0xFFFF, 0xFFFF}));
  EXPECT_FALSE(HTMLColorNum2RGB(" 010203", &color));
  // The false answer does not mean an untouched colour: the six digits after the blank were still
  // stored, with 01 widened to 0x101.
  EXPECT_EQ(color, (RGBColor{0x101, 0x202, 0x303}));
  // A blank or a comma may separate the parts here, and they are limited to 32767 instead of
  // 65535.
  EXPECT_TRUE(String2RGBColor("1 2,65535", &color) && color == (RGBColor{1, 2, 32767}));
}

TEST(TextParsers, Lists) {
  // The 9 marks the third place. With "1\r2\r" the call succeeds without a third number and the 9
  // stays, while "1\r2", which has no second carriage return, is refused.
  std::int32_t offsets[3] = {0, 0, 9};
  const char* end = nullptr;
  EXPECT_TRUE(CString2FindOffset(offsets, "1\r2\r", &end) && offsets[1] == 2 && offsets[2] == 9);
  EXPECT_STREQ(end, "\r");
  EXPECT_TRUE(CString2FindOffset(offsets, "1\r2\r3", &end) && offsets[2] == 3);
  EXPECT_FALSE(CString2FindOffset(offsets, "1\r2", &end));
  std::uint8_t bytes[4] = {0, 0, 0, 9};
  // The type decides the width of the elements as well as the limit: 300 is stored as one byte,
  // 255, and the fourth byte keeps its 9.
  EXPECT_TRUE(CharBuff2IntArray(bytes, "1;2;300", 7, nullptr, 'uin8', ';'));
  EXPECT_TRUE(bytes[1] == 2 && bytes[2] == 255 && bytes[3] == 9);

  std::int16_t numbers[4];
  // The count goes in as the room of the array and comes back as the number of values read, here
  // 2.
  std::int32_t count = 4;
  CString2Int16Array("1,2", numbers, &count, nullptr, 'shor');
  EXPECT_TRUE(count == 2 && numbers[1] == 2);

  Point point;
  // Texts give the horizontal part first, but Point stores the vertical one first, so -5 ends up
  // second. Rectangles follow the same rule: left, top, right, bottom in the text.
  EXPECT_TRUE(CString2Pt(&point, " -5 , 7x", &end) && point == (Point{7, -5}));
  EXPECT_STREQ(end, "x");
  Rect rect;
  EXPECT_TRUE(CString2Rect(&rect, "1 2,3 4", nullptr) && rect == (Rect{2, 1, 4, 3}));
  EXPECT_FALSE(CString2Rect(&rect, "1,2 3,4", nullptr));
  FixedPoint fixed;
  EXPECT_FALSE(CString2FixedPoint(&fixed, "1.5 2", nullptr));
}

// What a printer writes, its parser reads.
TEST(TextPrinters, Values) {
  char text[200];
  Str255 string;
  const FixedPoint point{0x18000, 0x24000};
  FixedPoint pointBack;
  FixedPoint2CString(text, point);
  EXPECT_STREQ(text, "1.5000,2.2500");
  EXPECT_TRUE(CString2FixedPoint(&pointBack, text, nullptr) && pointBack == point);
  MatrixRecord matrix;
  Matrix2PString(string, identityMatrix);
  EXPECT_EQ(stringOf(string), "1.0, 0.0, 0.0\r0.0, 1.0, 0.0\r0.0, 0.0, 1.0");
  EXPECT_TRUE(PString2Matrix(&matrix, string) && matrix == identityMatrix);
  EXPECT_TRUE(CString2Matrix(&matrix, "1,0,2\r0,1,-3\r0,0,1", nullptr));
  // These two fields have 30 bits of fraction and hold values from -2 to just under 2, so 2 and -3
  // stop at the limits.
  EXPECT_TRUE(matrix.u == INT32_MAX && matrix.v == INT32_MIN);
  Rect rect;
  Rect2CString(text, {10, 20, 30, 40});
  EXPECT_STREQ(text, "20,10,40,30");
  EXPECT_TRUE(CString2Rect(&rect, text, nullptr) && rect == (Rect{10, 20, 30, 40}));
  Point2CString(text, {10, 20});
  EXPECT_STREQ(text, "20,10");

  Float322PString(string, 1.5f);
  EXPECT_EQ(stringOf(string), "1.5");
  // Too long for what callers provide: cut, with its closing zero.
  EXPECT_EQ(Float322CString(text, 1e38f), 31);
  EXPECT_EQ(std::strlen(text), 31u);
  Boolean2CString(text, true);
  EXPECT_STREQ(text, "true");
  RGB2PString(string, {65535, 0, 1});
  EXPECT_EQ(stringOf(string), "65535,0,1");
  // Only the high byte of a part is printed, so 0x0012 gives 00.
  RGBColor2HexPString(string, {0xFF00, 0x8000, 0x0012});
  EXPECT_EQ(stringOf(string), "#ff8000");
  EXPECT_EQ(OSType2CharBuff(text, 3, 'moov'), paramErr);
  // Zero bytes of a code are printed as blanks, so the text has four characters in any case.
  EXPECT_EQ(OSType2PString(string, 0x61620000), 4);
  EXPECT_EQ(stringOf(string), "ab  ");
  Version2CString(text, 0x07318000);
  EXPECT_STREQ(text, "7.3.1");
  // The first byte is the major version, the next two digits are 3 and 0, and 60 stands for beta.
  // The last byte is printed as hex digits, so 0x12 gives b12. A zero third part is left out.
  Version2CString(text, 0x07306012);
  EXPECT_STREQ(text, "7.3 b12");

  OwnedHandle handle;
  QRMemPtrToHand("x=", handle.out(), 2);
  // Numbers are added behind the text that is already there, and the answer counts only the new
  // characters. OSType2TextHandle below replaces the content instead.
  EXPECT_EQ(Num2TextHandle(handle, 42), 2);
  EXPECT_EQ(std::string(*handle, QRMemGetHandleSize(handle)), "x=42");
  std::int32_t number = 0;
  EXPECT_FALSE(TextHandle2Num(&number, handle, nullptr, 'long'));
  EXPECT_EQ(OSType2TextHandle(handle, 'moov'), 4);
  EXPECT_EQ(QRMemGetHandleSize(handle), 4);
}

TEST(TextPrinters, TimesOfMovies) {
  EnterMovies();
  Movie movie = NewMovie(0);
  // Two scales show that the texts depend on seconds and not on the units of the movie.
  for (const TimeScale scale : {600, 90000}) {
    (*movie)->timeScale = scale;
    const struct {
      double seconds;
      const char* text;
    } printed[] = {{1.5, "1,30.0"}, {3725.25, "1,2,5,15.0"}, {0.5, "30.0"}, {0, ".0"}, {3600, "1,0,0,.0"}};
    // The last part counts sixtieths of a second: 0.25 seconds gives 15.0. Leading parts that are
    // zero are left out, but once a larger one is printed the zeros after it stay, as in
    // "1,0,0,.0".
    for (const auto& c : printed) {
      Str255 text;
      SystemTime2PString(movie, static_cast<TimeValue>(c.seconds * scale), text);
      EXPECT_EQ(stringOf(text), c.text);
    }
    TimeValue time = 0;
    EXPECT_TRUE(CString2Time(movie, "1:2:3:4", &time));
    // The parser counts the last part in thirtieths, not in sixtieths as the printer does, so
    // these texts do not make a round trip. At scale 600 the four frames are 80 units, and the 7.5
    // below is a quarter of a second.
    EXPECT_EQ(time, 3723 * scale + 4 * scale / 30);
    EXPECT_TRUE(CString2Time(movie, "7.5", &time));
    EXPECT_EQ(time, scale / 4);
    EXPECT_FALSE(CString2Time(movie, "x", &time));
  }
  DisposeMovie(movie);
  TimeValue time = 0;
  Str255 text;
  // The handle is used after its disposal on purpose: both calls must notice that it is no longer
  // a movie. This has to come before ExitMovies.
  EXPECT_FALSE(CString2Time(movie, "1", &time));
  EXPECT_EQ(SystemTime2PString(movie, 1, text), 0);
  ExitMovies();
}

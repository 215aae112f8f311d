// Every type of value into every other one.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <sstream>
#include <vector>

#include "host/mirel/mirel.h"
#include "tests/dataobjects/values.h"

namespace {

MRTypeRef newDictionary() { return MRDictionaryCreate(nullptr, nullptr, nullptr, 0, nullptr, nullptr); }
MRTypeRef newData(const std::string& bytes) {
  return MRDataCreate(nullptr, bytes.data(), static_cast<MRIndex>(bytes.size()));
}

// One value of each type. The tables below have a row for each of them.
const std::vector<std::pair<std::string, Value>>& samples() {
  // Built on first use and then shared by the tables. Names are the type codes, except the two
  // with "long" in front, whose numbers do not fit in 32 bits. The 'bool' sample is 2 so that the
  // tables show it becoming 1.
  static const std::vector<std::pair<std::string, Value>> all = {
      {"int8", valueOf('int8', std::int8_t{-5})},
      {"uin8", valueOf('uin8', std::uint8_t{200})},
      {"shor", valueOf('shor', std::int16_t{-300})},
      {"ui16", valueOf('ui16', std::uint16_t{40000})},
      {"long", valueOf('long', std::int32_t{70000})},
      {"ui32", valueOf('ui32', std::uint32_t{3000000000})},
      {"comp", valueOf('comp', std::int64_t{600})},
      {"long comp", valueOf('comp', std::int64_t{-4294967296})},
      {"ui64", valueOf('ui64', std::uint64_t{5})},
      {"long ui64", valueOf('ui64', ~std::uint64_t{0})},
      {"mobj", valueOf('mobj', std::uint32_t{101})},
      {"tscl", valueOf('tscl', TimeScale{600})},
      {"code", valueOf('code', OSType{0x6162})},
      {"vers", valueOf('vers', std::uint32_t{0x07336012})},
      {"fixd", valueOf('fixd', Fixed{0x18000})},
      {"sing", valueOf('sing', 2.5f)},
      {"doub", valueOf('doub', -3.75)},
      {"mtme", valueOf('mtme', 7.0)},
      {"bool", valueOf('bool', std::uint8_t{2})},
      {"trcd", valueOf('trcd', TimeRecord{600, 30, nullptr})},
      {"fpnt", valueOf('fpnt', FixedPoint{0x18000, -0x24000})},
      {"GVpt", valueOf('GVpt', Point{10, -20})},
      {"gvrt", valueOf('gvrt', Rect{10, 20, 30, 60})},
      {"pvpt", valueOf('pvpt', PVPoint{100.5f, -0.5f})},
      {"pvrt", valueOf('pvrt', PVRect{{0.25f, 0.75f}, 10, 10})},
      {"cRGB", valueOf('cRGB', RGBColor{65535, 0, 32768})},
      {"matr", valueOf('matr', identityMatrix)},
      {"pstr", textValue('pstr', "12")},
      {"cstr", textValue('cstr', "12")},
      {"cbuf", textValue('cbuf', "12")},
      {"text", textValue('text', "12")},
      {"mrst", textValue('mrst', "12")},
      {"mrms", textValue('mrms', "12")},
      {"hndl", handleValue('hndl', "12")},
      {"pict", handleValue('pict', "12")},
      {"kmat", handleValue('kmat', "12")},
      {"mrnm", numberObject(2.5)},
      {"mrbo", objectValue('mrbo', kMRBooleanTrue)},
      {"mrdt", objectValue('mrdt', newData("12"))},
      {"mrdr", objectValue('mrdr', newDictionary())},
      {"mrmd", objectValue('mrmd', newDictionary())},
      {"mrty", objectValue('mrty', MRRetain(numberObject(7).owner.get()))},
  };
  return all;
}

// Rows are split at blanks, so a result must not contain one. The carriage returns between the
// lines of a matrix would split it as well and become semicolons: "1, 0, 0\r0, 1, 0" is compared
// as "1,0,0;0,1,0".
std::string withoutBlanks(std::string text) {
  std::erase(text, ' ');
  std::replace(text.begin(), text.end(), '\r', ';');
  return text;
}

// Compares rows of results, separated by blanks, with what the samples give. Types without a row must refuse
// all.
void expectTable(const std::vector<OSType>& destinations, const std::map<std::string, std::string>& rows) {
  // The samples lead, not the rows: a row whose name no sample has is not looked at, and the
  // sample it was meant for is then expected to refuse everything.
  for (const auto& [name, value] : samples()) {
    std::string none;
    // One minus sign, the mark of a refusal, for each destination.
    for (std::size_t i = 0; i < destinations.size(); ++i) none += "- ";
    const auto row = rows.find(name);
    std::istringstream expected(row == rows.end() ? none : row->second);
    for (const OSType to : destinations) {
      std::string result;
      // A row with too few words ends the whole check at once, since the following results would
      // have nothing to be compared with. Words beyond the last destination are not read.
      ASSERT_TRUE(expected >> result) << name;
      EXPECT_EQ(withoutBlanks(converted(value, to)), result) << name << " to " << typeName(to);
    }
  }
}

}  // namespace

// clang-format off

TEST(ValueCoercion, ToNumbers) {
  // The order of this list is the order of the columns below. A new type needs a new word at the
  // same place in each row.
  const std::vector<OSType> types = {'int8', 'uin8', 'shor', 'ui16', 'long', 'ui32', 'mobj', 'tscl',
                                     'code', 'bool', 'mrbo', 'fixd', 'doub', 'mtme', 'sing'};
  // The samples holding the text "12" share this row. It reads as true for the two boolean
  // columns.
  const std::string text = "12 12 12 12 12 12 12 12  12 1 true 12 12 12 12";
  // Whole numbers that do not fit are mostly refused, not limited: 200 has no 'int8'. Negative
  // ones still go into 'ui32' and 'mobj' by wrapping, so -5 gives 4294967291, but not into 'uin8'
  // or 'ui16'. 'fixd' is limited instead, so 40000 gives 32767.99998. Fractions are cut for 'sing'
  // and 'doub', so -3.75 gives -3, while a 'fixd' of 1.5 is rounded to 2.
  expectTable(types, {
      {"int8", "-5 - -5 -      -5 4294967291 4294967291 -5  - 1 true -5 -5 -5 -5"},
      {"uin8", "- 200 200 200  200 200 200 200              - 1 true 200 200 200 200"},
      {"shor", "- - -300 -     -300 4294966996 4294966996 -300  - 1 true -300 -300 -300 -300"},
      {"ui16", "- - - 40000    40000 40000 40000 40000      - 1 true 32767.99998 40000 40000 40000"},
      {"long", "- - - -        70000 70000 70000 70000      70000 1 true 32767.99998 70000 70000 70000"},
      {"ui32", "- - - -        - 3000000000 3000000000 -  "
               "3000000000 1 true 32767.99998 3000000000 3000000000 3000000000"},
      {"comp", "- - 600 600    600 600 600 600              - - - 600 600 600 600"},
      {"long comp", "- - - -   - - - -                      - - - - -4294967296 -4294967296 -4294967296"},
      {"ui64", "5 5 5 5        5 5 5 5                      - - - 5 5 5 5"},
      {"long ui64", "- - - -   - - - -                      - - - - 1.844674407e+19 1.844674407e+19 1.844674407e+19"},
      {"mobj", "101 101 101 101  101 101 101 101            - - - - 101 101 101"},
      {"tscl", "- - 600 600    600 600 600 600              - - - 600 600 600 600"},
      {"code", "- - 24930 24930  24930 24930 24930 24930    24930 1 true 24930 24930 24930 24930"},
      {"vers", "- - - -        120807442 120807442 120807442 120807442  - - - - - - -"},
      {"fixd", "2 2 2 2        2 2 2 2                      2 1 true 1.5 1.5 1.5 1.5"},
      {"sing", "2 2 2 2        2 2 2 2                      2 1 true 2.5 2.5 2.5 2.5"},
      {"doub", "-3 - -3 -      -3 4294967293 4294967293 -3  4294967293 1 true -3.75 -3.75 -3.75 -3.75"},
      {"mtme", "7 7 7 7        7 7 7 7                      7 1 true 7 7 7 7"},
      {"bool", "1 1 1 1        1 1 1 1                      - 1 true 1 1 1 1"},
      {"trcd", "- - 600 600    600 600 600 600              - - - 600 600 600 600"},
      {"pstr", text}, {"cstr", text}, {"cbuf", text}, {"text", text}, {"mrst", text}, {"mrms", text},
      {"mrnm", "2 2 2 2        2 2 2 2                      2 1 true 2.5 2.5 2.5 2.5"},
      {"mrbo", "1 1 1 1        1 1 1 1                      - 1 true 1 - - -"},
      {"mrty", "7 7 7 7        7 7 7 7                      7 1 true 7 7 7 7"},
  });
}

TEST(ValueCoercion, ToLongNumbers) {
  // A negative whole number has no 'ui64' and is refused, but a negative real is limited: -3.75
  // gives -3 as 'comp' and 0 as 'ui64'. The largest 'ui64' is refused by 'comp' for the same
  // reason of range.
  expectTable({'comp', 'ui64'}, {
      {"int8", "-5 -"}, {"uin8", "200 200"}, {"shor", "-300 -"}, {"ui16", "40000 40000"}, {"long", "70000 70000"},
      {"ui32", "3000000000 3000000000"}, {"comp", "600 600"}, {"long comp", "-4294967296 -"}, {"ui64", "5 5"},
      {"long ui64", "- 18446744073709551615"}, {"mobj", "101 101"}, {"tscl", "600 600"}, {"code", "24930 24930"},
      {"vers", "120807442 120807442"}, {"fixd", "2 2"}, {"sing", "2 2"}, {"doub", "-3 0"}, {"mtme", "7 7"},
      {"bool", "1 1"}, {"trcd", "600 600"}, {"pstr", "12 12"}, {"cstr", "12 12"}, {"cbuf", "12 12"},
      {"text", "12 12"}, {"mrst", "12 12"}, {"mrms", "12 12"}, {"mrnm", "2 2"}, {"mrbo", "1 1"}, {"mrty", "7 7"},
  });
  // Reals beyond 64 bits stop at the largest signed number.
  EXPECT_EQ(converted(valueOf('doub', 1e30), 'comp'), "9223372036854775807");
  for (const char* text : {"6000000000", "1158425814988862885", "9223372036854775807"}) {
    EXPECT_EQ(converted(textValue('cstr', text), 'comp'), text);
    // Four more zeros multiply the number by 10000. Only the first text still fits; the other two
    // stop at the largest signed number, although 'ui64' could hold about twice as much.
    EXPECT_EQ(converted(textValue('cstr', text + std::string("0000")), 'ui64'),
              text[0] == '6' ? "60000000000000" : "9223372036854775807");
  }
  EXPECT_EQ(converted(numberObject(6e9), 'comp'), "6000000000");
}

TEST(ValueCoercion, ToText) {
  // Records are printed in the order of their fields, so a point gives its vertical part first,
  // unlike Point2CString. A 'code' drops its leading zero bytes: 0x6162 gives "ab". These results
  // are compared with their blanks and carriage returns.
  const std::map<std::string, std::string> texts = {
      {"int8", "-5"}, {"uin8", "200"}, {"shor", "-300"}, {"ui16", "40000"}, {"long", "70000"},
      {"ui32", "3000000000"}, {"comp", "600"}, {"long comp", "-4294967296"}, {"ui64", "5"},
      {"long ui64", "18446744073709551615"}, {"mobj", "101"}, {"tscl", "600"},
      {"code", "ab"},
      {"vers", "7.3.3 b12"}, {"fixd", "1.5"}, {"sing", "2.5"}, {"doub", "-3.75"}, {"mtme", "7"},
      {"bool", "true"},
      {"trcd", "600"}, {"fpnt", "1.5, -2.25"}, {"GVpt", "10, -20"}, {"gvrt", "10, 20, 30, 60"},
      {"pvpt", "100.5, -0.5"}, {"pvrt", "0.25, 0.75, 10, 10"}, {"cRGB", "65535, 0, 32768"},
      {"matr", "1, 0, 0\r0, 1, 0\r0, 0, 1"}, {"pstr", "12"}, {"cstr", "12"}, {"cbuf", "12"}, {"text", "12"},
      {"mrst", "12"}, {"mrms", "12"}, {"mrnm", "2.5"}, {"mrbo", "true"}, {"mrty", "7"},
  };
  for (const auto& [name, value] : samples()) {
    const auto found = texts.find(name);
    for (const OSType to : {'cbuf', 'cstr', 'pstr', 'text', 'mrst', 'mrms'}) {
      // Samples missing from the map, such as handles, data and dictionaries, must be refused by
      // the six text types.
      std::string expected = found == texts.end() ? "-" : found->second;
      // This one pair is refused although other texts become a 'text' handle and 'cbuf' can be
      // turned into the other kinds of text.
      if (to == 'text' && name == "cbuf") expected = "-";
      EXPECT_EQ(converted(value, to), expected) << name << " to " << typeName(to);
    }
  }
}

TEST(ValueCoercion, ToHandlesAndObjects) {
  // Texts become number objects of kind 6, the one a 'doub' gives, even when they hold a whole
  // number.
  const std::string text = "= = = 6:12 12 12";
  // The digit before a colon is the kind of number object, chosen so that the value fits with its
  // sign: 'int8' gives 1, but 200 from 'uin8' needs 2, 40000 needs 3 and a 'ui32' needs 4. The
  // largest 'ui64' fits no signed kind and becomes a real, 6. In the last column the object
  // follows the source: a number, a boolean, or a text for points, rectangles, colours and
  // matrices.
  expectTable({'hndl', 'pict', 'kmat', 'mrnm', 'mrdt', 'mrty'}, {
      {"int8", "= = = 1:-5 = 1:-5"}, {"uin8", "= = = 2:200 = 2:200"}, {"shor", "= = = 2:-300 = 2:-300"},
      {"ui16", "= = = 3:40000 = 3:40000"}, {"long", "= = = 3:70000 = 3:70000"},
      {"ui32", "= = = 4:3e+09 = 4:3e+09"}, {"comp", "= = = 4:600 = 4:600"},
      {"long comp", "= = = 4:-4.29497e+09 = 4:-4.29497e+09"}, {"ui64", "= = = 4:5 = 4:5"},
      {"long ui64", "= = = 6:1.84467e+19 = 6:1.84467e+19"}, {"mobj", "= = = 3:101 = 3:101"},
      {"tscl", "= = = 3:600 = 3:600"}, {"code", "= = = 3:24930 = 3:24930"},
      {"vers", "= = = 3:1.20807e+08 - 3:1.20807e+08"}, {"fixd", "= = = 5:1.5 = 5:1.5"},
      {"sing", "= = = 5:2.5 = 5:2.5"}, {"doub", "= = = 6:-3.75 = 6:-3.75"}, {"mtme", "= = = 6:7 = 6:7"},
      {"bool", "= = = 1:1 = true"}, {"trcd", "= = = 4:600 = 4:600"},
      {"fpnt", "- - - - = 1.5,-2.25"}, {"GVpt", "= = = - = 10,-20"}, {"gvrt", "= = = - = 10,20,30,60"},
      {"pvpt", "= = = - = 100.5,-0.5"}, {"pvrt", "= = = - = 0.25,0.75,10,10"},
      {"cRGB", "= = = - = 65535,0,32768"},
      {"matr", "= = = - = 1,0,0;0,1,0;0,0,1"},
      {"pstr", text}, {"cstr", text}, {"cbuf", "= = = 6:12 = 12"}, {"text", "12 12 12 6:12 12 12"},
      {"mrst", "- - - 6:12 12 12"}, {"mrms", "- - - 6:12 12 12"},
      {"hndl", "12 12 12 - 12 12"}, {"pict", "12 12 12 - 12 12"}, {"kmat", "12 12 12 - 12 12"},
      {"mrnm", "- - - 6:2.5 2.5 6:2.5"}, {"mrbo", "- - - - \1 true"}, {"mrdt", "12 12 12 - 12 12"},
      {"mrdr", "- - - - - dictionary"}, {"mrmd", "- - - - - dictionary"}, {"mrty", "- - - 6:7 7 6:7"},
  });
}

TEST(ValueCoercion, ToRecords) {
  // Points change their order between kinds: 'GVpt' has the vertical part first, the other two the
  // horizontal one, so 1.5,-2.25 becomes -2,2. Rectangles change from edges to origin and size:
  // 10,20,30,60 becomes 20,10 with a width of 40 and a height of 20. On the way back the edges are
  // added up before rounding, so 0.75 + 10 gives 11.
  expectTable({'fpnt', 'GVpt', 'gvrt', 'pvpt', 'pvrt', 'cRGB', 'matr'}, {
      {"fpnt", "1.5,-2.25 -2,2 - - - - -"},
      {"GVpt", "-20,10 10,-20 - -20,10 - - -"},
      {"gvrt", "- - 10,20,30,60 - 20,10,40,20 - -"},
      {"pvpt", "100.5,-0.5 -1,101 - 100.5,-0.5 - - -"},
      {"pvrt", "- - 1,0,11,10 - 0.25,0.75,10,10 - -"},
      {"cRGB", "- - - - - 65535,0,32768 -"},
      {"matr", "- - - - - - identity"},
      {"pstr", "- - - - - - -"},
  });
  // The parts of a 'GVpt' have 16 bits. A value beyond 32767 is refused here, not limited.
  EXPECT_EQ(converted(valueOf('pvpt', PVPoint{40000, 0}), 'GVpt'), "-");
  // The origin and the width fit by themselves, but the right edge, 33000, does not.
  EXPECT_EQ(converted(valueOf('pvrt', PVRect{{32000, 0}, 1000, 1}), 'gvrt'), "-");
}

TEST(ValueCoercion, FromTexts) {
  // The type decides how a text beyond its range ends: -5 becomes 0 as 'ui16', but -1 wraps as
  // 'ui32'. A 'code' is read as a number if the whole text is one, so "42" gives 42 but "2vuy" its
  // four characters; shorter words fill the low bytes, so "xy" is 0x7879. Colours with twelve
  // digits have 16 bits for each part. A "g" is green here, not grey as in CharBuff2RGBColor.
  // Points keep the order of the text, unlike CString2Pt.
  const struct {
    OSType to;
    std::string text, result;
  } cases[] = {
      // Whole numbers are limited to the type.
      {'uin8', "300", "255"}, {'ui16', "-5", "0"}, {'int8', "-300", "-128"},
      {'long', "99999999999", "2147483647"},
      {'long', "-99999999999", "-2147483648"}, {'ui32', "4294967295", "4294967295"},
      {'ui32', "-1", "4294967295"},
      {'long', "abc", "-"}, {'long', " abc", "-"}, {'long', "12abc", "12"}, {'long', "\t+7", "7"},
      {'long', "", "-"},
      // Numbers with a fraction
      {'fixd', "-2.25", "-2.25"}, {'fixd', " - 1.5x", "-1.5"}, {'fixd', "fast", "-"}, {'fixd', "-.5", "-0.5"}, {'fixd', "0000", "0"},
      {'fixd', "-", "-"}, {'fixd', "   ", "-"}, {'fixd', "1.2.3", "-"}, {'fixd', "40000", "32767.99998"},
      {'fixd', "-99999999999.5", "-32768"}, {'fixd', "0.50000000000000000001", "0.5"},
      {'doub', " 2.5e1x", "25"}, {'doub', "x", "-"}, {'doub', "-inf", "-inf"}, {'doub', "+nan", "nan"},
      {'doub', "+-5", "-"},
      {'doub', "1" + std::string(70, '0'), "1e+70"},
      // Words
      {'bool', "truelove", "1"}, {'bool', "TRUE", "1"}, {'bool', "tru", "-"}, {'bool', "f", "0"},
      {'bool', "false!", "0"}, {'bool', " 12 ", "1"}, {'bool', "12x", "-"}, {'bool', "+", "-"},
      {'bool', "", "-"},
      {'code', "42", "42"}, {'code', " moovie", std::to_string(OSType{'moov'})}, {'code', "xy", "30841"},
      {'code', "", "0"}, {'code', "-1", "4294967295"}, {'code', " 42 ", "42"},
      {'code', "2vuy", std::to_string(OSType{'2vuy'})},
      // Colours
      {'cRGB', "#fff", "65535,65535,65535"}, {'cRGB', "#FF8000", "65535,32896,0"},
      {'cRGB', "#112233445566", "4386,13124,21862"},
      {'cRGB', "#12345", "-"}, {'cRGB', "RED", "65535,0,0"}, {'cRGB', "g", "0,32768,0"}, {'cRGB', "", "-"},
      {'cRGB', "100,200,300", "100,200,300"}, {'cRGB', "rgb(-5, 70000 ,3)", "0,65535,3"},
      {'cRGB', "rgb(1,2,3", "-"}, {'cRGB', "1 2 3", "-"},
      // Lists
      {'GVpt', "10 , 20x", "10,20"}, {'GVpt', "10 20", "-"}, {'GVpt', "10,", "-"},
      {'GVpt', "99999,0", "32767,0"},
      {'gvrt', "1,2,3,4", "1,2,3,4"}, {'fpnt', "1.5", "-"}, {'fpnt', "1.5,", "!"}, {'fpnt', "", "!"},
      {'fpnt', "1.5,2", "1.5,2"}, {'pvpt', "10, 2e1", "10,20"}, {'pvpt', "1,x", "-"}, {'pvrt', "1,2,3", "-"},
      {'pvrt', "1,2,3,.5", "1,2,3,0.5"}, {'matr', "1,0,0\r0,1,0\r0,0,1", "identity"},
      {'matr', "1, 0, 0 0, 1, 0 0, 0, 1", "identity"}, {'matr', "1,0,0\r0,1", "-"},
  };
  for (const auto& c : cases) {
    // The same text goes in as five kinds of source, and the answer must not depend on the kind.
    // Texts in the table must stay within 255 characters because of 'pstr'.
    for (const OSType from : {'cstr', 'pstr', 'cbuf', 'text', 'mrst'}) {
      EXPECT_EQ(converted(textValue(from, c.text), c.to), c.result)
          << c.text << " as " << typeName(from) << " to " << typeName(c.to);
    }
  }
  // Far more digits than a double can hold: they still count for the size of the number, and 200
  // nines round up to 1e+200.
  EXPECT_EQ(converted(textValue('cstr', std::string(200, '9')), 'doub'), "1e+200");
}

TEST(ValueCoercion, NumbersAsText) {
  // Whole numbers within 32 bits are printed without a fraction, and minus zero as 0. Others keep
  // up to three decimals and lose closing zeros except the first: 2.0001 gives 2.0. Although
  // whole, 1e10 is beyond 32 bits and gets its ".0". 1e76 is too long to be printed.
  const struct {
    double number;
    const char* text;
  } cases[] = {{-0.0, "0"},     {3, "3"},          {2.0001, "2.0"},        {0.25, "0.25"},
   {-0.3333, "-0.333"},
               {1e10, "10000000000.0"}, {1e76, "!"}, {std::nan(""), "  nan"}, {-2147483648.0, "-2147483648"}};
  for (const auto& c : cases) EXPECT_EQ(converted(valueOf('doub', c.number), 'cstr'), c.text);
  // The stage byte 40 is printed as a, for alpha, and the last byte as its hex digits, 12.
  EXPECT_EQ(converted(valueOf('vers', std::uint32_t{0x01234012}), 'pstr'), "1.2.3 a12");
  // The first byte is read as a binary number, so 0x10 is 16, not 10. The stage 80 adds nothing to
  // the text.
  EXPECT_EQ(converted(valueOf('vers', std::uint32_t{0x10008000}), 'pstr'), "16.0");
}

TEST(ValueCoercion, NumbersBeyondTheRange) {
  // Reals are limited for 32-bit destinations but refused for smaller ones: 1e12 gives 2147483647
  // as 'long' and nothing as 'shor'. A value that is not a number becomes 0. A 'fixd' is rounded
  // by adding a half and taking the floor: -1.5 gives -1, and 0x7FFF, just below a half, gives 0.
  // The largest one becomes 32768, so the sum must not overflow 32 bits.
  const struct {
    Value from;
    OSType to;
    const char* result;
  } cases[] = {
      {valueOf('doub', 3e9), 'ui32', "3000000000"}, {valueOf('doub', 1e12), 'ui32', "4294967295"},
      {valueOf('doub', 1e12), 'long', "2147483647"}, {valueOf('sing', -1e12f), 'long', "-2147483648"},
      {valueOf('doub', std::nan("")), 'long', "0"}, {valueOf('doub', 1e12), 'shor', "-"},
      {numberObject(3e9), 'ui32', "3000000000"}, {numberObject(3e9), 'long', "2147483647"},
      {valueOf('fixd', Fixed{-0x18000}), 'long', "-1"}, {valueOf('fixd', Fixed{0x17FFF}), 'long', "1"},
      {valueOf('fixd', Fixed{INT32_MAX}), 'long', "32768"}, {valueOf('fixd', Fixed{0x7FFF}), 'bool', "0"},
      {valueOf('doub', -1e9), 'fixd', "-32768"},
      {valueOf('pvpt', PVPoint{1e9f, -1e9f}), 'fpnt', "32767.99998,-32768"},
      {valueOf('long', std::int32_t{-40000}), 'fixd', "-32768"}, {valueOf('doub', 1e300), 'sing', "inf"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(converted(c.from, c.to), c.result) << typeName(c.from.type) << " to " << typeName(c.to);
  }
}

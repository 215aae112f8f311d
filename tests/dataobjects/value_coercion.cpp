// Every type of value into every other one.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/errors.h"
#include "tests/dataobjects/values.h"

namespace {

std::string typeName(OSType type) {
  return {static_cast<char>(type >> 24), static_cast<char>(type >> 16), static_cast<char>(type >> 8),
          static_cast<char>(type)};
}

MRTypeRef newDictionary() { return MRDictionaryCreate(nullptr, nullptr, nullptr, 0, nullptr, nullptr); }
MRTypeRef newData(const std::string& bytes) {
  return MRDataCreate(nullptr, bytes.data(), static_cast<MRIndex>(bytes.size()));
}

// One value of each type. The tables below have a row for each of them.
const std::vector<std::pair<std::string, Value>>& samples() {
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

std::string withoutBlanks(std::string text) {
  std::erase(text, ' ');
  std::replace(text.begin(), text.end(), '\r', ';');
  return text;
}

// Compares rows of results, separated by blanks, with what the samples give. Types without a row must refuse all.
void expectTable(const std::vector<OSType>& destinations, const std::map<std::string, std::string>& rows) {
  for (const auto& [name, value] : samples()) {
    std::string none;
    for (std::size_t i = 0; i < destinations.size(); ++i) none += "- ";
    const auto row = rows.find(name);
    std::istringstream expected(row == rows.end() ? none : row->second);
    for (const OSType to : destinations) {
      std::string result;
      ASSERT_TRUE(expected >> result) << name;
      EXPECT_EQ(withoutBlanks(converted(value, to)), result) << name << " to " << typeName(to);
    }
  }
}

}  // namespace

TEST(ValueCoercion, ToNumbers) {
  const std::vector<OSType> types = {'int8', 'uin8', 'shor', 'ui16', 'long', 'ui32', 'mobj', 'tscl',
                                     'code', 'bool', 'mrbo', 'fixd', 'doub', 'mtme', 'sing'};
  const std::string text = "12 12 12 12 12 12 12 12  12 1 true 12 12 12 12";
  expectTable(types, {
      {"int8", "-5 - -5 -      -5 4294967291 4294967291 -5  - 1 true -5 -5 -5 -5"},
      {"uin8", "- 200 200 200  200 200 200 200              - 1 true 200 200 200 200"},
      {"shor", "- - -300 -     -300 4294966996 4294966996 -300  - 1 true -300 -300 -300 -300"},
      {"ui16", "- - - 40000    40000 40000 40000 40000      - 1 true 32767.99998 40000 40000 40000"},
      {"long", "- - - -        70000 70000 70000 70000      70000 1 true 32767.99998 70000 70000 70000"},
      {"ui32", "- - - -        -1294967296 3000000000 3000000000 -1294967296  "
               "3000000000 1 true 32767.99998 3000000000 3000000000 3000000000"},
      {"comp", "- - 600 600    600 600 600 600              - - - 600 600 600 600"},
      {"long comp", "- - - -   - - - -                      - - - - -4294967296 -4294967296 -"},
      {"ui64", "5 5 5 5        5 5 5 5                      - - - 5 5 5 5"},
      {"long ui64", "- - - -   - - - -                      - - - - 1.844674407e+19 1.844674407e+19 -"},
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

TEST(ValueCoercion, ToText) {
  const std::map<std::string, std::string> texts = {
      {"int8", "-5"}, {"uin8", "200"}, {"shor", "-300"}, {"ui16", "40000"}, {"long", "70000"},
      {"ui32", "3000000000"}, {"comp", "600"}, {"ui64", "5"}, {"mobj", "101"}, {"tscl", "600"}, {"code", "ab"},
      {"vers", "7.3.3 b12"}, {"fixd", "1.5"}, {"sing", "2.5"}, {"doub", "-3.75"}, {"mtme", "7"}, {"bool", "true"},
      {"trcd", "600"}, {"fpnt", "1.5, -2.25"}, {"GVpt", "10, -20"}, {"gvrt", "10, 20, 30, 60"},
      {"pvpt", "100.5, -0.5"}, {"pvrt", "0.25, 0.75, 10, 10"}, {"cRGB", "65535, 0, 32768"},
      {"matr", "1, 0, 0\r0, 1, 0\r0, 0, 1"}, {"pstr", "12"}, {"cstr", "12"}, {"cbuf", "12"}, {"text", "12"},
      {"mrst", "12"}, {"mrms", "12"}, {"mrnm", "2.5"}, {"mrbo", "true"}, {"mrty", "7"},
  };
  for (const auto& [name, value] : samples()) {
    const auto found = texts.find(name);
    for (const OSType to : {'cbuf', 'cstr', 'pstr', 'text', 'mrst', 'mrms'}) {
      std::string expected = found == texts.end() ? "-" : found->second;
      if (to == 'text' && name == "cbuf") expected = "-";
      // Only core strings hold numbers of more than 32 bits.
      const bool isCoreString = to == 'mrst' || to == 'mrms';
      if (isCoreString && name == "long comp") expected = "-4294967296";
      if (isCoreString && name == "long ui64") expected = "18446744073709551615";
      EXPECT_EQ(converted(value, to), expected) << name << " to " << typeName(to);
    }
  }
}

TEST(ValueCoercion, ToHandlesAndObjects) {
  const std::string text = "= = = 6:12 12 12";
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
      {"pvpt", "= = = - = 100.5,-0.5"}, {"pvrt", "= = = - = 0.25,0.75,10,10"}, {"cRGB", "= = = - = 65535,0,32768"},
      {"matr", "= = = - = 1,0,0;0,1,0;0,0,1"},
      {"pstr", text}, {"cstr", text}, {"cbuf", "= = = 6:12 = 12"}, {"text", "12 12 12 6:12 12 12"},
      {"mrst", "- - - 6:12 12 12"}, {"mrms", "- - - 6:12 12 12"},
      {"hndl", "12 12 12 - 12 12"}, {"pict", "12 12 12 - 12 12"}, {"kmat", "12 12 12 - 12 12"},
      {"mrnm", "- - - 6:2.5 2.5 6:2.5"}, {"mrbo", "- - - - \1 true"}, {"mrdt", "12 12 12 - 12 12"},
      {"mrdr", "- - - - - dictionary"}, {"mrmd", "- - - - - dictionary"}, {"mrty", "- - - 6:7 7 6:7"},
  });
}

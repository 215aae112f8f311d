// Reading needs expat: where the host is built without it, this file is left out.
#include <gtest/gtest.h>

#include "host/mirel/property_list.h"
#include "tests/host/mirel/property_list_samples.h"

namespace {

Owned<MRTypeRef> read(const std::string& xml, std::uint32_t options = kMRPropertyListImmutable,
                      MRStringRef* error = nullptr) {
  // The length is passed along, so an empty string becomes empty data and the reader has to cope
  // with it.
  const Owned<MRDataRef> data(MRDataCreate(nullptr, xml.data(), static_cast<MRIndex>(xml.size())));
  return Owned(MRPropertyListCreateFromXMLData(nullptr, data, options, error));
}

std::string listOf(const std::string& value) { return "<plist version='1.0'>" + value + "</plist>"; }

std::string repeated(const char* text, int count) {
  std::string result;
  for (int i = 0; i < count; ++i) result += text;
  return result;
}

TEST(PropertyListReader, ReadsWhatWasWritten) {
  for (const std::uint32_t options : {kMRPropertyListImmutable, kMRPropertyListMutableContainers,
                                      kMRPropertyListMutableContainersAndLeaves}) {
    // Lists compare by content, so the mutable results equal the immutable sample as well.
    EXPECT_TRUE(MREqual(read(sampleXML, options), sampleList())) << options;
  }
  // The deepest nesting that is accepted, the same as for the writer; 513 levels are among the
  // refused cases below.
  EXPECT_TRUE(MREqual(read(listOf(repeated("<array>", 512) + repeated("</array>", 512))), nestedArrays(512)));
}

TEST(PropertyListReader, ReadsWhatOthersWrite) {
  const Owned<MRNumberRef> five = makeNumber(5), least = makeNumber(INT64_MIN), half = makeNumber(0.5);
  const Owned<MRDataRef> data(MRDataCreate(nullptr, "ab", 2));
  const Owned<MRStringRef> empty = str(""), latin = str("\xC3\xA9"), joined = str("a<b&c");
  // The references are borrowed from the owners above, which must outlive the table. Base64 may be
  // broken by white space: "YW" and "I=" join to "YWI=", the two bytes "ab". Text around a CDATA
  // section becomes one string. The byte E9 in ISO-8859-1 is the character that UTF-8 writes as C3
  // A9.
  const std::pair<std::string, MRTypeRef> cases[] = {
      {"<?xml version='1.0'?>\r<!DOCTYPE plist PUBLIC '-//X//EN' 'http://localhost:1/x.dtd'>\r" +
           listOf("\r  <!-- five --> <integer> +5\r</integer>\r"),
       five},
      {listOf("<integer>0x5</integer>"), five},
      {listOf("<integer>-9223372036854775808</integer>"), least},
      {listOf("<real> 5e-1 </real>"), half},
      {listOf("<data>\n  YW\n  I=\n</data>"), data},
      {listOf("<string/>"), empty},
      {listOf("<string>a<![CDATA[<b&]]>c</string>"), joined},
      {"<?xml version='1.0' encoding='ISO-8859-1'?>" + listOf("<string>\xE9</string>"), latin},
  };
  for (const auto& [xml, value] : cases) EXPECT_TRUE(MREqual(read(xml), value)) << xml;
}

TEST(PropertyListReader, GivesTheSmallestKindOfNumber) {
  // 2147483647 is the largest 32-bit signed integer, so the second number, one more, needs 64
  // bits.
  const Owned<MRTypeRef> numbers =
      read(listOf("<array><integer>2147483647</integer><integer>2147483648</integer></array>"));
  const auto kind = [&](MRIndex i) {
    return MRNumberGetType(
        static_cast<MRNumberRef>(MRArrayGetValueAtIndex(static_cast<MRArrayRef>(numbers.get()), i)));
  };
  EXPECT_EQ(kind(0), kMRNumberSInt32);
  EXPECT_EQ(kind(1), kMRNumberSInt64);
}

TEST(PropertyListReader, MakesWhatWasAskedForMutable) {
  const Owned<MRTypeRef> list = read(listOf("<array><string>a</string><data>YQ==</data><dict/></array>"),
                                     kMRPropertyListMutableContainersAndLeaves);
  auto* array = static_cast<MRMutableArrayRef>(const_cast<void*>(list.get()));
  // The array keeps ownership of what this returns. The casts are sound because the list was read
  // with mutable containers and leaves.
  const auto at = [&](MRIndex i) { return const_cast<void*>(MRArrayGetValueAtIndex(array, i)); };
  MRStringAppend(static_cast<MRMutableStringRef>(at(0)), str("b"));
  // "YQ==" is one byte, and cutting it to none makes it equal to the empty data element below.
  MRDataSetLength(static_cast<MRMutableDataRef>(at(1)), 0);
  MRDictionarySetValue(static_cast<MRMutableDictionaryRef>(at(2)), str("k"), kMRBooleanTrue);
  MRArrayAppendValue(array, kMRBooleanFalse);
  EXPECT_TRUE(MREqual(
      list,
      read(listOf("<array><string>ab</string><data/><dict><key>k</key><true/></dict><false/></array>"))));
}

TEST(PropertyListReader, RefusesEverythingElse) {
  // Several cases lie just past a limit: 9223372036854775808 is one more than INT64_MAX, "YQ="
  // lacks its second padding sign, and February has no 30th day. An undeclared entity appears
  // twice because, once a DOCTYPE names an outside DTD, an XML parser may skip the entity instead
  // of reporting an error, and the reader has to refuse it even so.
  const std::string cases[] = {
      "",
      "no XML",
      "<dict/>",
      listOf(""),
      listOf("<true/><true/>"),
      listOf("text"),
      listOf("<unknown/>"),
      listOf("<plist><true/></plist>"),
      listOf("<array><key>a</key></array>"),
      listOf("<array>text</array>"),
      listOf("<dict><true/></dict>"),
      listOf("<dict><key>a</key></dict>"),
      listOf("<dict><key>a</key><key>b</key></dict>"),
      listOf("<string><true/></string>"),
      listOf("<true>1</true>"),
      listOf("<integer/>"),
      listOf("<integer>1.5</integer>"),
      listOf("<integer>--5</integer>"),
      listOf("<integer>9223372036854775808</integer>"),
      listOf("<real>1,5</real>"),
      listOf("<data>YQ=</data>"),
      listOf("<data>Y</data>"),
      listOf("<data>Y*==</data>"),
      listOf("<date>2001-02-30T00:00:00Z</date>"),
      listOf("<date>yesterday</date>"),
      listOf("<string>&unknown;</string>"),
      "<!DOCTYPE plist SYSTEM 'x.dtd'>" + listOf("<string>&unknown;</string>"),
      "<!DOCTYPE plist [<!ENTITY x SYSTEM 'file:///etc/passwd'>]>" + listOf("<string>&x;</string>"),
      listOf(repeated("<array>", 513) + repeated("</array>", 513)),
      repeated("<array>", 1000000),
      sampleXML.substr(0, sampleXML.size() / 2),
  };
  for (const std::string& xml : cases) {
    // A new owner for each case, so a message left from the case before cannot satisfy the check.
    Owned<MRStringRef> error;
    // The text is cut to 200 characters because one case is a million opening tags, 7,000,000
    // characters long.
    EXPECT_FALSE(read(xml, kMRPropertyListImmutable, error.out())) << xml.substr(0, 200);
    EXPECT_GT(MRStringGetLength(error), 0) << xml.substr(0, 200);
  }
}

// Thirty levels of entities, each ten times the one below.
TEST(PropertyListReader, RefusesABombOfEntities) {
  std::string type = "<!DOCTYPE plist [<!ENTITY e0 'boom'>";
  for (int i = 1; i <= 30; ++i) {
    // For i = 1 this is "&e0;", and e1 becomes ten of them. The declarations stay short, but e30
    // would stand for 10^30 times "boom", so the refusal has to come long before it is written
    // out.
    const std::string below = "&e" + std::to_string(i - 1) + ";";
    type += "<!ENTITY e" + std::to_string(i) + " '" + repeated(below.c_str(), 10) + "'>";
  }
  EXPECT_FALSE(read(type + "]>" + listOf("<string>&e30;</string>")));
}

}  // namespace

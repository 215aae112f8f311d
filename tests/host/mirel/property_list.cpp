/*
 * Writes property lists as XML and checks that lists with unsuitable contents are refused.
 * Validity and writing are tested side by side: what the check rejects must also yield no data,
 * which the helper turns into the text "NULL".
 */
#include "host/mirel/property_list.h"

#include <gtest/gtest.h>

#include "host/mirel/array.h"
#include "host/mirel/date.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/url.h"
#include "tests/host/mirel/property_list_samples.h"
#include "tests/host/mirel/support.h"

namespace {

std::string written(MRTypeRef list) {
  const Owned<MRDataRef> xml(MRPropertyListCreateXMLData(nullptr, list));
  if (!xml) return "NULL";
  return {reinterpret_cast<const char*>(MRDataGetBytes(xml)), static_cast<std::size_t>(MRDataGetLength(xml))};
}

TEST(PropertyList, IsWrittenAsXML) {
  EXPECT_EQ(written(sampleList()), sampleXML);
  EXPECT_TRUE(MRPropertyListIsValid(sampleList()));
}

TEST(PropertyList, HoldsOnlyWhatCanBeWritten) {
  const Owned<MRURLRef> url(MRURLCreateWithString(nullptr, str("a"), nullptr));
  const Owned<MRNumberRef> number = makeNumber(1);
  const Owned<MRDateRef> farAway(MRDateCreate(nullptr, 3.4e38));
  // U+D800 is the first half of a surrogate pair and has no meaning without the second.
  const Owned<MRStringRef> control = str("a\x01"), half(MRStringCreateWithCharacters(nullptr, u"\xD800", 1));
  // Puts the value into an array, so the check has to look inside a container that is itself
  // allowed.
  const auto in = [](MRTypeRef value) {
    const void* values[] = {value};
    return Owned<MRTypeRef>(MRArrayCreate(nullptr, values, 1, &kMRObjectElements));
  };
  const auto under = [&](MRTypeRef key) {
    // The value is a valid number, which leaves the key as the only reason to refuse the
    // dictionary.
    const void *keys[] = {key}, *values[] = {number.get()};
    return Owned<MRTypeRef>(
        MRDictionaryCreate(nullptr, keys, values, 1, &kMRObjectElements, &kMRObjectElements));
  };
  const std::pair<const char*, Owned<MRTypeRef>> cases[] = {
      {"nothing", Owned<MRTypeRef>()},      {"another type", in(url)},
      {"a number as key", under(number)},   {"a date beyond the calendar", in(farAway)},
      {"a control character", in(control)}, {"half a character", under(half)},
  };
  for (const auto& [what, list] : cases) {
    EXPECT_FALSE(MRPropertyListIsValid(list)) << what;
    EXPECT_EQ(written(list), "NULL") << what;
  }
  // The limit is 512 levels, counting the innermost, empty array.
  EXPECT_TRUE(MRPropertyListIsValid(nestedArrays(512)));
  EXPECT_FALSE(MRPropertyListIsValid(nestedArrays(513)));
}

}  // namespace

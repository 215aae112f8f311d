// Property lists that the tests of the writer and of the reader share.
#pragma once

#include <string>

#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "host/mirel/date.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "tests/host/mirel/support.h"

// Picks the kind from the argument's type: 5 is stored with 32 bits, INT64_MIN with 64, and 0.5 as
// floating point. The test for floating point comes first, since a double has eight bytes too.
template <typename T>
Owned<MRNumberRef> makeNumber(T value) {
  constexpr MRNumberKind kind = std::is_floating_point_v<T> ? kMRNumberFloat64
                                : sizeof(T) == 8            ? kMRNumberSInt64
                                                            : kMRNumberSInt32;
  return Owned(MRNumberCreate(nullptr, kind, &value));
}

// Every kind of value.
inline Owned<MRDictionaryRef> sampleList() {
  const Owned<MRMutableDictionaryRef> list(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  // The key, and most of the values, are temporaries that give up their hold after the call, so
  // the dictionary must keep its own.
  const auto add = [&](const char* key, MRTypeRef value) { MRDictionarySetValue(list, str(key), value); };
  add("text <&>", str("\xC3\xA9 \xF0\x9F\x8E\xAC\r\n<&> "));
  add("small", makeNumber(-5));
  // 2^40 is 1099511627776, too large for 32 bits.
  add("large", makeNumber(std::int64_t{1} << 40));
  add("real", makeNumber(0.1));
  add("yes", kMRBooleanTrue);
  add("no", kMRBooleanFalse);
  // Dates count seconds from the start of 2001 in UTC, so -1 is the last second of 2000.
  add("date", Owned(MRDateCreate(nullptr, -1.0)));
  // The length is given because the first byte is zero. The literal is split because "abc" would
  // otherwise be read as more hexadecimal digits of \xFF.
  add("data", Owned(MRDataCreate(nullptr,
                                 "\0\xFF"
                                 "abc",
                                 5)));
  const void* values[] = {kMRBooleanTrue};
  // With a count of 0 the array stays empty, whatever values holds.
  add("none", Owned(MRArrayCreate(nullptr, values, 0, &kMRObjectElements)));
  add("array", Owned(MRArrayCreate(nullptr, values, 1, &kMRObjectElements)));
  return Owned(MRDictionaryCreateCopy(nullptr, list));
}

// The entries stand in the order in which sampleList adds them. The carriage return is written as
// &#13; because a parser would turn a bare CR LF into a single LF.
inline const std::string sampleXML = R"(<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
	<key>text &lt;&amp;&gt;</key>
	<string>é 🎬&#13;
&lt;&amp;&gt; </string>
	<key>small</key>
	<integer>-5</integer>
	<key>large</key>
	<integer>1099511627776</integer>
	<key>real</key>
	<real>0.1</real>
	<key>yes</key>
	<true/>
	<key>no</key>
	<false/>
	<key>date</key>
	<date>2000-12-31T23:59:59Z</date>
	<key>data</key>
	<data>AP9hYmM=</data>
	<key>none</key>
	<array>
	</array>
	<key>array</key>
	<array>
		<true/>
	</array>
</dict>
</plist>
)";

// Depth 1 is the empty array, and each round wraps it once more, so 3 takes two rounds. The new
// array takes its hold on the old one before reset gives up ours.
inline Owned<MRArrayRef> nestedArrays(int depth) {
  Owned<MRArrayRef> list(MRArrayCreate(nullptr, nullptr, 0, &kMRObjectElements));
  for (int i = 1; i < depth; ++i) {
    const void* values[] = {list.get()};
    list.reset(MRArrayCreate(nullptr, values, 1, &kMRObjectElements));
  }
  return list;
}

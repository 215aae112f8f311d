/*
 * Checks that statistics given as raw bytes come back as readable texts, that those of a stream
 * stay apart from those of the whole presentation, and that the allocator reports its memory use.
 * When a helper gathers statistics, the test conductor's answerInfo receives a request and inserts
 * atoms into its container. The helper then hands the results out one by one, so gathering has to
 * come before reading, and a reset starts the reading again.
 */
#include "streaming/statistics.h"

#include <vector>

#include "foundation/atoms.h"
#include "kinemo/streaming_memory.h"
#include "tests/streaming/conductor.h"

namespace {

// One row of test data: the raw big-endian bytes to insert and the text expected back. A null text
// means that the bytes cannot be turned into one.
struct Statistic {
  OSType type, format;
  std::string data;
  OSType units;
  const char* text;  // name, value and units
};

// The request says where the statistic goes and the row says what it is. The params only point to
// the row's data and to the name, which both outlive the call.
OSErr insert(const KMSStatRequest& request, const Statistic& one, const std::string& name) {
  const KMSStatParams params{request.container,
                             request.parent,
                             one.type,
                             one.data.data(),
                             static_cast<std::uint32_t>(one.data.size()),
                             one.format,
                             one.units,
                             request.flags,
                             name.data(),
                             static_cast<std::uint32_t>(name.size())};
  return KMSInsertStatWithParams(&params);
}

// The record points into its own buffers, so a copy would still refer to the original. Twelve
// bytes leave room for 11 characters and a zero, which is why "a text that is long" comes back as
// "a text that".
struct Record : KMSStatRecord {
  char nameBuffer[12], valueBuffer[12], unitsBuffer[12];
  Record() : KMSStatRecord{0, 0, 0, 12, nameBuffer, 12, valueBuffer, 12, unitsBuffer} {}
  std::string text() const { return std::string(name) + '|' + value + '|' + units; }
};

}  // namespace

TEST(Statistics, AsTexts) {
  using std::string_literals::operator""s;
  // The s suffix keeps zero bytes inside the data. Fixed-point values are 16.16: FFFE 8000 is -2 +
  // 0.5 when signed and 65534.5 when not. Bit rates change unit by 1024, so 2047 stays in bits,
  // 0x0C00 = 3072 gives 3.0 kbit and 0x180000 gives 1.5 Mbit. A rectangle is stored top first but
  // written left first. 'mmmm' has two bytes where its format needs four.
  const std::vector<Statistic> statistics = {
      {'aaaa', 'si16', "\xFF\xFE"s, 0, "|-2|"},
      {'bbbb', 'ui16', "\xFF\xFE"s, 'pcnt', "|65534|%"},
      {'cccc', 'ui32', "\xFF\xFF\xFF\xFF"s, 'else', "|4294967295|"},
      {'dddd', 'fixd', "\xFF\xFE\x80\x00"s, 'fps ', "|-1.50|frames/s"},
      {'eeee', 'ufix', "\xFF\xFE\x80\x00"s, 0, "|65534.50|"},
      {'ffff', 'ostp', "a\0bc"s, 0, "|a.bc|"},
      {'gggg', 'pont', "\0\1\0\2"s, 0, "|1,2|"},
      {'hhhh', 'rect', "\0\1\0\2\0\3\0\4"s, 0, "|2,1,4,3|"},
      {'iiii', 'strg', "a text that is long"s, 0, "|a text that|"},
      {'jjjj', 'ui32', "\0\0\7\xFF"s, 'bps ', "|2047|bits/s"},
      {'kkkk', 'si32', "\0\0\x0C\0"s, 'bps ', "|3.0|kbit/s"},
      {'llll', 'si32', "\0\x18\0\0"s, 'bps ', "|1.5|Mbit/s"},
      {'mmmm', 'ui32', "\0\0"s, 0, nullptr},
      {'nnnn', 'what', "\0\0\0\0"s, 0, nullptr},
  };
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  KMSStatHelper helper = nullptr;
  ASSERT_EQ(KMSNewStatHelper(presentation, 0, 0, 0, &helper), noErr);
  conductor.answerInfo = [&](OSType what, Word value) {
    EXPECT_EQ(what, OSType{'stat'});
    for (const Statistic& one : statistics) insert(*value.to<KMSStatRequest*>(), one, "");
    return OSErr{noErr};
  };
  EXPECT_EQ(KMSStatHelperGetStats(helper), noErr);
  EXPECT_EQ(KMSStatHelperGetNumStats(helper), static_cast<std::int32_t>(statistics.size()));
  for (const Statistic& one : statistics) {
    Record record;
    // False is also the answer for a statistic without a text. The iterator has moved on and set
    // the type all the same, so the loop can continue.
    ASSERT_EQ(KMSStatHelperNext(helper, &record), one.text != nullptr);
    EXPECT_EQ(record.type, one.type);
    // Without a name of its own, a statistic is named by its type. Big-endian order makes the four
    // bytes of the code read as its characters.
    const Big<OSType> code = one.type;
    const std::string name(reinterpret_cast<const char*>(&code), 4);
    if (one.text) {
      EXPECT_EQ(record.text(), name + one.text);
    }
  }
  Record record;
  EXPECT_FALSE(KMSStatHelperNext(helper, &record));
  KMSStatHelperResetIter(helper);
  record.flags = KMSStatRecord::hasPStrings;
  EXPECT_TRUE(KMSStatHelperNext(helper, &record));
  EXPECT_EQ(std::string(record.name, 5), "\4aaaa");

  conductor.answerInfo = [](OSType, Word) { return OSErr{-5400}; };
  EXPECT_EQ(KMSStatHelperGetStats(helper), noErr) << "nothing to tell is no error";
  KMSDisposeStatHelper(helper);
}

TEST(Statistics, OfThePresentationAndOfItsStreams) {
  TestConductor conductor;
  const TestPresentation presentation(conductor);
  KMSStatHelper helper = nullptr;
  ASSERT_EQ(KMSNewStatHelper(presentation, 0, 0, 0, &helper), noErr);
  conductor.answerInfo = [&](OSType, Word value) {
    // A copy, so that the parent and flags can change between insertions while the helper's own
    // request stays as it was.
    KMSStatRequest request = *value.to<KMSStatRequest*>();
    insert(request, {'both', 'strg', "all", 0, ""}, "of all");
    EXPECT_EQ(KMSGetOrMakeStatAtomForStream(request.container, 9, &request.parent), noErr);
    const OSErr error = insert(request, {'both', 'strg', "nine", 0, ""}, "of nine");
    // With only updates allowed, "new" replaces "nine" under stream 9 but the name "of nine"
    // stays. 'none' has nothing to update and is not added, which leaves two statistics.
    request.flags = kmsStatOnlyUpdates | kmsStatHasName;
    insert(request, {'both', 'strg', "new", 0, ""}, "other");
    insert(request, {'none', 'strg', "new", 0, ""}, "other");
    return error;
  };
  EXPECT_EQ(KMSStatHelperGetStats(helper), noErr);
  EXPECT_EQ(KMSStatHelperGetNumStats(helper), 2);
  Record record;
  ASSERT_TRUE(KMSStatHelperNext(helper, &record));
  EXPECT_EQ(record.text(), "of all|all|");
  EXPECT_EQ(record.stream, 0u);
  ASSERT_TRUE(KMSStatHelperNext(helper, &record));
  EXPECT_EQ(record.text(), "of nine|new|");
  EXPECT_EQ(record.stream, 9u);
  EXPECT_FALSE(KMSStatHelperNext(helper, &record));
  KMSDisposeStatHelper(helper);
}

TEST(Statistics, OfMemory) {
  OwnedContainer container;
  ASSERT_EQ(KMNewAtomContainer_priv(container.out()), noErr);
  // One block of 1000 bytes, released at once, is enough for the first 'data' atom to hold at
  // least 1000.
  KMSReleaseMemPtr(KMSAllocMemPtr(1000, 0));
  const KMSStatRequest request{0, container, rootAtom, kmsStatHasName};
  EXPECT_EQ(KMSMemAllocGetStats(&request), noErr);
  const KMAtom all = KMFindChildByIndex_priv(container, rootAtom, 'talc', 1, nullptr);
  const KMAtom data = KMFindChildByIndex_priv(container, all, 'data', 1, nullptr);
  Big<std::uint32_t> size;
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, data, false, sizeof size, &size, nullptr), noErr);
  EXPECT_GE(+size, 1000u);
}

/*
 * Checks what a sample table holds besides its entries: sample descriptions, data references,
 * properties, metadata and the texts that describe it. The fixture gives each test an empty table,
 * and its helpers turn byte strings into handles, add them and answer the ID or index that the
 * table gave. The tests then show when two additions count as equal, which errors come back for
 * unknown numbers or short memory, and how many references to an object are held.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "host/memory.h"
#include "host/mirel/string.h"
#include "host/testing/memory.h"
#include "host/text.h"
#include "movie/sample_table/table.h"
#include "tests/movie/sample_tables.h"

namespace {

class SampleTableDescriptions : public testing::Test {
 protected:
  // Adds a description with these bytes and answers its ID.
  std::int32_t add(const std::string& bytes) {
    OwnedHandle handle;
    QRMemPtrToHand(bytes.data(), handle.out(), static_cast<Size>(bytes.size()));
    std::int32_t id = -1;
    EXPECT_EQ(KMSampleTableAddSampleDescription(
                  table, reinterpret_cast<SampleDescriptionHandle>(static_cast<Handle>(handle)), 5, &id),
              0);
    return id;
  }
  std::int16_t addDataRef(const std::string& bytes, OSType type) {
    OwnedHandle handle;
    QRMemPtrToHand(bytes.data(), handle.out(), static_cast<Size>(bytes.size()));
    std::int16_t index = -1;
    EXPECT_EQ(KMSampleTableAddDataRef(table, handle, type, &index), 0);
    return index;
  }
  // Value must have the width of the property: the size reported and the size written are both
  // compared with it, so reading a 64-bit property as 32 bits fails.
  template <typename Value>
  Value property(OSType id) {
    Value value{};
    std::uint32_t size = 0, used = 0;
    EXPECT_EQ(KMSampleTableGetPropertyInfo(table, 'kmst', id, nullptr, &size, nullptr), 0);
    EXPECT_EQ(KMSampleTableGetProperty(table, 'kmst', id, sizeof value, &value, &used), 0);
    EXPECT_EQ(size, sizeof value);
    EXPECT_EQ(used, sizeof value);
    return value;
  }

  Owned<KMSampleTable> table = tableOf({});
};

// Takes over one reference to string and gives it up at the end, so a caller passes one that it
// owns.
std::string textOf(MRStringRef string) {
  const Owned<MRStringRef> owned(string);
  std::vector<char> buffer(100000);
  MRStringGetCString(string, buffer.data(), static_cast<MRIndex>(buffer.size()), encodingASCII);
  return buffer.data();
}

}  // namespace

TEST_F(SampleTableDescriptions, EqualOnesAreKeptOnce) {
  using namespace std::string_literals;
  // 0x12 states 18 bytes. Size and format take 4 each, then come 6 reserved ones and 2 for the
  // data reference, which makes 16; two letters fill it up. The suffix s keeps the zero bytes.
  const std::string header = "\0\0\0\x12raw \0\0\0\0\0\0\0\1"s;
  EXPECT_EQ(add(header + "ab"), 1);
  EXPECT_EQ(add(header + "ac"), 2);
  EXPECT_EQ(add("\0\0\0\x12raw ......\0\1ab"s), 1);        // the reserved bytes differ
  EXPECT_EQ(add("\0\0\0\x12raw \0\0\0\0\0\0\0\2ab"s), 3);  // the data reference differs
  EXPECT_EQ(add(header + "abcd"), 1);                      // longer than it says
  // Without a size a description equals no other, so the same bytes get a new ID each time.
  EXPECT_EQ(add("\0\0\0\0raw \0\0\0\0\0\0\0\1"s), 4);      // without a size
  EXPECT_EQ(add("\0\0\0\0raw \0\0\0\0\0\0\0\1"s), 5);
  EXPECT_EQ(add(header), 6);  // shorter than it says: no other bytes are looked at
  EXPECT_EQ(add("\0\0\0\x12"s), 7);
  EXPECT_EQ(property<std::uint32_t>('dsc#'), 7u);

  SampleDescriptionHandle copy = nullptr;
  // The ID stays valid without a description: copying succeeds and gives null along with the new
  // media ID.
  EXPECT_EQ(KMSampleTableSetSampleDescription(table, 1, nullptr, 9), 0);
  std::int32_t mediaID = 0;
  EXPECT_EQ(KMSampleTableCopySampleDescription(table, 1, &mediaID, &copy), 0);
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(mediaID, 9);
  EXPECT_EQ(KMSampleTableCopySampleDescription(table, 0, nullptr, &copy), noSuchSampleDescription);
  EXPECT_EQ(KMSampleTableSetSampleDescription(table, 8, nullptr, 9), noSuchSampleDescription);
}

TEST_F(SampleTableDescriptions, DataReferences) {
  EXPECT_EQ(addDataRef("here", 'url '), 1);
  // Bytes and type decide together. The same bytes with another type are a new reference, and only
  // the same pair gives 1 again.
  EXPECT_EQ(addDataRef("here", 'alis'), 2);
  EXPECT_EQ(addDataRef("there", 'url '), 3);
  EXPECT_EQ(addDataRef("here", 'url '), 1);
  OwnedHandle copy;
  OSType type = 0;
  ASSERT_EQ(KMSampleTableCopyDataRef(table, 3, copy.out(), &type), 0);
  EXPECT_EQ(std::string(*static_cast<Handle>(copy), 5), "there");
  EXPECT_EQ(type, OSType{'url '});
  EXPECT_EQ(KMSampleTableCopyDataRef(table, 4, nullptr, nullptr), noSuchDataRef);
  EXPECT_EQ(KMSampleTableSetDataRef(table, -1, nullptr, 0), noSuchDataRef);
}

TEST_F(SampleTableDescriptions, ShortMemoryAddsNothing) {
  int failures = 0;
  // Raises n until the addition gets through with no failure. That last round adds the one
  // reference counted at the end.
  for (int n = 1; n < 10; ++n) {
    const OwnedHandle handle(QRMemNewHandleClear(4));
    MemoryFailure failure(n);
    std::int16_t index = -1;
    const OSErr error = KMSampleTableAddDataRef(table, handle, 'url ', &index);
    if (!failure.happened()) break;
    ++failures;
    EXPECT_EQ(error, memFullErr);
    EXPECT_EQ(index, 0);
    EXPECT_EQ(property<std::uint32_t>('drf#'), 0u);
  }
  EXPECT_GT(failures, 0);
  EXPECT_EQ(property<std::uint32_t>('drf#'), 1u);
}

TEST_F(SampleTableDescriptions, Properties) {
  addRuns(table, {{3, 10, 5}, {2, 20, -40}});
  EXPECT_EQ(property<std::uint32_t>('ent#'), 2u);
  EXPECT_EQ(property<std::int64_t>('sam#'), 5);
  EXPECT_EQ(property<std::int64_t>('tded'), 70);
  EXPECT_EQ(property<std::int64_t>('tdur'), 70);
  EXPECT_EQ(property<std::int64_t>('tsiz'), 500);
  EXPECT_EQ(property<std::int64_t>('<ddd'), 10);
  EXPECT_EQ(property<std::int64_t>('>ddd'), 20);
  // The samples are shown at 5, 15 and 25, then at 30 - 40 = -10 and 50 - 40 = 10. The least thus
  // belongs to sample 4 and the greatest to sample 3.
  EXPECT_EQ(property<std::int64_t>('<dis'), -10);
  EXPECT_EQ(property<std::int64_t>('>dis'), 25);

  std::int64_t value = 0;
  const auto errorOf = [&](KMSampleTable t, OSType propertyClass, OSType id, std::uint32_t size) {
    return KMSampleTableGetProperty(t, propertyClass, id, size, &value, nullptr);
  };
  EXPECT_EQ(errorOf(table, 'kmst', 'ent#', 2), bufferTooSmall);
  EXPECT_EQ(errorOf(table, 'moov', 'ent#', 4), noSuchProperty);
  EXPECT_EQ(errorOf(nullptr, 'kmst', 'ent#', 4), 0);
  EXPECT_EQ(errorOf(nullptr, 'kmst', 'dsc#', 4), paramErr);
  // An empty table has no shortest duration to answer.
  EXPECT_EQ(errorOf(tableOf({}), 'kmst', '<ddd', 8), paramErr);
  EXPECT_EQ(KMSampleTableSetProperty(table, 'kmst', 'ent#', 4, &value), noSuchProperty);
}

TEST_F(SampleTableDescriptions, Metadata) {
  const Owned<MRStringRef> object(
      MRStringCreateWithCString(nullptr, "anything with a count of references", 0));
  const auto metaData = reinterpret_cast<KMMetaDataContext>(const_cast<MRString*>(object.get()));
  KMSampleTableSetMetaData(table, metaData);
  KMSampleTableSetMetaData(table, metaData);
  KMMetaDataContext copy = nullptr;
  EXPECT_EQ(KMSampleTableCopyMetaData(table, &copy), 0);
  EXPECT_EQ(copy, metaData);
  // One reference each for object, the table and copy. If setting the same object again kept
  // another one, there would be 4.
  EXPECT_EQ(MRGetRetainCount(object), 3);
  MRRelease(copy);
  table.reset();
  EXPECT_EQ(MRGetRetainCount(object), 1);
}

TEST_F(SampleTableDescriptions, TextsForDevelopers) {
  for (int i = 0; i < 41; ++i) addRuns(table, {{2, 10, -5, 1000, 100, 1, 3}});
  addDataRef("here", 'url ');
  const Owned<MRStringRef> format(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@"), table.get()));
  // textOf gives up one reference and format its own, hence the MRRetain.
  EXPECT_EQ(textOf(MRRetain(format.get())), "[KMSampleTable: timescale 600, 41 entries]");

  const std::string text = textOf(MRCopyDescription(table));
  EXPECT_NE(text.find("(space for 100 allocated): (\n   1 : <offset:1000, size:200, decodeDuration:10, "
                      "displayOffset:-5, numberOfSamples:2, descID:1, sampleFlags:0x3>\n"),
            std::string::npos);
  EXPECT_NE(text.find("   40 : "), std::string::npos);
  // The list of entries stops after 40, and the dots stand for the 41st.
  EXPECT_NE(text.find(">\n   (...)\n)}\n   1 : <dataRef:"), std::string::npos);
  EXPECT_NE(text.find(", dataRefType: url >\n"), std::string::npos);
}

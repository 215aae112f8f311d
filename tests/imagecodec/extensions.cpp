/*
 * Checks the chain of extensions that an image description carries behind its fixed 86 bytes,
 * along with the gamma and the colour table kept in the same record. Each test builds its own
 * description, changes it through the library calls and then compares its length, its raw bytes or
 * what the calls read back. The two helpers add text as an extension and read it back as text, so
 * data and errors can be compared in one line. Much of the checking is of lengths: an extension
 * costs 8 bytes of head plus its data, and one closing zero of 4 bytes ends the chain.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/mirel/owned.h"
#include "host/mirel/uuid.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

namespace {

OSErr add(ImageDescriptionHandle description, OSType type, const std::string& bytes) {
  OwnedHandle data;
  QRMemPtrToHand(bytes.data(), data.out(), static_cast<Size>(bytes.size()));
  return AddImageDescriptionExtension(description, data, type);
}

// The data, or the error as a number.
std::string get(ImageDescriptionHandle description, OSType type, std::int32_t index) {
  OwnedHandle data;
  const OSErr error = GetImageDescriptionExtension(description, data.out(), type, index);
  if (error != noErr) return std::to_string(error);
  // The length comes from the handle, not from a terminator, so empty data and data with zeros in
  // it come back whole.
  return {*Handle{data}, static_cast<std::size_t>(QRMemGetHandleSize(data))};
}

}  // namespace

TEST(Extensions, StandInAChainWithAClosingZero) {
  const TestDescription description;
  ASSERT_EQ(add(description, 'aaaa', "first"), noErr);
  EXPECT_EQ(description.size(), 86 + 8 + 5 + 4);
  // The head is a big-endian size that counts itself, then the type: \15 is octal for 13, which is
  // 8 + 5. The 17 bytes compared are these 13 and the closing zero.
  EXPECT_EQ(std::memcmp(description.bytes() + 86, "\0\0\0\15aaaafirst\0\0\0\0", 17), 0);
  ASSERT_EQ(add(description, 'bbbb', "second"), noErr);
  // The second extension takes the place of the closing zero, which moves behind it. The total
  // grows by 14, not 18.
  EXPECT_EQ(description.size(), 103 + 8 + 6);
  EXPECT_EQ(description->size, description.size());
  add(description, 'aaaa', "third");
  add(description, 'cccc', "");

  EXPECT_EQ(get(description, 'aaaa', 2), "third");
  // Type 0 matches extensions of any type, so the index counts along the whole chain. With a type
  // given it counts only that type, from 1; index 0 is refused with -50.
  EXPECT_EQ(get(description, 0, 2), "second");
  EXPECT_EQ(get(description, 'bbbb', 2), "-8971");
  EXPECT_EQ(get(description, 'bbbb', 0), "-50");
  std::int32_t count = 0;
  CountImageDescriptionExtensionType(description, 0, &count);
  EXPECT_EQ(count, 4);
  std::string types;
  OSType type = 0;
  while (GetNextImageDescriptionExtensionType(description, &type) == noErr && type) types += char(type);
  EXPECT_EQ(types, "abc");

  EXPECT_EQ(RemoveImageDescriptionExtension(description, 'aaaa', 1), noErr);
  EXPECT_EQ(get(description, 0, 1), "second");
  // Index 1 is the head of what is left each time, so the loop empties the chain and ends on the
  // first error. The closing zero stays, which leaves 86 + 4 = 90 bytes.
  while (RemoveImageDescriptionExtension(description, 0, 1) == noErr) {
  }
  EXPECT_EQ(description.size(), 90);
  ASSERT_EQ(add(description, 'dddd', "again"), noErr);
  EXPECT_EQ(description.size(), 103);
  EXPECT_EQ(get(description, 'dddd', 1), "again");
}

TEST(Extensions, AreReadAsFarAsTheChainIsSound) {
  const struct {
    const char* fault;
    std::int32_t size;  // of the second extension
  } faults[] = {{"no size", 0}, {"less than its head", 7}, {"runs past the end", 1000}, {"below 0", -20}};
  // The first extension fills bytes 86 to 98, so the size field of the second is at 99. Breaking
  // it must hide the second extension but not the first, and one added afterwards must still be
  // reachable, so it cannot be placed behind the broken link.
  for (const auto& fault : faults) {
    const TestDescription description;
    add(description, 'aaaa', "first");
    add(description, 'bbbb', "second");
    *reinterpret_cast<Big<std::int32_t>*>(description.bytes() + 99) = fault.size;
    EXPECT_EQ(get(description, 'aaaa', 1), "first") << fault.fault;
    EXPECT_EQ(get(description, 'bbbb', 1), "-8971") << fault.fault;
    add(description, 'cccc', "third");
    EXPECT_EQ(get(description, 'cccc', 1), "third") << fault.fault;
  }
  // Other writers leave the closing zero out, or make it longer.
  for (const std::int32_t zeros : {0, 2, 8, 12}) {
    const TestDescription description;
    add(description, 'aaaa', "first");
    // Byte 99 is where the closing zero would start. The handle, the bytes and the size field are
    // changed together, so that only the length of the ending is unusual: none, half a zero, two
    // or three.
    QRMemSetHandleSize(reinterpret_cast<Handle>(description.get()), 99 + zeros);
    std::memset(description.bytes() + 99, 0, static_cast<std::size_t>(zeros));
    description->size = 99 + zeros;
    ASSERT_EQ(add(description, 'bbbb', "second"), noErr);
    EXPECT_EQ(get(description, 'aaaa', 1), "first") << zeros;
    EXPECT_EQ(get(description, 'bbbb', 1), "second") << zeros;
  }
}

TEST(Extensions, AreFoundByTheirIdentifiers) {
  const TestDescription description;
  const std::string bytes = "sixteen letters.";
  add(description, 'uuid', "short");
  add(description, 'UUID', bytes + "capital");
  // Only this one can match. The first is shorter than the 16 bytes of an identifier, and the
  // second has the right identifier under another type.
  add(description, 'uuid', bytes + "data");
  MRUUIDBytes identifier;
  std::memcpy(&identifier, bytes.data(), sizeof identifier);
  const Owned<MRUUIDRef> uuid(MRUUIDCreateFromBytes(nullptr, identifier));
  OwnedHandle data;
  ASSERT_EQ(GetUUIDImageDescriptionExtension(description, data.out(), uuid), noErr);
  // The identifier is part of what is returned: 16 bytes of it and 4 of "data" make the 20.
  EXPECT_EQ(std::string(*Handle{data}, 20), bytes + "data");
  const Owned<MRUUIDRef> other(MRUUIDCreate(nullptr));
  EXPECT_EQ(GetUUIDImageDescriptionExtension(description, data.out(), other), noSuchExtension);
}

TEST(Extensions, HoldTheGamma) {
  const TestDescription description;
  Fixed gamma = 1;
  EXPECT_EQ(GetImageDescriptionGammaLevel(description, &gamma), noSuchExtension);
  // A failed read also clears the caller's value, which was 1 before the call.
  EXPECT_EQ(gamma, 0);
  SetImageDescriptionGammaLevel(description, 0x20000);
  ASSERT_EQ(SetImageDescriptionGammaLevel(description, 0x23333), noErr);
  EXPECT_EQ(GetImageDescriptionGammaLevel(description, &gamma), noErr);
  EXPECT_EQ(gamma, 0x23333);
  // A level of 0 removes the extension. Being back at 90 bytes also shows that the second setting
  // replaced the first instead of standing beside it.
  ASSERT_EQ(SetImageDescriptionGammaLevel(description, 0), noErr);
  EXPECT_EQ(description.size(), 90);
  add(description, 'gama', "1234");
  add(description, 'gama', "5678");
  // With two 'gama' extensions in the chain, setting is refused and both are left as they were.
  EXPECT_EQ(SetImageDescriptionGammaLevel(description, 0x20000), paramErr);
  EXPECT_EQ(get(description, 'gama', 2), "5678");
}

TEST(ImageColors, AreANumberOrATableOfTheirOwn) {
  const TestDescription description('rle ', 64, 48, 8);
  add(description, 'aaaa', "behind the colours");
  const auto colors = GetCTable(8);
  const OwnedHandle owned(reinterpret_cast<Handle>(colors));
  // The seed decides how the table is kept. Seeds such as 8 and 36 become the ID and add no bytes,
  // and 32 gives -1. The others give ID 0 and store the table itself: 8 bytes of head and 256
  // entries of 8, together 2056.
  const struct {
    std::uint32_t seed;
    std::int16_t id;
    Size size;
  } tables[] = {{8, 8, 0}, {1000, 0, 2056}, {0, 0, 2056}, {0x80000001, 0, 2056}, {32, -1, 0}, {36, 36, 0}};
  // Measured before any table is set. Each round is compared with this same length, so a table
  // from the round before has to be gone, and the extension behind it must have moved without
  // damage.
  const Size size = description.size();
  for (const auto& table : tables) {
    (*colors)->seed = table.seed;
    ASSERT_EQ(SetImageDescriptionCTable(description, colors), noErr);
    EXPECT_EQ(description->colorTableID, table.id) << table.seed;
    EXPECT_EQ(description->size, size + table.size) << table.seed;
    EXPECT_EQ(get(description, 'aaaa', 1), "behind the colours") << table.seed;
  }

  (*colors)->seed = 1000;
  (*colors)->entries[7].red = 0x1234;
  SetImageDescriptionCTable(description, colors);
  OwnedHandle copy;
  ASSERT_EQ(GetImageDescriptionCTable(description, reinterpret_cast<CTabHandle*>(copy.out())), noErr);
  const ColorTable& read = **reinterpret_cast<CTabHandle>(Handle{copy});
  EXPECT_EQ(read.entries[7].red, 0x1234);
  // The copy gets a seed of its own and not the stored 1000, since tables with equal seeds are
  // taken to be equal.
  EXPECT_GE(read.seed, 1024u);

  SetImageDescriptionCTable(description, nullptr);
  description->depth = 16;
  ASSERT_EQ(GetImageDescriptionCTable(description, reinterpret_cast<CTabHandle*>(copy.out())), noErr);
  // With no table stored and a depth of 16, the answer is a table of one entry: 8 bytes of head
  // and 8 for the entry.
  EXPECT_EQ(QRMemGetHandleSize(copy), 16);
  EXPECT_EQ((*reinterpret_cast<CTabHandle>(Handle{copy}))->seed, 15u);

  const TestDescription cleared;
  // ID 0 says that a table follows, but this description ends at 86 bytes. Clearing must reset the
  // ID without cutting into the fixed part.
  cleared->colorTableID = 0;
  EXPECT_EQ(SetImageDescriptionCTable(cleared, nullptr), noErr);
  EXPECT_EQ(cleared->colorTableID, -1);
  EXPECT_EQ(cleared->size, 86);
}

TEST(Extensions, SurviveWithoutMemory) {
  const TestDescription description;
  add(description, 'aaaa', "first");
  const std::string before(description.bytes(), static_cast<std::size_t>(description.size()));
  const std::string more(5000, 'x');
  OwnedHandle data;
  QRMemPtrToHand(more.data(), data.out(), static_cast<Size>(more.size()));
  // Set up only after the description and the data exist, so that the adding is what runs out of
  // memory. It must then leave length and bytes exactly as they were.
  const MemoryFailure failure(1);
  EXPECT_EQ(AddImageDescriptionExtension(description, data, 'bbbb'), memFullErr);
  EXPECT_EQ(std::string(description.bytes(), static_cast<std::size_t>(description.size())), before);
}

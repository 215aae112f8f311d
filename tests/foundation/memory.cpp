/*
 * Checks small helpers around the host: the state and copying of handles, the modifier keys, and
 * the way back from an open fork to its file. The error results matter as much as the values, so
 * null handles and closed forks are tried too.
 */
#include "kinemo/memory.h"

#include <cstdlib>

#include "host/events.h"
#include "host/testing/input.h"
#include "kinemo/files.h"
#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

TEST(Memory, LocksKeepTheOtherBitsOfAHandlesState) {
  constexpr std::uint8_t other = 0x20;
  OwnedHandle handle = handleOf("x");
  ASSERT_EQ(KMHSetState(handle, other), noErr);
  EXPECT_EQ(KMHLock(handle), noErr);
  // Locking adds its bit to the state and unlocking takes just that bit away. 0x20 has to survive
  // both.
  EXPECT_EQ(KMHGetState(handle, nullptr), other | lockedHandleState);
  EXPECT_EQ(KMHUnlock(handle), noErr);
  EXPECT_EQ(KMHGetState(handle, nullptr), other);
  EXPECT_NE(KMHLock(nullptr), noErr);
}

TEST(Memory, CopiesAndBlocksTellTheirError) {
  // Starts as something other than noErr, so that the call must have written it.
  OSErr error = 1;
  const OwnedHandle from = handleOf("bytes");
  for (const OwnedHandle& copy : {OwnedHandle(KMrHandToHand(from, &error)), OwnedHandle(kmrHandToHand(from)),
                                  OwnedHandle(rPtrToHand("bytes", 5))}) {
    ASSERT_NE(Handle{copy}, nullptr);
    EXPECT_NE(Handle{copy}, Handle{from});
    EXPECT_EQ(bytesOf(copy), "bytes");
  }
  EXPECT_EQ(error, noErr);
  EXPECT_EQ(KMrHandToHand(nullptr, &error), nullptr);
  EXPECT_NE(error, noErr);

  // Two items of 3 bytes, 6 in all and cleared. The caller releases the block with free.
  auto* block = static_cast<char*>(KMCallocWithError(2, 3, &error));
  EXPECT_EQ(error, noErr);
  EXPECT_EQ(std::string(block, 6), std::string(6, '\0'));
  std::free(block);
}

TEST(ModifierKeys, AreReadFromTheKeyMap) {
  InputScript script;
  script.press(keyOption);
  EXPECT_TRUE(OptionDown());
  EXPECT_TRUE(OptionOnlyDown());
  // Keys stay down, so Shift is now held together with Option, and Option is no longer the only
  // one.
  script.press(keyShift);
  EXPECT_TRUE(ShiftDown());
  EXPECT_FALSE(OptionOnlyDown());
  EXPECT_EQ(GetModifierKeys(), 5);
  EXPECT_FALSE(CommandDown() || ControlDown() || CapsLockDown());
}

TEST(OpenForks, LeadToTheirFile) {
  const fs::path path = writeFile(scratchFolder() / "open.mov");
  const FSSpec file = specOf(path);
  std::int16_t fork = 0;
  ASSERT_EQ(FSpOpenDF(&file, openForReading, &fork), noErr);
  FSSpec spec;
  FSRef ref;
  EXPECT_EQ(PiltFSSpecFromOpenFile(fork, &spec), noErr);
  EXPECT_EQ(pathOf(spec), path);
  EXPECT_EQ(PiltFSRefFromOpenFile(fork, &ref), noErr);
  EXPECT_EQ(pathOf(ref), path);
  FSCloseFork(fork);
  // The number of a closed fork must be refused rather than lead to the former file.
  EXPECT_NE(PiltFSSpecFromOpenFile(fork, &spec), noErr);
}

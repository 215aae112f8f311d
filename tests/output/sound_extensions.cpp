/*
 * Checks the extensions behind the fixed fields of a sound description: finding, adding,
 * replacing, removing and copying them, and reading codec settings and channel layouts out of
 * them. The helpers turn each outcome into a string, either the contents or the error number in
 * decimal, so one comparison covers both. Sounds are often const here although their extensions
 * change, because the changes go through the handle. Several tests compare the size field with the
 * handle's real size, as the two have to move together.
 */
#include <gtest/gtest.h>

#include "host/mirel/owned.h"
#include "host/mirel/uuid.h"
#include "host/testing/memory.h"
#include "kinemo/error_numbers.h"
#include "output/channel_layouts.h"
#include "output/sound_descriptions.h"
#include "tests/output/sound_descriptions.h"

namespace {

// A missing extension gives "-8971" and an empty one "", so the two stay apart. A handle must come
// back exactly when the call succeeds.
std::string extension(const Sound& sound, OSType type) {
  OwnedHandle found;
  const OSErr error = GetSoundDescriptionExtension_priv(sound, found.out(), type);
  EXPECT_EQ(error == noErr, found != Handle());
  return error == noErr ? bytesOf(found) : std::to_string(error);
}
OSErr add(const Sound& sound, OSType type, const std::string& contents) {
  return AddSoundDescriptionExtensionFromBuffer(sound, contents.data(),
                                                static_cast<std::uint32_t>(contents.size()), type);
}
// An empty cookie has to arrive as a handle of size 0, since bytesOf would turn a null one into
// "none".
std::string cookie(const Sound& sound) {
  OwnedHandle found;
  const OSErr error = GetSoundDescriptionMagicCookie(sound, found.out());
  return error == noErr ? bytesOf(found) : std::to_string(error);
}

}  // namespace

TEST(SoundExtensions, AreAddedReplacedAndRemoved) {
  const Sound sound(plainSound('twos'));
  EXPECT_EQ(extension(sound, 'chan'), "-8971");
  EXPECT_EQ(RemoveSoundDescriptionExtension_priv(sound, 'chan'), noErr);
  ASSERT_EQ(add(sound, 'chan', "0123"), noErr);
  // Version 0 has no place for extensions, so adding the first one makes the description version 1
  // and grows its fixed part from 36 to 52 bytes. The new packet fields stay zero, unlike after a
  // conversion to 'sdv1'.
  EXPECT_EQ(sound->version, 1);
  EXPECT_EQ(sound->size, 52 + 8 + 4);
  EXPECT_EQ(sound.version1().samplesPerPacket, 0u);
  ASSERT_EQ(add(sound, 'wave', "first"), noErr);
  ASSERT_EQ(add(sound, 'chan', "4567"), noErr);
  // The second 'chan' takes the place of the first: 8 + 4 bytes for it and 8 + 5 for 'wave'.
  EXPECT_EQ(sound->size, 52 + 12 + 13);
  EXPECT_EQ(extension(sound, 'chan'), "4567");
  EXPECT_EQ(extension(sound, 'wave'), "first");
  EXPECT_EQ(RemoveSoundDescriptionExtension_priv(sound, 'chan'), noErr);
  EXPECT_EQ(extension(sound, 'chan'), "-8971");
  EXPECT_EQ(extension(sound, 'wave'), "first");
  EXPECT_EQ(sound.size(), sound->size);
  EXPECT_EQ(extension(sound, 0), "-50");
}

// Other programs close them with 32 bits of zeros, or a whole empty atom.
TEST(SoundExtensions, AreFoundAlsoWhereZerosCloseThem) {
  // Four zeros are too short for an atom's head and eight make an atom of length 0. Neither may
  // count as damage, and what is added afterwards must still be found, as must the atoms before
  // the zeros.
  for (const std::size_t zeros : {4, 8}) {
    const Sound sound(packedSound('ima4', 64, 68), atom('good', "first") + std::string(zeros, '\0'));
    EXPECT_EQ(extension(sound, 'chan'), "-8971");
    ASSERT_EQ(add(sound, 'chan', "0123"), noErr);
    EXPECT_EQ(extension(sound, 'chan'), "0123");
    EXPECT_EQ(extension(sound, 'good'), "first");
    ASSERT_EQ(add(sound, 'good', "second"), noErr);
    EXPECT_EQ(extension(sound, 'good'), "second");
    EXPECT_EQ(sound.size(), sound->size);
    AudioStreamBasicDescription format{};
    EXPECT_EQ(KMSoundDescriptionGetProperty(sound, 'sdes', 'pbsd', sizeof format, &format, nullptr), noErr);
  }
}

TEST(SoundExtensions, ALackOfMemoryLosesNothing) {
  // Each round moves the failure on by one, until add finishes without meeting it. The sound is
  // built before the failure is set up, so only add can run into it.
  for (int n = 1;; ++n) {
    const Sound sound(packedSound('ima4', 64, 68), atom('wave', "old"));
    const std::string longer(5000, 'n');
    const MemoryFailure failure(n);
    const OSErr error = add(sound, 'wave', longer);
    if (!failure.happened()) break;
    EXPECT_EQ(error, memFullErr);
    // The old extension is still counted in full, with 8 bytes of head and the 3 of "old".
    EXPECT_EQ(sound->size, 52 + 11);
  }
}

TEST(SoundExtensions, DamagedOnesAreRefused) {
  const std::string good = atom('good', "");
  // A length of 4 is less than the head it belongs to, 13 is one more than the 12 bytes present,
  // and three bytes are too few for a head. The search still finds 'good', which stands before the
  // damage, and fails only when it has to go further.
  for (const std::string& bad : {bigEndian(4u) + "abcd", bigEndian(13u) + "wave1234", std::string("abc")}) {
    const Sound sound(packedSound('ima4', 64, 68), good + bad);
    EXPECT_EQ(extension(sound, 'wave'), "-8969");
    EXPECT_EQ(extension(sound, 'good'), "");
    EXPECT_EQ(RemoveSoundDescriptionExtension_priv(sound, 'none'), badSoundExtension);
  }
  // The size claims far more than the handle holds. Looking up then reports nothing found, while
  // adding refuses the description.
  const Sound cut(packedSound('ima4', 64, 68), good);
  (*SoundDescriptionHandle(cut))->size = 1000;
  EXPECT_EQ(extension(cut, 'good'), "-8971");
  EXPECT_EQ(add(cut, 'good', ""), noSoundDescription);

  SoundDescriptionV2 inside{};
  inside.version = 2;
  inside.sizeOfFixedPart = 0;  // removing something there would tear the fixed part
  EXPECT_EQ(RemoveSoundDescriptionExtension_priv(Sound(inside, good), 'good'), noSoundDescription);
}

TEST(SoundExtensions, AreFoundByUUID) {
  const std::string known("\x47\x85\x1E\x19\x77\x82\x45\xA7\x8F\x9E\x1A\xFF\x46\x48\xFB\x65", 16);
  const std::string other(16, 'o');
  // Atoms that must be passed over come first: one too short for a UUID, then a match under 'UUID'
  // in capitals. Capitals count only for the known UUID, and the contents come back with the 16
  // bytes still in front.
  const Sound sound(packedSound('ima4', 64, 68), atom('uuid', "short") + atom('UUID', other + "1") +
                                                     atom('uuid', other + "2") + atom('UUID', known + "3"));
  const auto find = [&](const std::string& bytes) {
    MRUUIDBytes uuid;
    std::memcpy(&uuid, bytes.data(), sizeof uuid);
    OwnedHandle found;
    const Owned<MRUUIDRef> wanted(MRUUIDCreateFromBytes(nullptr, uuid));
    const OSErr error = GetUUIDSoundDescriptionExtension_priv(sound, found.out(), wanted);
    return error == noErr ? bytesOf(found) : std::to_string(error);
  };
  EXPECT_EQ(find(other), other + "2");
  EXPECT_EQ(find(known), known + "3");
  EXPECT_EQ(find(std::string(16, 'x')), "-8971");
}

TEST(SoundExtensions, HoldTheSettingsOfTheCodec) {
  const std::string stream = elementaryStream();
  const std::string settings = atom('frma', "mp4a") + atom('mp4a', bigEndian(0u)) +
                               atom('srcq', bigEndian(7u)) + atom('esds', bigEndian(0u) + stream) +
                               atom(0, "");
  // What the cookie is depends on the format: for 'mp4a' the descriptor inside 'esds' without its
  // first four bytes, for 'ima4' the whole 'wave' contents, and for 'fl32' nothing even where
  // settings exist.
  EXPECT_EQ(cookie(Sound(packedSound('mp4a', 1024, 0), atom('wave', settings))), stream);
  EXPECT_EQ(cookie(Sound(packedSound('ima4', 64, 68), atom('wave', settings))), settings);
  EXPECT_EQ(cookie(Sound(packedSound('fl32', 1, 8), atom('wave', settings))), "");
  EXPECT_EQ(cookie(Sound(packedSound('ima4', 64, 68))), "");
  // Here 'esds' comes before 'frma', and 'frma' names another format than the description; the
  // result is an error, not an empty cookie.
  const std::string wrong = atom('esds', bigEndian(0u) + stream) + atom('frma', "ima4") + atom(0, "");
  EXPECT_EQ(cookie(Sound(packedSound('mp4a', 1024, 0), atom('wave', wrong))), "-50");

  OwnedHandle handle;
  QRMemPtrToHand(settings.data(), handle.out(), static_cast<Size>(settings.size()));
  std::uint32_t quality = 0;
  EXPECT_EQ(ParseAACCodecSettings(handle, nullptr, &quality), noErr);
  EXPECT_EQ(quality, 7u);
}

TEST(SoundExtensions, HoldTheChannelLayout) {
  // Three numbers and one channel description of 20 bytes make 32. In the extension four more
  // bytes come first, which the result leaves out.
  const std::string layout =
      bigEndian(0u) + bigEndian(0u) + bigEndian(1u) + bigEndian(2u) + std::string(16, '\0');
  const OwnedHandle found(QRMemNewHandle(0));
  EXPECT_EQ(GetSoundDescriptionChannelLayout(
                Sound(packedSound('ima4', 64, 68), atom('chan', bigEndian(0u) + layout)), found),
            noErr);
  // Has to stop the test on failure, because the copy below reads from this block.
  ASSERT_EQ(QRMemGetHandleSize(found), 32);
  AudioChannelLayout header;
  std::memcpy(&header, *Handle(found), sizeof header);
  EXPECT_EQ(header.count, 1u);
  // One byte short of the single description that the count promises, so the layout is refused.
  // The two bytes further down do not even fill the four that come first.
  const Sound cut(packedSound('ima4', 64, 68), atom('chan', bigEndian(0u) + layout.substr(0, 31)));
  EXPECT_NE(GetSoundDescriptionChannelLayout(cut, found), noErr);
  EXPECT_EQ(GetSoundDescriptionChannelLayout(Sound(packedSound('ima4', 64, 68), atom('chan', "12")), found),
            badSoundExtension);
}

TEST(SoundExtensions, AreCopiedWithoutSettingsThatDoNotHoldAnyMore) {
  const std::string extensions = atom('wave', "settings") + atom('chan', "layout");
  // The settings of 'in24' are dropped on the way to 'twos', while those of 'ima4' go along. The
  // channel layout is copied from the plain sound all the same.
  const Sound plain(packedSound('in24', 1, 6), extensions), packed(packedSound('ima4', 64, 68), extensions);
  const Sound copy(packedSound('twos', 1, 4)), full(packedSound('twos', 1, 4));
  EXPECT_EQ(copyExtensionsCarefully(plain, copy), noErr);
  EXPECT_EQ(extension(copy, 'wave'), "-8971");
  EXPECT_EQ(extension(copy, 'chan'), "layout");
  EXPECT_EQ(copyExtensionsCarefully(packed, full), noErr);
  EXPECT_EQ(extension(full, 'wave'), "settings");
}

TEST(SoundExtensions, MPEG4SoundSaysWhatItIs) {
  // The settings arrive as a C string, so a zero byte among them would cut them short.
  const auto read = [](const std::string& settings) {
    const std::string stream = elementaryStream(settings);
    AudioStreamBasicDescription format{};
    EXPECT_EQ(GetMP4ASBDfromESDS(static_cast<std::uint32_t>(stream.size()), stream.data(), &format), noErr);
    return format;
  };
  EXPECT_EQ(read("\x12\x10"), (AudioStreamBasicDescription{44100, 'aac ', 2, 0, 1024, 0, 2, 0, 0}));
  // These settings give another format code and twice the frames to a packet at the same 44,100
  // Hz, with no flags.
  EXPECT_EQ(read("\x2B\x92\x08\x10"), (AudioStreamBasicDescription{44100, 'aach', 0, 0, 2048, 0, 2, 0, 0}));
  AudioStreamBasicDescription format{};
  EXPECT_EQ(GetMP4ASBDfromESDS(3, "abc", &format), -206);
}

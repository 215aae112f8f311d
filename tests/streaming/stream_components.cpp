/*
 * Registers made-up packetizers, reassemblers and a network component, then checks which of them
 * the searches find and in what order. Small functions put together the resource bytes, add
 * registers a component with them, and take turns a result into letters, so that ACB reads as an
 * order. A result has to be taken before the next search overwrites it. The last test stands apart
 * and compares sample descriptions.
 */
#include "kinemo/stream_components.h"

#include <gtest/gtest.h>
#include <algorithm>

#include <string>
#include <vector>

#include "foundation/atoms.h"
#include "host/memory.h"
#include "kinemo/calls/rtp.h"
#include "kinemo/calls/streaming.h"
#include "tests/movie/test_handler.h"
#include "tests/movie/video.h"

namespace {

std::string word(std::uint32_t number) {
  const Big<std::uint32_t> big = number;
  return {reinterpret_cast<const char*>(&big), sizeof big};
}

struct Characteristic {
  OSType characteristic;
  std::uint32_t value;
};
std::string list(const std::vector<Characteristic>& characteristics) {
  // A count, then eight bytes for each pair; an empty list is a zero count alone.
  std::string bytes = word(static_cast<std::uint32_t>(characteristics.size()));
  for (const Characteristic& one : characteristics) bytes += word(one.characteristic) + word(one.value);
  return bytes;
}
// Flag 1 says that the number counts, flag 2 the name.
std::string payload(std::uint32_t flags, char id, const std::string& name) {
  // One to four zeros follow the name, so it is always terminated and the length stays a multiple
  // of four: x gets three, H261 four.
  return word(flags) + id + std::string(3, '\0') + name + std::string(4 - name.size() % 4, '\0');
}
std::string packetizer(OSType mediaType, std::uint32_t capabilities, char matrixType,
                       const std::vector<Characteristic>& characteristics, const std::string& itsPayload) {
  // The fixed part has 20 bytes, but the list and the payload vary, so a second record is found
  // only by measuring the first.
  return word(mediaType) + word(0) + word(0) + word(capabilities) + matrixType + std::string(3, '\0') +
         list(characteristics) + itsPayload;
}

// Refuses sample descriptions of the format 'none'.
OSErr preflight(Word, OSType, SampleDescriptionHandle description) {
  return (*description)->format == 'none' ? paramErr : noErr;
}
bool claims;
OSErr getInfo(Word, OSType what, Word value) {
  // Only this question gets an answer, as a single byte; others get noErr with nothing written.
  if (what == 'qncp') *value.to<std::uint8_t*>() = claims;
  return noErr;
}
constexpr ComponentOperation operations[] = {{RTPMPPreflightMediaSelector, receiveCall<preflight>},
                                             {KMSSMGetInfoSelector, receiveCall<getInfo>}};

// Components that are found by letters: A is the first one.
class StreamComponents : public testing::Test {
 protected:
  ~StreamComponents() override {
    for (Component one : components) UnregisterComponent(one);
  }
  void add(OSType type, OSType resourceType, const std::string& bytes) {
    const ComponentResource resources[] = {{resourceType, 1, bytes}};
    components.push_back(RegisterComponent({{type, 'test', 'test'}, 1, "", operations, resources}));
  }
  // The components of a result, which is disposed of.
  std::string take(KMAtomContainer found, OSType type = 'rtpm') {
    // Disposes of the container on return. A null result ends the loop at once and gives an empty
    // string.
    const OwnedContainer owned(found);
    std::string letters;
    KMAtomID id = 0;
    for (std::int16_t i = 1; found && KMFindChildByIndex_priv(found, rootAtom, type, i, &id); ++i) {
      // The atom ID is the component itself. One that was not added here would show as the letter
      // after the last.
      const auto place = std::find(components.begin(), components.end(), Word(id).to<Component>());
      letters += static_cast<char>('A' + (place - components.begin()));
    }
    return letters;
  }

  std::vector<Component> components;
  KMAtomContainer found = nullptr;
};

}  // namespace

// A has qual 3, C has 7 and B has none: a wanted 1 puts low values first, 0 high ones, and B comes
// last both times. A wanted conf must be matched, so B drops out, and for conf 2 A does too. B
// takes any media type, having 0 there, but not matrix type 3. The fourth is shorter than the
// fixed part and is never found.
TEST_F(StreamComponents, AreListedInOrderOfACharacteristic) {
  add('rtpm', 'pcki', packetizer('vide', 0, 6, {{'qual', 3}, {'conf', 1}}, payload(0, 31, "H261")));
  add('rtpm', 'pcki', packetizer(0, kmsGaps, 0, {}, payload(0, 0, "")));
  // The second record is the one that suits.
  add('rtpm', 'pcki',
      packetizer('soun', 0, 6, {{'qual', 1}}, payload(3, 31, "x")) +
          packetizer('vide', 0, 6, {{'conf', 2}, {'conf', 1}, {'qual', 7}}, payload(2, 31, "H\351llo")));
  add('rtpm', 'pcki', "too short");
  const struct {
    KMSPacketizerSearchInfo info;
    std::vector<KMSCharacteristic> characteristics;
    const char* found;
  } cases[] = {{{'vide', 'abcd', 0, 0}, {{'qual', 1}}, "ACB"},
               {{'vide', 'abcd', 0, 0}, {{'qual', 0}}, "CAB"},
               {{'vide', 'abcd', 0, 0}, {}, "ABC"},
               {{'vide', 'abcd', 0, 0}, {{'conf', 1}, {'qual', 0}}, "CA"},
               {{'vide', 'abcd', 0, 0}, {{'conf', 2}}, "C"},
               {{'vide', 'abcd', 0, 3}, {}, "AC"},
               {{'vide', 'abcd', kmsGaps, 0}, {}, "B"},
               {{'text', 'abcd', kmsVolume, 0}, {}, ""}};
  for (const auto& one : cases) {
    // Laid out like KMSCharacteristics, with room for the two entries of the longest case.
    struct {
      std::uint32_t count;
      KMSCharacteristic list[2];
    } wanted{static_cast<std::uint32_t>(one.characteristics.size()), {}};
    std::copy(one.characteristics.begin(), one.characteristics.end(), wanted.list);
    EXPECT_EQ(
        KMSFindMediaPacketizer(&one.info, nullptr, reinterpret_cast<KMSCharacteristics*>(&wanted), &found),
        noErr);
    EXPECT_EQ(take(found), one.found);
  }
  // A has the number 31 too, but its flags are 0, so only the first record of C counts.
  EXPECT_EQ(KMSFindMediaPacketizerForPayloadID(31, nullptr, &found), noErr);
  EXPECT_EQ(take(found), "C");
  EXPECT_EQ(KMSFindMediaPacketizerForPayloadName("h261", nullptr, &found), noErr);
  EXPECT_EQ(take(found), "") << "it does not go by that name";
  // Case makes no difference: C has x with flag 2 set.
  EXPECT_EQ(KMSFindMediaPacketizerForPayloadName("X", nullptr, &found), noErr);
  EXPECT_EQ(take(found), "C");
}

TEST_F(StreamComponents, ReassemblersByPayload) {
  add('rtpr', 'rsmi', list({{'qual', 3}}) + payload(3, 96, "mpeg"));
  // The first record is for another number, so the second decides: its qual of 5 goes before the 3
  // of A. Without flag 2, B is not found by name.
  add('rtpr', 'rsmi', list({}) + payload(1, 97, "") + list({{'qual', 5}}) + payload(1, 96, ""));
  const KMSCharacteristics best{1, {{'qual', 0}}};
  EXPECT_EQ(KMSFindReassemblerForPayloadID(96, &best, &found), noErr);
  EXPECT_EQ(take(found, 'rtpr'), "BA");
  EXPECT_EQ(KMSFindReassemblerForPayloadName("MPEG", &best, &found), noErr);
  EXPECT_EQ(take(found, 'rtpr'), "A");
}

TEST_F(StreamComponents, PacketizersForAllThatATrackDoes) {
  const TestMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1}), chapters(movie, 'text', {0, 0, 1, 1});
  const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  // The same handle under another type; changing its format between the additions gives the track
  // two descriptions.
  const auto typed = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  (*typed)->size = sizeof(ImageDescription);
  for (OSType format : {'good', 'none'}) {
    (*typed)->format = format;
    track.add(description, "x", 600);
  }
  add('rtpm', 'pcki', packetizer('vide', 0, 6, {}, payload(0, 0, "")));
  add('rtpm', 'pcki', packetizer('vide', kmsGaps, 6, {}, payload(0, 0, "")));
  EXPECT_EQ(KMSFindMediaPacketizerForTrack(track, 1, nullptr, &found), noErr);
  EXPECT_EQ(take(found), "AB");
  // Index 0 asks about all descriptions, so one refusal by preflight rules a packetizer out.
  EXPECT_EQ(KMSFindMediaPacketizerForTrack(track, 0, nullptr, &found), noErr);
  EXPECT_EQ(take(found), "") << "they refuse the second description";
  // Leaves a gap in the track, which A does not claim to handle as it lacks kmsGaps.
  InsertEmptyTrackSegment(track, 600, 600);
  EXPECT_EQ(KMSFindMediaPacketizerForTrack(track, 1, nullptr, &found), noErr);
  EXPECT_EQ(take(found), "B");
  AddTrackReference(track, chapters, 'chap', nullptr);
  EXPECT_EQ(KMSFindMediaPacketizerForTrack(chapters, 0, nullptr, &found), noHandlerFound);
}

TEST_F(StreamComponents, NetworkComponents) {
  const OSType request = 'test';
  Component best = nullptr;
  // Starts at 9 to show that the search itself writes the zero; getInfo leaves it alone.
  std::uint32_t value = 9;
  EXPECT_EQ(KMSGetBestNetworkComponent(0, &request, &value, &best), noHandlerFound);
  add('netw', 'none', "");
  claims = true;
  EXPECT_EQ(KMSGetBestNetworkComponent(0, &request, &value, &best), noErr);
  EXPECT_EQ(best, components[0]);
  EXPECT_EQ(value, 0u);
  EXPECT_EQ(KMSGetBestNetworkComponent(1, &request, &value, &best), noHandlerFound);
}

TEST(SharedSampleDescriptions, AreToldApartBySeedOrBytes) {
  Handle bytes = nullptr;
  ASSERT_EQ(QRMemPtrToHand("0123456789012345", &bytes, 16), noErr);
  const auto description = reinterpret_cast<SampleDescriptionHandle>(bytes);
  KMSampleDesc one = nullptr, copy = nullptr;
  ASSERT_EQ(KMSampleDesc_Create(description, true, 'vide', 3, -1, &one), noErr);
  ASSERT_EQ(KMSampleDesc_Copy(one, &copy), noErr);
  EXPECT_NE(KMSampleDesc_GetSampleDescriptionHandle(copy), description);
  // Bytes 14 and 15 of the description hold the index, here the characters 4 and 5, which are 0x34
  // and 0x35.
  EXPECT_EQ(KMSampleDesc_GetDataRefIndex(copy), 0x3435);
  EXPECT_TRUE(KMSampleDesc_IsEqual(one, copy));
  (*bytes)[0] = 'x';
  // The first one uses the handle it was given, so the change reaches it but not the copy.
  EXPECT_FALSE(KMSampleDesc_IsEqual(one, copy));
  KMSampleDesc_SetSeedNum(one, 5);
  KMSampleDesc_SetSeedNum(copy, 5);
  // Equal seeds are enough, although the bytes still differ.
  EXPECT_TRUE(KMSampleDesc_IsEqual(one, copy));
  KMSampleDesc_Release(one);
  KMSampleDesc_Release(copy);
  EXPECT_FALSE(KMSampleDesc_IsEqual(nullptr, nullptr));
}

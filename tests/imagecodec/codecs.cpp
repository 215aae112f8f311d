/*
 * Registers small test codecs and checks how they are searched, asked, opened and listed. The
 * codecs share one table of operations and differ in their descriptions, from which getInfo
 * derives its answers, so a test sets a codec's abilities through add alone. Nothing here removes
 * registered components, so they can still be found by whatever runs later in the same process.
 * Searches by ability ask each candidate for its info, and opening falls back to another codec
 * only when none was named.
 */
#include "kinemo/codecs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "host/testing/memory.h"
#include "imagecodec/codec_lookup.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

namespace {

// Counts the calls of getInfo and is never set back, so the counts in AreAskedOnceForTheirInfo
// need a process in which no codec was asked before.
int questions = 0;

OSErr open(Word, ComponentInstance self) {
  // The instance becomes its own storage, and later calls get the storage as their first argument.
  // That is how getInfo receives an instance it can look up.
  SetComponentInstanceStorage(self, self);
  return noErr;
}

// The codec's manufacturer says what it can do, a digit each: its speed, accuracy and level.
OSErr getInfo(ComponentInstance self, CodecInfo* info) {
  ++questions;
  ComponentDescription description;
  GetComponentInfo(self, &description, nullptr);
  // The first digit sits in the highest byte, and the cast drops the bytes above the wanted one.
  // '2510' gives speed 2, accuracy 5 and level 1; the fourth digit is not read.
  const auto digit = [&](int i) {
    return static_cast<std::uint8_t>((description.manufacturer >> (24 - 8 * i)) - '0');
  };
  *info = {};
  std::memcpy(info->typeName, "\4Type", 5);
  // Replaces the last letter of "Type" with that of the subtype, so 'tesB' is called TypB and
  // lists can be told apart by type.
  info->typeName[4] = static_cast<std::uint8_t>(description.subtype);
  info->compressionSpeed = info->decompressionSpeed = digit(0);
  info->compressionAccuracy = info->decompressionAccuracy = digit(1);
  info->compressionLevel = digit(2);
  info->formatFlags = 0x20;
  return noErr;
}

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {ImageCodecGetCodecInfoSelector, receiveCall<getInfo>}};

// Such a codec is registered and can be found, but every attempt to open it fails.
OSErr refuse(Word, ComponentInstance) { return ioErr; }
constexpr ComponentOperation broken[] = {{openComponentSelector, receiveCall<refuse>}};

Component add(OSType type, OSType subtype, OSType abilities, std::string_view name = "Codec") {
  return RegisterComponent({{type, subtype, abilities, 0, 0}, 1, name, operations, {}});
}

}  // namespace

TEST(Codecs, AreChosenByWhatTheyDoBest) {
  // The lowest speed number wins, and among equals the codec registered last: 1 beats 2, and third
  // beats second. Accuracy and level take the highest number, and there the first of equals wins.
  const Component first = add('imco', 'test', '2510');
  const Component second = add('imco', 'test', '1920');
  const Component third = add('imco', 'test', '1920');
  EXPECT_EQ(FindCodecComponent(anyCodec, 'test', true), first);
  EXPECT_EQ(FindCodecComponent(bestSpeedCodec, 'test', true), third);
  EXPECT_EQ(FindCodecComponent(bestFidelityCodec, 'test', true), second);
  EXPECT_EQ(FindCodecComponent(bestCompressionCodec, 'test', true), second);
  // Only the special selectors are searched for; a real component is not handed back.
  EXPECT_EQ(FindCodecComponent(first, 'test', true), nullptr);

  const Component decompressor = add('imdc', 'test', '1110');
  // Compression level is no measure for a decompressor, so nothing is found although one is
  // registered.
  EXPECT_EQ(FindCodecComponent(bestCompressionCodec, 'test', false), nullptr);
  Component found[2];
  EXPECT_EQ(FindCodec('test', bestSpeedCodec, &found[0], &found[1]), noErr);
  EXPECT_EQ(found[0], third);
  EXPECT_EQ(found[1], decompressor);
  EXPECT_EQ(FindCodec('none', anyCodec, &found[0], &found[1]), noCodec);
  // With neither result wanted there is nothing to find, which counts as no codec.
  EXPECT_EQ(FindCodec('test', anyCodec, nullptr, nullptr), noCodec);
}

TEST(Codecs, AreAskedOnceForTheirInfo) {
  std::vector<Component> codecs;
  // One more than the twelve answers that are kept, so that the last codec drives out the oldest.
  for (int i = 0; i < 13; ++i) codecs.push_back(add('imdc', 'test', '1234'));
  CodecInfo info;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(GetCodecInfo(&info, 'test', codecs[0]), noErr);
  EXPECT_EQ(questions, 1);
  EXPECT_EQ(info.decompressionAccuracy, 2);
  // The first codec is still known from above, so only twelve new questions are added to the one.
  for (const Component codec : codecs) GetCodecInfo(&info, 'test', codec);
  EXPECT_EQ(questions, 13);
  GetCodecInfo(&info, 'test', codecs[12]);
  EXPECT_EQ(questions, 13);
  GetCodecInfo(&info, 'test', codecs[0]);  // the one that the last one drove out
  EXPECT_EQ(questions, 14);
  // A new registration drops the kept answers; without that codecs[12] would not be asked again.
  add('imdc', 'more', '1234');
  GetCodecInfo(&info, 'test', codecs[12]);
  EXPECT_EQ(questions, 15);
  EXPECT_EQ(GetCodecInfo(&info, 'none', anyCodec), noCodec);
  EXPECT_EQ(GetCodecInfo(nullptr, 'test', anyCodec), paramErr);
}

TEST(Codecs, OpenOrAreReplaced) {
  const Component damaged = RegisterComponent({{'imdc', 'test', 'test', 0, 0}, 1, "Damaged", broken, {}});
  OSErr error;
  bool opened;
  EXPECT_EQ(OpenCodecComponent(anyCodec, 'test', false, {}, &error, &opened), nullptr);
  EXPECT_EQ(error, codecNotOpened);
  const Component sound = add('imdc', 'test', '1110');
  // The damaged codec comes first but is passed over, because the caller asked for any codec.
  const OwnedInstance instance(OpenCodecComponent(anyCodec, 'test', false, {}, &error, &opened));
  EXPECT_EQ(error, noErr);
  EXPECT_TRUE(opened);
  EXPECT_EQ(CountComponentInstances(sound), 1);
  // An open instance passes straight through, and opened is false so that the caller knows not to
  // close it.
  EXPECT_EQ(OpenCodecComponent(instance, 'test', false, {}, &error, &opened), instance);
  EXPECT_FALSE(opened);
  // A codec named by the caller is not replaced, although a sound one is there.
  EXPECT_EQ(OpenCodecComponent(damaged, 'test', false, {}, &error, &opened), nullptr);
  EXPECT_EQ(error, codecNotOpened);
  EXPECT_EQ(OpenCodecComponent(anyCodec, 'none', false, {}, &error, &opened), nullptr);
  EXPECT_EQ(error, noCodec);
  EXPECT_EQ(OpenCodecComponent(anyCodec, 0, false, {}, &error, &opened), nullptr);
  EXPECT_EQ(error, paramErr);
}

TEST(Codecs, WorkAtTheBestDepth) {
  enum : std::uint16_t {
    bit1 = 1,
    bit8 = 8,
    bit16 = 16,
    bit32 = 32,
    bit24 = 64,
    grey4 = 0x200,
    grey8 = 0x400
  };
  // Grey depths are 32 plus their bits, so 36 and 40 are 4 and 8 bits of grey. An exact match
  // wins, then the next deeper one, then a shallower one: with 1 and 8 bits, 4 gives 8 and so does
  // 16. Grey and colour stand in for each other when one is absent, and a wish that is no depth,
  // such as 5 or -1, gives 0.
  const struct {
    int depths;
    std::int16_t wanted, best;
  } cases[] = {{bit16, 24, 16},
               {bit16 | bit32 | bit24, 8, 16},
               {bit24 | bit32, 16, 32},
               {grey4, 40, 36},
               {grey4 | bit8, 36, 36},
               {bit8 | bit1, 40, 8},
               {grey8, 8, 40},
               {bit1 | bit8, 4, 8},
               {bit1 | bit8, 16, 8},
               {bit16, 5, 0},
               {0, 8, 0},
               {0xFFFF, -1, 0},
               {grey8 | bit32, 34, 40}};
  for (const auto& each : cases) {
    EXPECT_EQ(GetBestDepth(static_cast<std::uint16_t>(each.depths), each.wanted), each.best)
        << each.depths << " " << each.wanted;
  }
}

TEST(Codecs, MayBeReplacedByThoseThatTheImageNames) {
  const TestDescription description('none');
  EXPECT_FALSE(isAnyDecompressorAvailable(description));
  OwnedHandle substitute;
  QRMemPtrToHand("test", substitute.out(), 4);
  AddImageDescriptionExtension(description, substitute, 'subs');
  // Naming a substitute is not enough; it counts only once a decompressor of that type is
  // registered.
  EXPECT_FALSE(isAnyDecompressorAvailable(description));
  add('imdc', 'test', '1110');
  EXPECT_TRUE(isAnyDecompressorAvailable(description));
}

TEST(Codecs, AreListedByName) {
  add('imco', 'tesB', '1110', "zebra");
  add('imco', 'tesA', '1110', "Yak");
  add('imco', 'tesB', '1110', "antelope");
  const auto list = [](std::int16_t showAll) {
    std::string names;
    CodecNameSpecList* list = nullptr;
    EXPECT_EQ(GetCodecNameList(&list, showAll), noErr);
    for (int i = 0; i < list->count; ++i) {
      const CodecNameSpec& spec = list->list[i];
      if (spec.type != 'tesA' && spec.type != 'tesB') continue;  // those that are installed
      names.append(reinterpret_cast<const char*>(spec.typeName + 1), spec.typeName[0]);
      // The name is a Pascal string in a handle. Its length byte is read as unsigned, since a
      // plain char may be negative from 128 on.
      if (spec.name) names += " " + std::string(*spec.name + 1, static_cast<unsigned char>(**spec.name));
      names += ";";
      EXPECT_EQ(spec.codec != nullptr, showAll != 0);
    }
    EXPECT_EQ(DisposeCodecNameList(list), noErr);
    return names;
  };
  // Without showAll each type appears once, with neither codec nor name, although 'tesB' has two
  // codecs.
  EXPECT_EQ(list(0), "TypA;TypB;");
  const std::ptrdiff_t handles = HandlesInUse();
  // Sorted by codec name without regard to case: by plain character codes Yak would come before
  // antelope.
  EXPECT_EQ(list(1), "TypB antelope;TypA Yak;TypB zebra;");
  // The full list holds a handle for each name, and disposing of the list must free these too.
  EXPECT_EQ(HandlesInUse(), handles);
  EXPECT_EQ(GetCodecNameList(nullptr, 0), paramErr);
}

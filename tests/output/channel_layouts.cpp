/*
 * Checks channel layouts: whether they are valid or equivalent, how they are merged, made for
 * unmarked sound and converted to the byte order of files. Layouts are built by describe from
 * labels or by tagged from a tag alone. For merging, accumulate appends them to an accumulator in
 * order, and read turns its result back into a tag and labels that can be compared.
 */
#include "output/channel_layouts.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <vector>

#include "kinemo/audio_formats.h"
#include "kinemo/errors.h"
#include "output/expanded_layout.h"

namespace {

// AudioChannelLayout has a variable length: the library finds the descriptions in the memory right
// behind the header. The channels therefore have to follow it directly, and there is room for
// eight.
struct Layout {
  AudioChannelLayout header;
  AudioChannelDescription channels[8]{};
  operator const AudioChannelLayout*() const { return &header; }
};

// The tag stays 0, which means that the descriptions count. More than eight labels do not fit.
Layout describe(const std::vector<std::uint32_t>& labels) {
  Layout layout{{0, 0, static_cast<std::uint32_t>(labels.size())}};
  for (std::size_t i = 0; i < labels.size(); ++i) layout.channels[i].label = labels[i];
  return layout;
}
constexpr Layout tagged(std::uint32_t tag) { return {{tag, 0, 0}}; }

struct Disposed {
  void operator()(ChannelLayoutAccumulator* accumulator) const {
    ChannelLayoutAccumulatorDispose(accumulator);
  }
};
using Accumulator = std::unique_ptr<ChannelLayoutAccumulator, Disposed>;

// Appends in the order given. The returned pointer owns the accumulator and disposes of it.
Accumulator accumulate(const std::vector<Layout>& layouts) {
  ChannelLayoutAccumulator* accumulator = nullptr;
  EXPECT_EQ(ChannelLayoutAccumulatorCreate(&accumulator), noErr);
  for (const Layout& each : layouts) ChannelLayoutAccumulatorAppend(accumulator, each);
  return Accumulator(accumulator);
}

struct Result {
  std::uint32_t tag;
  std::vector<std::uint32_t> labels;
  bool operator==(const Result&) const = default;
};
Result read(const Accumulator& accumulator) {
  Layout layout{};
  // The size goes in as the room available and comes back as the bytes used, which must match the
  // count in the header.
  std::uint32_t size = sizeof layout;
  EXPECT_EQ(ChannelLayoutAccumulatorGetLayout(accumulator.get(), &size, &layout.header), noErr);
  EXPECT_EQ(size, audioChannelLayoutSize(layout.header.count));
  Result result{layout.header.tag, {}};
  for (std::uint32_t i = 0; i < layout.header.count; ++i) result.labels.push_back(layout.channels[i].label);
  return result;
}

constexpr std::uint32_t left = audioChannelLeft, right = audioChannelRight, center = audioChannelCenter,
                        mono = audioChannelMono, discrete = audioChannelDiscrete;

}  // namespace

TEST(ChannelLayouts, ValidOnesSayWhatTheirChannelsAre) {
  // A header alone is three fields of 4 bytes, thus 12. A tag needs no more, and one byte less is
  // too few.
  EXPECT_TRUE(ValidateAudioChannelLayout(tagged(audioLayoutStereo), 12));
  EXPECT_FALSE(ValidateAudioChannelLayout(tagged(audioLayoutStereo), 11));
  EXPECT_FALSE(ValidateAudioChannelLayout(tagged(0), 12));
  // A description takes 20 bytes, so two of them need 12 + 2 * 20 = 52.
  EXPECT_TRUE(ValidateAudioChannelLayout(describe({left, right}), 52));
  EXPECT_FALSE(ValidateAudioChannelLayout(describe({left, right}), 51));
  Layout contradiction = describe({left, right});
  // The tag now stands for one channel while two are described.
  contradiction.header.tag = audioLayoutMono;
  EXPECT_FALSE(ValidateAudioChannelLayout(contradiction, sizeof contradiction));
  Layout huge = tagged(0);
  huge.header.count = 0xFFFFFFFF;  // the size of that many descriptions does not fit into 32 bits
  EXPECT_FALSE(ValidateAudioChannelLayout(huge, sizeof huge));
}

TEST(ChannelLayouts, AreEquivalentWhateverTheirForm) {
  const Layout stereo = tagged(audioLayoutStereo), described = describe({left, right});
  // The bitmap 3 has the two lowest bits set, which are left and right.
  const Layout bitmap{{audioLayoutByBitmap, 3, 0}};
  EXPECT_TRUE(AudioChannelLayoutsAreEquivalent(stereo, described));
  EXPECT_TRUE(AudioChannelLayoutsAreEquivalent(bitmap, described));
  EXPECT_FALSE(AudioChannelLayoutsAreEquivalent(stereo, describe({right, left})));
  EXPECT_FALSE(AudioChannelLayoutsAreEquivalent(stereo, tagged(0x660002)));  // for headphones
  EXPECT_FALSE(AudioChannelLayoutsAreEquivalent(stereo, nullptr));

  // Two channels with the same label are no duplicates as long as their coordinates differ. Here
  // they are 0 and 90, and below both are 90.
  Layout placed = describe({audioChannelUsesCoordinates, audioChannelUsesCoordinates});
  placed.channels[1].coordinates[0] = 90;
  EXPECT_FALSE(AudioChannelLayoutContainsDuplicateDescriptions(placed));
  placed.channels[0].coordinates[0] = 90;
  EXPECT_TRUE(AudioChannelLayoutContainsDuplicateDescriptions(placed));
  EXPECT_FALSE(AudioChannelLayoutContainsDuplicateDescriptions(stereo));
}

TEST(ChannelLayouts, AccumulatorMergesAndFindsTheTag) {
  const Layout stereo = tagged(audioLayoutStereo), single = tagged(audioLayoutMono);
  // The right channel occurs in both layouts but is kept once. The three that are left match a
  // known tag, whose low half, 3, is the number of channels.
  EXPECT_EQ(read(accumulate({stereo, describe({right, center})})), (Result{0x710003, {left, right, center}}));
  // The accumulator puts channels into its own order, so a reversed pair is still found to be
  // stereo.
  EXPECT_EQ(read(accumulate({describe({right, left})})), (Result{audioLayoutStereo, {left, right}}));
  EXPECT_EQ(read(accumulate({single})), (Result{audioLayoutMono, {mono}}));
  // A channel with the label 0 is dropped, and for a lone left channel there is no tag.
  EXPECT_EQ(read(accumulate({describe({left, 0})})), (Result{0, {left}}));

  const Accumulator mixed = accumulate({stereo, single});
  EXPECT_EQ(read(mixed), (Result{0, {left, right, mono}}));
  EXPECT_FALSE(ChannelLayoutAccumulatorsAreEquivalent(mixed.get(), accumulate({stereo}).get()));
  // Mono is taken into the left and right channels that are present, so three channels become
  // plain stereo.
  EXPECT_EQ(ChannelLayoutAccumulatorRemapMonoIfPossible(mixed.get()), noErr);
  EXPECT_EQ(read(mixed), (Result{audioLayoutStereo, {left, right}}));
  EXPECT_TRUE(ChannelLayoutAccumulatorsAreEquivalent(mixed.get(), accumulate({stereo}).get()));

  // Without a left and a right channel mono has nowhere to go, and both channels stay.
  const Accumulator unplaced = accumulate({single, describe({discrete})});
  ChannelLayoutAccumulatorRemapMonoIfPossible(unplaced.get());
  EXPECT_EQ(ChannelLayoutAccumulatorGetNumChannels(unplaced.get()), 2u);

  // One byte less than the 52 that two described channels take.
  std::uint32_t size = 51;
  Layout layout{};
  EXPECT_EQ(ChannelLayoutAccumulatorGetLayout(mixed.get(), &size, &layout.header), bufferTooSmall);
}

TEST(ChannelLayouts, UnmarkedSoundGetsTheUsualOne) {
  struct {
    std::uint32_t channels, size, tag, count;
  } const cases[] = {
      {1, 32, audioLayoutMono, 0}, {2, 32, audioLayoutStereo, 0}, {6, 132, 0, 6}, {0, 12, 0, 0}};
  for (const auto& each : cases) {
    const AudioStreamBasicDescription description{44100, 'lpcm', 0, 0, 0, 0, each.channels, 16, 0};
    AudioChannelLayout* made = nullptr;
    std::uint32_t size = 0;
    ASSERT_EQ(CreateChannelLayoutForUnmarkedAudio(&description, &made, &size), noErr);
    const OwnedLayout layout(made);
    EXPECT_EQ(size, each.size);
    EXPECT_EQ(layout->tag, each.tag);
    ASSERT_EQ(layout->count, each.count);
    for (std::uint32_t i = 0; i < each.count; ++i) EXPECT_EQ(layout->descriptions()[i].label, center);
  }
  const AudioStreamBasicDescription absurd{44100, 'lpcm', 0, 0, 0, 0, 0xFFFFFFFF, 16, 0};
  AudioChannelLayout* made = nullptr;
  // Starts at 1, so that the check for 0 shows that the failing call cleared it.
  std::uint32_t size = 1;
  EXPECT_EQ(CreateChannelLayoutForUnmarkedAudio(&absurd, &made, &size), memFullErr);
  EXPECT_EQ(size, 0u);
}

TEST(ChannelLayouts, FilesHoldTheHighByteFirst) {
  Layout layout = describe({left, right});
  // A refused call must leave the layout as it was, since the next one still has to find a count
  // of 2.
  EXPECT_EQ(EndianAudioChannelLayout_NtoB(&layout.header, 51), badPropertySize);
  ASSERT_EQ(EndianAudioChannelLayout_NtoB(&layout.header, 52), noErr);
  // Big keeps its high byte first in memory, so comparing raw bytes shows the order whatever the
  // machine's own is.
  const Big<std::uint32_t> count = 2, label = right;
  EXPECT_EQ(std::memcmp(&layout.header.count, &count, 4), 0);
  EXPECT_EQ(std::memcmp(&layout.channels[1].label, &label, 4), 0);
  // The count is stored high byte first at this point and has to be converted before the size can
  // be checked against it.
  EXPECT_EQ(EndianAudioChannelLayout_BtoN(&layout.header, 51), badPropertySize);
  ASSERT_EQ(EndianAudioChannelLayout_BtoN(&layout.header, 52), noErr);
  EXPECT_TRUE(AudioChannelLayoutsAreEquivalent(layout, describe({left, right})));
  EXPECT_EQ(EndianAudioChannelLayout_BtoN(nullptr, 52), paramErr);
}

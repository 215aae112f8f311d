/*
 * Tests the gains with which the channels of a sound are mixed into the loudspeakers or tracks at
 * hand. Each case lists labels for both sides, layoutOf turns them into layouts in memory, and the
 * table that AudioMixingGains returns is compared with the expected one. The table has a row for
 * each target and in it a gain for each source.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "host/sound_samples.h"

namespace {

using Labels = std::vector<std::uint32_t>;

// Builds a header and as many descriptions as there are labels, in plain bytes because the length
// varies. The size of a layout with i descriptions is also where description i begins, and its
// label lies first in it. What is not written stays zero.
std::vector<std::uint8_t> layoutOf(const Labels& labels) {
  const auto count = static_cast<std::uint32_t>(labels.size());
  const AudioChannelLayout head{audioLayoutByDescriptions, 0, count};
  std::vector<std::uint8_t> layout(audioChannelLayoutSize(count));
  std::memcpy(layout.data(), &head, sizeof head);
  for (std::uint32_t i = 0; i < count; ++i)
    std::memcpy(layout.data() + audioChannelLayoutSize(i), &labels[i], sizeof labels[i]);
  return layout;
}

}  // namespace

TEST(MixingGains, LetChannelsBeHeardWithoutTheirLoudspeaker) {
  constexpr std::uint32_t left = audioChannelLeft, right = audioChannelRight, mono = audioChannelMono;
  constexpr std::uint32_t lowFrequencies = 4, leftSurround = 5, leftSide = 10, leftRear = 33, rightRear = 34,
                          topLeft = 13;
  constexpr std::uint32_t leftMatrixed = 38, rightMatrixed = 39, narration = 41, leftHeadphone = 301,
                          rightHeadphone = 302;
  // With four sources and two targets, {1, 0, 0, 0, 0, 1, 0, 0} reads as 1, 0, 0, 0 for the left
  // and 0, 1, 0, 0 for the right: the other mixes stay silent beside the proper sound. In {0, 1,
  // 1, 0} the rear channel moves to the surround place and the surround channel to the side, so
  // that both keep a place of their own.
  const struct {
    const char* what;
    Labels from, to;
    std::vector<float> gains;  // those of the first place first
  } cases[] = {
      {"a matrixed channel", {leftMatrixed}, {left, right}, {1, 0}},
      {"the other one", {rightMatrixed}, {left, right}, {0, 1}},
      {"into a matrixed track", {left, right}, {leftMatrixed, rightMatrixed}, {1, 0, 0, 1}},
      {"narration", {narration}, {left, right}, {1, 1}},
      {"headphones", {leftHeadphone, rightHeadphone}, {left, right}, {1, 0, 0, 1}},
      {"headphones, one loudspeaker", {leftHeadphone, rightHeadphone}, {mono}, {0.5f, 0.5f}},
      {"other mixes beside the sound",
       {left, right, leftMatrixed, narration},
       {left, right},
       {1, 0, 0, 0, 0, 1, 0, 0}},
      {"such a mix alone is wanted", {left, right, leftMatrixed}, {leftMatrixed}, {0, 0, 1}},
      {"behind, one loudspeaker", {rightRear}, {mono}, {0.5f}},
      {"beside and behind", {leftSurround, leftRear}, {leftSurround, leftSide}, {0, 1, 1, 0}},
      {"the other way", {leftSurround, leftSide}, {leftSurround, leftRear}, {0, 1, 1, 0}},
      {"above", {topLeft}, {left, right}, {0.70710678f, 0}},
      {"low frequencies", {lowFrequencies}, {left, right}, {0, 0}},
  };
  for (const auto& each : cases) {
    const std::vector<std::uint8_t> from = layoutOf(each.from), to = layoutOf(each.to);
    EXPECT_EQ(AudioMixingGains(reinterpret_cast<const AudioChannelLayout*>(from.data()),
                               static_cast<std::uint32_t>(each.from.size()),
                               reinterpret_cast<const AudioChannelLayout*>(to.data()),
                               static_cast<std::uint32_t>(each.to.size())),
              each.gains)
        << each.what;
  }
}

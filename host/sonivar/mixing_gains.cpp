// Where the channels of one layout are heard in another.
#include <algorithm>

#include "host/sonivar/format_service.h"
#include "host/sound_samples.h"

namespace {

enum : std::uint32_t {
  left = audioChannelLeft,
  right = audioChannelRight,
  center = audioChannelCenter,
  leftSurround = 5,
  rightSurround = 6,
  leftCenter = 7,
  rightCenter = 8,
  centerSurround = 9,
  leftSide = 10,
  rightSide = 11,
  top = 12,
  leftRear = 33,
  rightRear = 34,
  leftWide = 35,
  rightWide = 36,
  mono = audioChannelMono,
};
constexpr float half = 0.5f, equallyLoud = 0.70710678f;  // of two loudspeakers that share a channel

// Where a channel goes that has no loudspeaker of its own, the best place first. Low frequencies alone go
// nowhere.
constexpr struct Detour {
  std::uint32_t from, to[2];
  float gain;
} detours[] = {
    {mono, {left, right}, 1},
    {mono, {center}, 1},
    {left, {mono}, half},
    {left, {center}, half},
    {right, {mono}, half},
    {right, {center}, half},
    {center, {mono}, 1},
    {center, {left, right}, equallyLoud},
    {leftSurround, {leftSide}, 1},
    {leftSurround, {leftRear}, 1},
    {leftSurround, {left}, equallyLoud},
    {rightSurround, {rightSide}, 1},
    {rightSurround, {rightRear}, 1},
    {rightSurround, {right}, equallyLoud},
    {centerSurround, {leftSurround, rightSurround}, equallyLoud},
    {centerSurround, {left, right}, half},
    {leftSide, {leftSurround}, 1},
    {leftSide, {left}, equallyLoud},
    {rightSide, {rightSurround}, 1},
    {rightSide, {right}, equallyLoud},
    {leftRear, {leftSurround}, 1},
    {leftRear, {left}, equallyLoud},
    {rightRear, {rightSurround}, 1},
    {rightRear, {right}, equallyLoud},
    {leftCenter, {left}, 1},
    {rightCenter, {right}, 1},
    {leftWide, {left}, 1},
    {rightWide, {right}, 1},
    {top, {left, right}, half},
    {leftSurround, {mono}, half},
    {rightSurround, {mono}, half},
    {centerSurround, {mono}, half},
    {leftCenter, {mono}, half},
    {rightCenter, {mono}, half},
};

// None for a layout that does not say how many channels of which kind there are.
std::vector<std::uint32_t> labelsOf(const AudioChannelLayout* layout, std::uint32_t count) {
  std::vector<std::uint32_t> labels;
  if (!layout) return labels;
  if (layout->tag == audioLayoutByBitmap) {
    labels = bitmapLabels(layout->bitmap);
  } else if (layout->tag != audioLayoutByDescriptions) {
    labels = channelLabels(layout->tag);
  } else if (layout->count == count) {
    for (std::uint32_t i = 0; i < count; ++i) labels.push_back(layout->descriptions()[i].label);
  }
  return labels.size() == count ? labels : std::vector<std::uint32_t>{};
}

}  // namespace

std::vector<float> AudioMixingGains(const AudioChannelLayout* from, std::uint32_t fromChannels,
                                    const AudioChannelLayout* to, std::uint32_t toChannels) {
  std::vector<float> gains(std::size_t{fromChannels} * toChannels);
  const std::vector<std::uint32_t> sources = labelsOf(from, fromChannels), places = labelsOf(to, toChannels);
  const auto add = [&](std::uint32_t source, std::uint32_t place, float gain) {
    gains[std::size_t{place} * fromChannels + source] += gain;
  };
  const auto find = [&](std::uint32_t label) {
    return static_cast<std::uint32_t>(std::find(places.begin(), places.end(), label) - places.begin());
  };
  for (std::uint32_t source = 0; source < fromChannels; ++source) {
    if (sources.empty() || places.empty()) {
      // One channel is heard everywhere.
      if (fromChannels == 1) {
        for (std::uint32_t place = 0; place < toChannels; ++place) add(source, place, 1);
      } else if (source < toChannels) {
        add(source, source, 1);
      }
      continue;
    }
    const std::uint32_t label = sources[source];
    if (label == audioChannelUnused) continue;
    if (find(label) < toChannels) {
      add(source, find(label), 1);
      continue;
    }
    if (label >= audioChannelDiscrete) {
      const std::uint32_t place = label & 0xFFFF;
      if (label >> 16 == 1 && place < toChannels && places[place] != audioChannelUnused)
        add(source, place, 1);
      continue;
    }
    const auto fits = [&](const Detour& each) {
      return each.from == label && find(each.to[0]) < toChannels &&
             (each.to[1] == 0 || find(each.to[1]) < toChannels);
    };
    const auto* const detour = std::find_if(std::begin(detours), std::end(detours), fits);
    if (detour == std::end(detours)) continue;
    for (std::uint32_t each : detour->to) {
      if (each != 0) add(source, find(each), detour->gain);
    }
  }
  return gains;
}

// Where the channels of one layout are heard in another.
#include <algorithm>

#include "host/sonivar/format_service.h"
#include "host/sound_samples.h"

namespace {

enum : std::uint32_t {
  any = 0,  // loudspeaker
  left = audioChannelLeft,
  right = audioChannelRight,
  center = audioChannelCenter,
  lowFrequencies = 4,
  leftSurround = 5,
  rightSurround = 6,
  leftCenter = 7,
  rightCenter = 8,
  centerSurround = 9,
  leftSide = 10,
  rightSide = 11,
  top = 12,
  topLeft = 13,
  topRight = 15,
  topLeftRear = 16,
  topRightRear = 18,
  leftRear = 33,
  rightRear = 34,
  leftWide = 35,
  rightWide = 36,
  // This is the highest label that the last rows of the table accept. A loudspeaker numbered above
  // 36 would have no such way out and would need rows of its own.
  lastLoudspeaker = rightWide,
  leftMatrixed = 38,  // the two from which surround sound is decoded
  rightMatrixed = 39,
  forBadEars = 40,
  narration = 41,
  mono = audioChannelMono,
  loudDialogue = 43,
  leftHeadphone = 301,
  rightHeadphone = 302,
  beat = 304,
  otherLanguage = 305,
};
// Two loudspeakers at 0.7071 together give the power of one at full gain, for 0.7071² + 0.7071² =
// 1.
constexpr float half = 0.5f, equallyLoud = 0.70710678f;  // of two loudspeakers that share a channel

// Where a channel goes that has no loudspeaker of its own, the best place first. Low frequencies alone go
// nowhere.
constexpr struct Detour {
  // A zero as the second destination means that there is just one. Zero is also `any`, so that
  // label cannot serve as a destination here.
  std::uint32_t from, to[2];
  float gain;
} detours[] = {
    {mono, {left, right}, 1},
    {mono, {center}, 1},
    {center, {mono}, 1},
    {center, {left, right}, equallyLoud},
    {leftSurround, {leftSide}, 1},
    {leftSurround, {leftRear}, 1},
    {leftSurround, {left}, equallyLoud},
    {rightSurround, {rightSide}, 1},
    {rightSurround, {rightRear}, 1},
    {rightSurround, {right}, equallyLoud},
    {centerSurround, {leftSurround, rightSurround}, equallyLoud},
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
    {topLeft, {left}, equallyLoud},
    {topRight, {right}, equallyLoud},
    {topLeftRear, {left}, equallyLoud},
    {topRightRear, {right}, equallyLoud},
    {any, {left, right}, half},
    {any, {mono}, half},
    {any, {center}, half},
};

// Rows from `any` match labels up to 36 except low frequencies, which have no row of their own
// either and so stay silent when the other layout lacks them.
bool isDetourOf(const Detour& detour, std::uint32_t label) {
  return detour.from == label || (detour.from == any && label <= lastLoudspeaker && label != lowFrequencies);
}

// Sound for other purposes, and the loudspeaker for it when there is nothing else.
constexpr struct Purpose {
  std::uint32_t label, loudspeaker;
} purposes[] = {{leftMatrixed, left},    {rightMatrixed, right}, {leftHeadphone, left},
                {rightHeadphone, right}, {forBadEars, mono},     {narration, mono},
                {loudDialogue, mono},    {beat, mono},           {otherLanguage, mono}};

const Purpose* purposeOf(std::uint32_t label) {
  const auto* const found = std::ranges::find(purposes, label, &Purpose::label);
  return found == std::end(purposes) ? nullptr : found;
}

using Labels = std::vector<std::uint32_t>;

// Beside the film's own sound such mixes would have it heard twice.
void useLoudspeakers(Labels* labels) {
  // A single label outside the table leaves the whole list as it was: two headphone channels
  // become left and right, but left, right and `otherLanguage` stay. The test also makes sure that
  // the next line finds a purpose for each label.
  if (!std::ranges::all_of(*labels, [](std::uint32_t label) { return purposeOf(label) != nullptr; })) return;
  for (std::uint32_t& label : *labels) label = purposeOf(label)->loudspeaker;
}

// Of four loudspeakers around the listener, some layouts call those beside him surround, and others those
// behind him. Gives them the names that the other layout has.
void nameSidesAs(const Labels& others, Labels* labels) {
  // Each label is replaced once, by what it was before, so `leftRear` becomes `leftSurround` and
  // is not carried on to `leftSide`.
  constexpr std::uint32_t names[][2] = {{leftSurround, leftSide},
                                        {rightSurround, rightSide},
                                        {leftRear, leftSurround},
                                        {rightRear, rightSurround}};
  const auto has = [](const Labels& all, std::uint32_t label) {
    return std::ranges::find(all, label) != all.end();
  };
  // The left loudspeakers are tested for both sides, and the right ones are then renamed along
  // with them.
  const bool isSurroundBeside =
      has(*labels, leftSurround) && has(*labels, leftRear) && !has(*labels, leftSide);
  // With sides but nothing called rear, the other layout must mean the loudspeakers behind the
  // listener by surround. In any other case the names stay.
  if (!isSurroundBeside || !has(others, leftSide) || has(others, leftRear)) return;
  for (std::uint32_t& label : *labels) {
    const auto* const found = std::ranges::find(names, label, [](const auto& name) { return name[0]; });
    if (found != std::end(names)) label = (*found)[1];
  }
}

// None for a layout that does not say how many channels of which kind there are.
Labels labelsOf(const AudioChannelLayout* layout, std::uint32_t count) {
  Labels labels;
  if (!layout) return labels;
  if (layout->tag == audioLayoutByBitmap) {
    labels = bitmapLabels(layout->bitmap);
  } else if (layout->tag != audioLayoutByDescriptions) {
    labels = channelLabels(layout->tag);
  } else if (layout->count == count) {
    // The descriptions are read when their number is the one expected, so the loop stays inside
    // the layout.
    for (std::uint32_t i = 0; i < count; ++i) labels.push_back(layout->descriptions()[i].label);
  }
  // A list of the wrong length counts as none, because the caller takes a position in it for the
  // number of a channel.
  return labels.size() == count ? labels : Labels{};
}

}  // namespace

// The result has a row for each channel that goes out and a column for each that comes in. Stereo
// into mono gives {0.5, 0.5} through the rows from `any`, and mono into stereo gives {1, 1}. The
// gains of a row may add up to more than 1; nothing here scales them down.
std::vector<float> AudioMixingGains(const AudioChannelLayout* from, std::uint32_t fromChannels,
                                    const AudioChannelLayout* to, std::uint32_t toChannels) {
  std::vector<float> gains(std::size_t{fromChannels} * toChannels);
  Labels sources = labelsOf(from, fromChannels), places = labelsOf(to, toChannels);
  // Special purposes are translated only when the two layouts share no label at all. Headphone
  // channels on both sides therefore meet directly.
  if (std::ranges::find_first_of(sources, places) == sources.end()) {
    useLoudspeakers(&sources);
    useLoudspeakers(&places);
  }
  // The order matters little to the result but not to the names: the second call already sees the
  // sources as renamed, and then finds nothing more to change.
  nameSidesAs(places, &sources);
  nameSidesAs(sources, &places);
  const auto add = [&](std::uint32_t source, std::uint32_t place, float gain) {
    gains[std::size_t{place} * fromChannels + source] += gain;
  };
  // A label that is not there gives the size of `places`, which equals `toChannels` once the list
  // is not empty. Hence the comparisons with `toChannels` below.
  const auto find = [&](std::uint32_t label) {
    return static_cast<std::uint32_t>(std::find(places.begin(), places.end(), label) - places.begin());
  };
  for (std::uint32_t source = 0; source < fromChannels; ++source) {
    // If either layout is unknown, channels keep their numbers: of six going into two, the first
    // two are heard and the others dropped.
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
    // The same label on the other side wins over every detour, and the first one if it occurs
    // twice.
    if (find(label) < toChannels) {
      add(source, find(label), 1);
      continue;
    }
    // The lower half of such a label is a position: 0x10002 goes to the third place, if that
    // exists and is in use. There are no detours for these.
    if (label >= audioChannelDiscrete) {
      const std::uint32_t place = label & 0xFFFF;
      if (label >> 16 == 1 && place < toChannels && places[place] != audioChannelUnused)
        add(source, place, 1);
      continue;
    }
    // Both destinations must be there, or the row does not count. For a centre channel going into
    // stereo the row to `mono` fails, and the next one puts it left and right at 0.7071.
    const auto fits = [&](const Detour& each) {
      return isDetourOf(each, label) && find(each.to[0]) < toChannels &&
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

// The channels that several sounds need together.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "foundation/live_set.h"
#include "host/errors.h"
#include "kinemo/errors.h"
#include "output/channel_layouts.h"
#include "output/expanded_layout.h"

struct ChannelLayoutAccumulator : RetiredLate {
  std::uint32_t tag = audioLayoutByDescriptions;
  std::vector<AudioChannelDescription> channels;
  DifferentChannels known;  // the same ones

  void putLayout(void* out) const {
    const AudioChannelLayout header{tag, 0, static_cast<std::uint32_t>(channels.size())};
    std::memcpy(out, &header, sizeof header);
    std::copy(channels.begin(), channels.end(), static_cast<AudioChannelLayout*>(out)->descriptions());
  }
  std::vector<std::uint8_t> layout() const {
    std::vector<std::uint8_t> bytes(audioChannelLayoutSize(channels.size()));
    putLayout(bytes.data());
    return bytes;
  }
};

namespace {

constinit LiveSet<ChannelLayoutAccumulator> accumulators;

bool isMono(const AudioChannelDescription& channel) { return channel.label == audioChannelMono; }

// Whether the channel is for a loudspeaker that everybody knows.
bool hasPlace(const AudioChannelDescription& channel) {
  return !isMono(channel) && channel.label != audioChannelUsesCoordinates &&
         channel.label >> 16 != audioChannelDiscrete >> 16;
}

bool findTag(ChannelLayoutAccumulator* accumulator) {
  return withoutExceptions([&] {
    const std::vector<std::uint8_t> layout = accumulator->layout();
    const auto layoutSize = static_cast<std::uint32_t>(layout.size());
    std::uint32_t tag = 0, size = sizeof tag;
    if (AudioFormatGetProperty('cmpt', layoutSize, layout.data(), &size, &tag) != 0) return false;
    accumulator->tag = tag;
    return true;
  });
}

void foldIntoTag(ChannelLayoutAccumulator* accumulator) {
  auto& channels = accumulator->channels;
  if (accumulator->tag != audioLayoutByDescriptions || channels.empty()) return;
  const bool hasMono = std::any_of(channels.begin(), channels.end(), isMono);
  if (hasMono != (channels.size() == 1)) return;
  if (findTag(accumulator)) return;
  std::stable_sort(channels.begin(), channels.end(),
                   [](const auto& a, const auto& b) { return a.label < b.label; });
  findTag(accumulator);
}

bool isGone(const ChannelLayoutAccumulator* accumulator) {
  return accumulator && !accumulators.has(accumulator);
}

}  // namespace

OSErr ChannelLayoutAccumulatorCreate(ChannelLayoutAccumulator** accumulator) {
  if (!accumulator) return paramErr;
  *accumulator = nullptr;
  std::unique_ptr<ChannelLayoutAccumulator> made(new (std::nothrow) ChannelLayoutAccumulator);
  if (!made || !accumulators.add(made.get())) return memFullErr;
  *accumulator = made.release();
  return noErr;
}

OSErr ChannelLayoutAccumulatorDispose(ChannelLayoutAccumulator* accumulator) {
  if (!accumulator) return noErr;
  if (!accumulators.remove(accumulator)) return paramErr;
  delete accumulator;
  return noErr;
}

void ChannelLayoutAccumulatorAppend(ChannelLayoutAccumulator* accumulator, const AudioChannelLayout* layout) {
  if (!accumulators.has(accumulator)) return;
  withoutExceptions([&] {
    const ExpandedLayout expanded(layout);
    for (const AudioChannelDescription& added : expanded.channels()) {
      if (added.label == audioChannelUnused || !accumulator->known.insert(added).second) continue;
      accumulator->channels.push_back(added);
      accumulator->tag = audioLayoutByDescriptions;
    }
  });
}

std::uint32_t ChannelLayoutAccumulatorGetLayoutSize(ChannelLayoutAccumulator* accumulator) {
  if (!accumulators.has(accumulator)) return 0;
  foldIntoTag(accumulator);
  return static_cast<std::uint32_t>(audioChannelLayoutSize(accumulator->channels.size()));
}

OSErr ChannelLayoutAccumulatorGetLayout(ChannelLayoutAccumulator* accumulator, std::uint32_t* size,
                                        AudioChannelLayout* layout) {
  if (!size || isGone(accumulator)) return paramErr;
  const std::uint32_t layoutSize = ChannelLayoutAccumulatorGetLayoutSize(accumulator);
  if (layoutSize > *size) return bufferTooSmall;
  *size = layoutSize;
  if (accumulator) accumulator->putLayout(layout);
  return noErr;
}

std::uint32_t ChannelLayoutAccumulatorGetNumChannels(const ChannelLayoutAccumulator* accumulator) {
  return accumulators.has(accumulator) ? static_cast<std::uint32_t>(accumulator->channels.size()) : 0;
}

bool ChannelLayoutAccumulatorsAreEquivalent(ChannelLayoutAccumulator* a, ChannelLayoutAccumulator* b) {
  return withoutExceptions([&]() -> bool {
    if (!accumulators.has(a) || !accumulators.has(b)) return !a && !b;
    if (ChannelLayoutAccumulatorGetLayoutSize(a) != ChannelLayoutAccumulatorGetLayoutSize(b)) return false;
    const std::vector<std::uint8_t> first = a->layout(), second = b->layout();
    return AudioChannelLayoutsAreEquivalent(reinterpret_cast<const AudioChannelLayout*>(first.data()),
                                            reinterpret_cast<const AudioChannelLayout*>(second.data()));
  });
}

OSErr ChannelLayoutAccumulatorRemapMonoIfPossible(ChannelLayoutAccumulator* accumulator) {
  if (isGone(accumulator)) return paramErr;
  if (!accumulator) return noErr;
  foldIntoTag(accumulator);
  auto& channels = accumulator->channels;
  if (accumulator->tag != audioLayoutByDescriptions) return noErr;
  const auto lastMono = std::find_if(channels.rbegin(), channels.rend(), isMono);
  if (lastMono != channels.rend() && std::any_of(channels.begin(), channels.end(), hasPlace)) {
    accumulator->known.erase(*lastMono);
    channels.erase(std::next(lastMono).base());
  }
  return noErr;
}

// A layout with a description of each channel, whatever form it came in.
#pragma once

#include <cstdlib>
#include <memory>
#include <span>

#include "output/channel_layouts.h"

struct FreedLayout {
  void operator()(AudioChannelLayout* layout) const { std::free(layout); }
};
using OwnedLayout = std::unique_ptr<AudioChannelLayout, FreedLayout>;

class ExpandedLayout {
 public:
  explicit ExpandedLayout(const AudioChannelLayout* layout) {
    AudioChannelLayout* expanded = nullptr;
    // Beside a tag or a bitmap anything can stand for the number of descriptions: they are there when it is
    // that of the channels.
    AudioChannelLayout named{};
    if (layout && layout->count != GetAudioChannelCountFromLayout(layout))
      named = {layout->tag, layout->bitmap, 0};
    isKnown_ = AudioChannelLayoutExpandIfPossible(named.tag ? &named : layout, &expanded) == noErr;
    owned_.reset(expanded);
    const AudioChannelLayout* const described = expanded ? expanded : layout;
    if (isKnown_ && described) channels_ = {described->descriptions(), described->count};
  }
  bool isKnown() const { return isKnown_; }
  std::span<const AudioChannelDescription> channels() const { return channels_; }

 private:
  OwnedLayout owned_;
  bool isKnown_;
  std::span<const AudioChannelDescription> channels_;
};

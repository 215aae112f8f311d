// A layout with a description of each channel, whatever form it came in.
#pragma once

#include <compare>
#include <cstdlib>
#include <memory>
#include <set>
#include <span>

#include "host/errors.h"
#include "output/channel_layouts.h"

struct FreedLayout {
  void operator()(AudioChannelLayout* layout) const { std::free(layout); }
};
using OwnedLayout = std::unique_ptr<AudioChannelLayout, FreedLayout>;

// Channels without equivalent ones. Films can claim 65,535 in each of their tracks, so nobody compares all with all.
struct ChannelOrder {
  bool operator()(const AudioChannelDescription& a, const AudioChannelDescription& b) const {
    if (a.label != b.label || a.label != audioChannelUsesCoordinates) return a.label < b.label;
    if (a.flags != b.flags) return a.flags < b.flags;
    for (int i = 0; i < 3; ++i) {
      const std::weak_ordering order = std::weak_order(a.coordinates[i], b.coordinates[i]);
      if (order != 0) return order < 0;
    }
    return false;
  }
};
using DifferentChannels = std::set<AudioChannelDescription, ChannelOrder>;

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

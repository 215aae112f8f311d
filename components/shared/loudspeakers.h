// Where the channels of sound are heard that does not say it.
#pragma once

#include <cstdlib>
#include <iterator>

#include "host/audio_formats.h"
#include "kinemo/channel_layouts.h"

// The usual places for so many channels: above two, the bits of a WAVE file's loudspeakers, in whose order
// the channels come. Those of more than eight are heard in order, as far as there are loudspeakers.
constexpr AudioChannelLayout usualLayout(std::uint32_t channels) {
  constexpr std::uint32_t inOrder = 147 << 16, places[] = {0x7, 0x33, 0x37, 0x3F, 0x13F, 0x63F};
  if (channels == 1) return {audioLayoutMono, 0, 0};
  if (channels == 2) return {audioLayoutStereo, 0, 0};
  const std::uint32_t above = channels - 3;
  return above < std::size(places) ? AudioChannelLayout{audioLayoutByBitmap, places[above], 0}
                                   : AudioChannelLayout{inOrder | channels, 0, 0};
}

// The bits of the loudspeakers that a layout names; 0 when there is none for a channel, or one for two.
inline std::uint32_t loudspeakersOf(const AudioChannelLayout& layout) {
  constexpr std::uint32_t known = 18;
  if (layout.tag == audioLayoutByBitmap) return layout.bitmap;
  AudioChannelLayout* named = nullptr;
  if (AudioChannelLayoutExpandIfPossible(&layout, &named) != noErr) return 0;
  const AudioChannelLayout& channels = named ? *named : layout;
  std::uint32_t bits = 0;
  for (std::uint32_t i = 0; i < channels.count; ++i) {
    const std::uint32_t label = channels.descriptions()[i].label;
    const std::uint32_t bit = label >= 1 && label <= known ? 1u << (label - 1) : 0;
    if (bit == 0 || bits & bit) {
      bits = 0;
      break;
    }
    bits |= bit;
  }
  std::free(named);
  return bits;
}

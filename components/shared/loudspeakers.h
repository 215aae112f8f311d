// Where the channels of sound are heard that does not say it.
#pragma once

#include <iterator>

#include "host/audio_formats.h"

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

// Samples that show or play nothing, for the gaps of films that other programs play.
#pragma once

#include <cstdint>
#include <string>

#include "kinemo/image_descriptions.h"
#include "kinemo/sound_descriptions.h"

// The bytes of one sample of silence, and how long it lasts in a media of this scale: 0 when none is known for the
// codec.
struct SilentSample {
  std::string bytes;
  std::uint32_t duration = 0;
};
SilentSample silenceOf(SoundDescriptionHandle sound, TimeScale scale);

// A key frame without light, which is H.264, H.265 or made by a codec that is there; empty when none can make it. The size
// is that of the film's own pictures.
std::string blackPictureOf(ImageDescriptionHandle image, std::size_t usualSize);

// How a picture begins, in memory and in files: with its frame and how it was recorded.
#pragma once

#include "host/grevel/pictures.h"

struct PictureHead {
  PictureRecord picture;
  Big<std::uint16_t> versionOpcode, version, headOpcode;
  Big<std::int16_t> headVersion, reserved1;
  Big<Fixed> hRes, vRes;
  BigRect sourceRect;
  Big<std::int32_t> reserved2;

  // Older pictures do not say.
  RecordingParameters recording() const {
    constexpr Fixed usualResolution = 72 << 16;
    const bool isExtended = version > 0x0200 && headOpcode == 0x0C00 && headVersion == extendedPicture;
    if (!isExtended) return {picture.frame, usualResolution, usualResolution, extendedPicture, 0, 0};
    return {sourceRect, hRes, vRes, extendedPicture, reserved1, reserved2};
  }
};
static_assert(sizeof(PictureHead) == 40);

// The description of an image between two codecs of a chain.
#pragma once

#include "host/memory.h"
#include "kinemo/image_descriptions.h"

struct StageImage {
  OSType format;  // of its pixels
  std::int32_t width, height;
  ImageDescriptionHandle source;  // of the chain: its resolution, colours and fields stay
  CTabHandle colors;              // NULL for the usual ones
};
// damagedFrame for an image without pixels.
[[nodiscard]] OSErr describeStage(const StageImage& image, OwnedHandle* description);

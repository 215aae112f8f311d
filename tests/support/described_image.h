// What a sample of images needs beside its data. Unless a test says more, that is one pixel of 32 bits.
#pragma once

#include "host/memory.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

class DescribedImage {
 public:
  explicit DescribedImage(std::int16_t width = 1, std::int16_t height = 1, OSType codec = 'raw ',
                          std::int16_t depth = 32)
      : handle_(QRMemNewHandleClear(sizeof(ImageDescription))) {
    auto& image = *reinterpret_cast<ImageDescription*>(*Handle{handle_});
    image.size = sizeof image;
    image.codec = codec;
    image.width = width;
    image.height = height;
    image.depth = depth;
    image.colorTableID = -1;
  }
  operator Handle() const { return handle_; }
  operator SampleDescriptionHandle() const {
    return reinterpret_cast<SampleDescriptionHandle>(Handle{handle_});
  }

 private:
  OwnedHandle handle_;
};

// Image descriptions for tests.
#pragma once

#include "host/memory.h"
#include "kinemo/image_descriptions.h"

// Disposes of itself.
class TestDescription {
 public:
  // The handle starts cleared, so fields that are not set here are zero.
  explicit TestDescription(OSType codec = 'jpeg', std::int16_t width = 64, std::int16_t height = 48,
                           std::int16_t depth = 24)
      : handle_(QRMemNewHandleClear(sizeof(ImageDescription))) {
    ImageDescription& image = **get();
    image.size = static_cast<std::int32_t>(sizeof image);
    image.codec = codec;
    image.width = width;
    image.height = height;
    image.depth = depth;
    image.colorTableID = -1;
  }

  ImageDescriptionHandle get() const { return reinterpret_cast<ImageDescriptionHandle>(Handle{handle_}); }
  operator ImageDescriptionHandle() const { return get(); }
  ImageDescription* operator->() const { return *get(); }
  // The size of the whole handle, which may differ from image.size if something is added.
  Size size() const { return QRMemGetHandleSize(handle_); }
  // Points into the handle's block; fetch it again after a call that may resize the handle.
  char* bytes() const { return *Handle{handle_}; }

 private:
  OwnedHandle handle_;
};

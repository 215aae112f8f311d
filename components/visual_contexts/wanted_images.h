// Images in the form in which the client wants them.
#pragma once

#include <memory>
#include <mutex>

#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

class WantedImages {
 public:
  // The image itself when it meets the attributes, which may be NULL, or one that was made of it.
  OSErr get(VIPixelBufferRef image, MRDictionaryRef attributes, Owned<VIPixelBufferRef>* wanted);

 private:
  struct Maker;  // makes images of one form
  struct Made {
    Owned<VIPixelBufferRef> from, image;
    Owned<MRDictionaryRef> attributes;
  };

  std::mutex mutex_;  // guards both; the maker is taken out while it works
  std::shared_ptr<Maker> maker_;
  Made last_;
};

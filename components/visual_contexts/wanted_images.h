// Images in the form in which the client wants them.
#pragma once

#include <memory>

#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "host/pixel_buffers.h"

class WantedImages {
 public:
  // The image itself when it meets the attributes, which may be NULL, or one that was made of it.
  [[nodiscard]] OSErr get(VIPixelBufferRef image, MRDictionaryRef attributes,
                          Owned<VIPixelBufferRef>* wanted);

 private:
  struct Maker;  // makes images of one form
  struct Made {
    Owned<VIPixelBufferRef> from, image;
    Owned<MRDictionaryRef> attributes;
  };

  Mutex mutex_;
  std::shared_ptr<Maker> maker_ GUARDED_BY(mutex_);  // taken out while it works
  Made last_ GUARDED_BY(mutex_);
};

// Images as pixels that can be read and written here.
#pragma once

#include "host/grevel/colors.h"
#include "media_handlers/picture.h"
#include "shared/image_pool.h"
#include "unit.h"

// Makes images, and keeps what it needs for that until other ones are wanted.
class ImageMaker {
 public:
  [[nodiscard]] OSErr make(std::int32_t width, std::int32_t height, Image* image, std::int32_t format = 32);
  // The image itself when it has pixels of this format, or a copy that has.
  [[nodiscard]] OSErr convert(VIPixelBufferRef from, Image* image, std::int32_t format = 32);

 private:
  Mutex mutex_;
  ImagePool pool_ GUARDED_BY(mutex_);
};

class Composition;

struct ImageMakers {
  ImageMaker whole, converted;
  // Its memory is good for the next image. Whoever uses it takes it away meanwhile.
  Mutex mutex;
  std::shared_ptr<Composition> deepComposition GUARDED_BY(mutex);
};

// Clients who want more than 8 bits of each colour get images that have them.
inline bool isDeep(VIPixelBufferRef image) {
  return VIPixelBufferGetPixelFormatType(image) == OSType{'b64a'};
}

// An image of 32 bits as something to draw, or to draw into.
[[nodiscard]] OSErr openPicture(VIPixelBufferRef image, Picture* picture);

// What travels with an image goes along, with its movie time.
void copyAttachments(VIPixelBufferRef from, VIPixelBufferRef to);

/*
 * Asks one pool for images of changing size and pixel format and checks that each comes in the
 * form asked for.
 */
#include "components/shared/image_pool.h"

#include <gtest/gtest.h>

TEST(ImagePool, MakesEachImageInItsForm) {
  ImagePool pool;
  Owned<VIPixelBufferRef> before;
  for (const ImageForm& form : {ImageForm{32, 20, 10}, ImageForm{32, 20, 30}, ImageForm{32, 40, 30},
                                ImageForm{'b64a', 40, 30}, ImageForm{32, 20, 10}}) {
    Owned<VIPixelBufferRef> image;
    ASSERT_EQ(pool.make(form, image.out()), noErr);
    EXPECT_EQ(VIPixelBufferGetPixelFormatType(image), form.format);
    EXPECT_EQ(VIPixelBufferGetWidth(image), form.width);
    EXPECT_EQ(VIPixelBufferGetHeight(image), form.height);
    EXPECT_NE(VIPixelBufferGetBaseAddress(image), VIPixelBufferGetBaseAddress(before)) << "it is still used";
    // Holding the last image while the next is made keeps its memory in use, so the two addresses
    // must differ.
    before = std::move(image);
  }
}

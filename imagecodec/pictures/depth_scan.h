// How deep the images in a picture are.
#pragma once

#include "host/grevel/pictures.h"

// The greatest depth in a picture that lies in memory or in a file: 0 when it has only bitmaps and shapes.
std::int16_t depthOfPicture(PicHandle picture, std::int16_t reference);

// That of pixels; 33 to 40 for greys.
std::int16_t depthOfPixels(const BitMap& pixels);

// Compressing and decompressing one image at a time.
#pragma once

#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"

extern "C" {

// The most bytes that an image can have when it is compressed like this; a depth of 0 is that of the source.
OSErr GetMaxCompressionSize(PixMapHandle source, const Rect* sourceRect, std::int16_t depth,
                            std::uint32_t quality, OSType codecType, Component codec, std::int32_t* size);

}  // extern "C"

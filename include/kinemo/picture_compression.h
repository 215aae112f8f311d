// Compressing the images in pictures once more, or storing them without compression.
//
// The result is a picture with the same drawing in which every image is compressed by the chosen codec; with
// codec type 0 or 'raw ' no image is. A picture may take its own place. After an error the destination is as
// it was.
#pragma once

#include "host/grevel/pictures.h"
#include "kinemo/codecs.h"
#include "kinemo/image_sequences.h"
#include "kinemo/picture_files.h"

extern "C" {

OSErr CompressPicture(PicHandle source, PicHandle destination, std::uint32_t quality, OSType codecType);
// The same with everything that can be chosen. A depth of 0 leaves it to each image; 33 to 40 stand for
// greys. The colours are those of indexed images. With `compressAgain` images are compressed also for type
// 'raw '.
OSErr FCompressPicture(PicHandle source, PicHandle destination, std::int16_t depth, CTabHandle colors,
                       std::uint32_t quality, std::int16_t dithering, std::int16_t compressAgain,
                       const ICMProgressProcRecord* progress, OSType codecType, Component codec);

// The same for picture files, given as the references of their open data forks. The new picture is whole and
// on the disk before the destination changes.
OSErr CompressPictureFile(std::int16_t source, std::int16_t destination, std::uint32_t quality,
                          OSType codecType);
OSErr FCompressPictureFile(std::int16_t source, std::int16_t destination, std::int16_t depth,
                           CTabHandle colors, std::uint32_t quality, std::int16_t dithering,
                           std::int16_t compressAgain, const ICMProgressProcRecord* progress,
                           OSType codecType, Component codec);

}  // extern "C"

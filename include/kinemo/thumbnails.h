// Thumbnails: small pictures of 80 x 80 pixels at most, in the proportions of what they show.
#pragma once

#include "host/grevel/pictures.h"
#include "kinemo/codecs.h"

extern "C" {

// The depth is one of 1, 2, 4, 8, 16, 24 and 32, one of 33, 34, 36 and 40 for greys, or 0 for one that suits
// the source; paramErr for any other. Thumbnails of 8 and more bits are compressed. The result replaces the
// contents of `thumbnail`, a handle of the caller's, which stays as it was after an error.
//
// A progress record may be NULL or `defaultProgress`. Its procedure can stop the work, which then answers
// codecAborted.
OSErr MakeThumbnailFromPicture(PicHandle picture, std::int16_t depth, PicHandle thumbnail,
                               const ICMProgressProcRecord* progress);
// Of a picture file (kinemo/picture_files.h), whose mark stays where it is.
OSErr MakeThumbnailFromPictureFile(std::int16_t reference, std::int16_t depth, PicHandle thumbnail,
                                   const ICMProgressProcRecord* progress);
// A rectangle of NULL stands for all pixels.
OSErr MakeThumbnailFromPixMap(PixMapHandle source, const Rect* sourceRect, std::int16_t depth,
                              PicHandle thumbnail, const ICMProgressProcRecord* progress);

}  // extern "C"

// Drawing pictures, also those that lie in files and are larger than the memory.
//
// A picture file begins with 512 bytes that belong to the program that wrote it; the picture follows. Files
// are given as the reference of their open data fork. A progress record may be NULL or `defaultProgress`; it
// is told only of drawing that takes long, and an answer other than 0 ends it with codecAborted.
#pragma once

#include "host/grevel/pictures.h"
#include "host/grevel/regions.h"
#include "kinemo/image_sequences.h"

enum PictureDithering : std::int16_t {
  ditherAsRecorded = 0,
  ditherEverything = 1,
  ditherNothing = 2,
};

// What the data procedure of kmDoDrawPictureFile gets the address of.
union PictureDataArgument {
  Size length;  // when no bytes are wanted: the length of all, with the 512 bytes, is to be put here
  char* to;     // where the wanted bytes are to be put
};

extern "C" {

// Draws the picture in a file into a rectangle of the current port. Where the codec of one of its images is
// missing, all else is drawn, and the answer is noCodec. The same holds for the calls below.
OSErr DrawPictureFile(std::int16_t reference, const Rect* to, const ICMProgressProcRecord* progress);

// The picture's frame and how it was recorded. One of the two may be NULL.
OSErr GetPictureFileHeader(std::int16_t reference, Rect* frame, RecordingParameters* header);

// The same for a picture in memory, in a file or from a procedure: from the first of them that is not NULL or
// 0. The procedure gets the address of an argument and the number of bytes, or NULL and by how many bytes to
// go on.
OSErr kmDoDrawPictureFile(PicHandle picture, std::int16_t reference, const Rect* to, std::int16_t dithering,
                          const ICMProgressProcRecord* progress, const ICMDataProcRecord* dataProc);

// Draw only what lies in the mask, in the port's coordinates; NULL for all. Of compressed images no more is
// decompressed than that takes, where their codec can do it.
OSErr DrawTrimmedPicture(PicHandle picture, const Rect* to, RgnHandle mask, std::int16_t dithering,
                         const ICMProgressProcRecord* progress);
OSErr DrawTrimmedPictureFile(std::int16_t reference, const Rect* to, RgnHandle mask, std::int16_t dithering,
                             const ICMProgressProcRecord* progress);

}  // extern "C"

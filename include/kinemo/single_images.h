// Compressing, decompressing and comparing one image at a time, without an image sequence.
//
// A source rectangle of NULL stands for all of the image. Where a call takes a codec, it takes a component,
// an instance of one, or one of the values of kinemo/codecs.h; noCodec when there is none. A progress record
// may be NULL or `defaultProgress`.
#pragma once

#include "host/files.h"
#include "host/grevel/regions.h"
#include "host/matrix.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/image_sequences.h"

// Of FCompressImage: the pixels were compressed before, so prefer a compressor that loses nothing more.
inline constexpr std::uint32_t wasCompressedBefore = 0x10;

extern "C" {

// --- Compression

// Compresses into a buffer, which must have room for GetMaxCompressionSize bytes. `description`, an empty or
// other handle of the caller's, becomes the description of the result, with the size of the data.
OSErr CompressImage(PixMapHandle source, const Rect* sourceRect, std::uint32_t quality, OSType codecType,
                    ImageDescriptionHandle description, void* data);
// The same with everything that can be chosen. A depth of 0 is that of the source; the colours, NULL for the
// source's own, are those of an indexed image. With a flush procedure the buffer may be smaller: it is
// emptied whenever `bufferSize` bytes are in it, and at the end. A size of 0 means no limit.
OSErr FCompressImage(PixMapHandle source, const Rect* sourceRect, std::int16_t depth, std::uint32_t quality,
                     OSType codecType, Component codec, CTabHandle colors, std::uint32_t codecFlags,
                     std::int32_t bufferSize, const ICMFlushProcRecord* flushProc,
                     const ICMProgressProcRecord* progress, ImageDescriptionHandle description, void* data);

// The most bytes that an image can have when it is compressed like this; a depth of 0 is that of the source.
OSErr GetMaxCompressionSize(PixMapHandle source, const Rect* sourceRect, std::int16_t depth,
                            std::uint32_t quality, OSType codecType, Component codec, std::int32_t* size);
// The same for the frames of a compression sequence.
OSErr GetCSequenceMaxCompressionSize(ICMSequence sequence, PixMapHandle source, std::int32_t* size);
// How long it takes, in milliseconds; 0 when the codec does not know. The qualities go in and come back as
// the codec can do them. The source and every address may be NULL.
OSErr GetCompressionTime(PixMapHandle source, const Rect* sourceRect, std::int16_t depth, OSType codecType,
                         Component codec, std::uint32_t* spatialQuality, std::uint32_t* temporalQuality,
                         std::uint32_t* time);

// --- Decompression

// Draws an image into a rectangle of the current port, whose pixels are `destination`; where they are those of another
// port, into that one. The mask, in the port's coordinates, may be NULL.
OSErr DecompressImage(const void* data, ImageDescriptionHandle description, PixMapHandle destination,
                      const Rect* sourceRect, const Rect* toRect, std::int16_t mode, RgnHandle mask);
// The same through a matrix, NULL for the identity, and only as far as the matte is dark. With a data
// procedure, which loads what is missing, only `bufferSize` bytes of the data need to be there; 0 stands for
// all. The decompressor is always the fastest one, whatever `codec` is.
OSErr FDecompressImage(const void* data, ImageDescriptionHandle description, PixMapHandle destination,
                       const Rect* sourceRect, const MatrixRecord* matrix, std::int16_t mode, RgnHandle mask,
                       PixMapHandle matte, const Rect* matteRect, std::uint32_t accuracy, Component codec,
                       std::int32_t bufferSize, const ICMDataProcRecord* dataProc,
                       const ICMProgressProcRecord* progress);

// How many bytes of the data belong to the image.
OSErr GetCompressedImageSize(ImageDescriptionHandle description, const void* data, std::int32_t bufferSize,
                             const ICMDataProcRecord* dataProc, std::int32_t* dataSize);

// --- Changing and comparing compressed images

// Compresses an image once more, into another form. A depth of 0 is that of the source. The colours, NULL for
// the source's own, are those of an indexed result.
OSErr ConvertImage(ImageDescriptionHandle sourceDescription, const void* sourceData, std::int16_t depth,
                   CTabHandle colors, std::uint32_t accuracy, std::uint32_t quality, OSType codecType,
                   Component codec, ImageDescriptionHandle description, void* data);
// Cuts an image down to about the rectangle, which becomes what is really left of it, without compressing it
// anew. The description changes with it. Few codecs can do that.
OSErr TrimImage(ImageDescriptionHandle description, const void* data, std::int32_t bufferSize,
                const ICMDataProcRecord* dataProc, void* newData, std::int32_t newBufferSize,
                const ICMFlushProcRecord* flushProc, Rect* trimRect, const ICMProgressProcRecord* progress);
// How much a compressed image is like the pixels, from 0 to 1.0; one that is the same comes very close to
// that.
OSErr GetSimilarity(PixMapHandle source, const Rect* sourceRect, ImageDescriptionHandle description,
                    const void* data, Fixed* similarity);

}  // extern "C"

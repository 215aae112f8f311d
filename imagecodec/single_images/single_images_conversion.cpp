// Compressing compressed images once more.
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/single_images.h"
#include "imagesequence/compression.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"

namespace {

// Draws a part of the image into the current port, whose pixels are the next that are to be compressed.
OSErr DCIFillBandProc(const CompressedImage& image, const Rect& from, const Rect& to) {
  // Scales the wanted part of the image to the band's rectangle, whatever the sizes of the two
  // are.
  MatrixRecord matrix;
  RectMatrix(&matrix, &from, &to);
  return PrivateDecompressImage(image, {.source = &from, .matrix = &matrix, .mode = ditherMode});
}

// What the pixels would be like if there were any.
PixMap pixelsLike(const ImageDescription& image) {
  const auto depth = static_cast<std::int16_t>(image.depth > 32 ? image.depth - 32 : +image.depth);
  PixMap pixels{};
  // Carries the mark of a pixel map but no row length, and the base address stays null: the pixels
  // are supplied band by band.
  pixels.rowBytes = static_cast<std::int16_t>(pixelMapMark);
  pixels.bounds = boundsOf(image);
  pixels.hRes = +image.hRes;
  pixels.vRes = +image.vRes;
  pixels.pixelType = depth >= 16 ? directColor : std::int16_t{0};
  pixels.pixelSize = depth;
  const int count = depth < 16 ? 1 : depth == 32 ? 4 : 3;
  // The upper half counts the components and the lower half gives their bits: 16 bits deep is 3
  // and 5, 32 is 4 and 8, and a grey depth of 40 becomes 8, which is 1 and 8.
  pixels.components = count << 16 | (depth == 16 ? 5 : 8);
  return pixels;
}

}  // namespace

OSErr ConvertImage(ImageDescriptionHandle sourceDescription, const void* sourceData, std::int16_t depth,
                   CTabHandle colors, std::uint32_t, std::uint32_t quality, OSType codecType, Component codec,
                   ImageDescriptionHandle description, void* data) {
  InitCodecManager();
  if (!isImageDescription(sourceDescription) || !sourceData || !description || !data) return paramErr;
  const ImageDescription& source = **sourceDescription;
  const CodecFlags flags = source.codec == codecType ? losesNothingMore : CodecFlags{};
  const CodecInUse careful(codec, codecType, true, flags);
  // Takes over the instance of careful if that opened, and otherwise searches again without the
  // flags. careful is declared first and so closes last.
  const CodecInUse any(careful ? careful.asComponent() : codec, codecType, true);
  if (!any) return any.error();

  PixMap pixels = pixelsLike(source);
  // Together with pixels this serves as a handle, so both have to stay until the sequence has
  // ended.
  PixMap* address = &pixels;
  CTabHandle own = nullptr;
  // Direct colours need no table, and a client's table is preferred to the image's own.
  if (!colors && pixels.pixelSize <= 8) GetImageDescriptionCTable(sourceDescription, &own);
  const OwnedHandle owned(reinterpret_cast<Handle>(own));
  pixels.colorTable = colors ? colors : own;
  ICMSequence sequence;
  OSErr error = CompressSequenceBegin(&sequence, &address, nullptr, &pixels.bounds, nullptr, depth, codecType,
                                      any.asComponent(), quality, 0, 0, colors, 0, description);
  if (error != noErr) return error;
  const CompressedImage image{sourceDescription, sourceData};
  // Each band is decompressed when the compressor needs it, so the whole image is never held
  // uncompressed here.
  const BandFiller fill = [&](const Rect& from, const Rect& to) { return DCIFillBandProc(image, from, to); };
  error = DoBandedCompress(sequence, {&pixels, data, nullptr, nullptr, &fill});
  CDSequenceEnd(sequence);
  return error;
}

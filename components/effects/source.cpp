/*
 * Keeps one source image decompressed at the picture's size from call to call. read() goes on with
 * the running sequence while size and description still match, or has begin() start a new one, and
 * then copies the result into the picture. The decompressed pixels stay in pixels_, apart from the
 * picture, so the next frame can build on them whatever becomes of the picture.
 */
#include "source.h"

#include <algorithm>
#include <utility>

#include "host/cut.h"
#include "host/pixel_formats.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/sequence_parameters.h"

namespace {

// Clients draw into such images without a word.
bool arePixels(OSType codec) { return codec == 'raw ' || isIndexed(codec) || findPixelFormat(codec); }

}  // namespace

OSErr Source::read(const ImageSequenceDataSource& source, std::int16_t sourcesSeed, Frame* picture) {
  if (!source.data || !source.description) return paramErr;
  // The description of a film's frames knows no size.
  if (source.dataSize == 0 && (*source.description)->dataSize == 0) return noErr;  // it looks as before
  const Rect size = rectOf(0, 0, picture->height, picture->width);
  bool goesOn = false;
  if (sequence_ && (**GetPortPixMap(world_)).bounds == size)
    CDSequenceEquivalentImageDescription(sequence_, source.description, &goesOn);
  if (!goesOn) {
    if (const OSErr error = begin(source.description, size)) return error;
  }
  const bool isShown = frameSeed_ == source.changeSeed && sourcesSeed_ == sourcesSeed;
  if (isShown && !arePixels((*source.description)->codec)) return noErr;
  // Cleared first, so that a frame that fails halfway is not taken for shown the next time.
  frameSeed_ = 0;
  const OSErr error = DecompressSequenceFrameS(sequence_, source.data, source.dataSize, 0, nullptr, nullptr);
  if (error != noErr) return error;
  frameSeed_ = source.changeSeed;
  sourcesSeed_ = sourcesSeed;
  std::copy(pixels_.begin(), pixels_.end(), picture->pixels.begin());
  return noErr;
}

OSErr Source::begin(ImageDescriptionHandle description, const Rect& size) {
  // The old world draws into pixels_, so it must go before assign() can move that memory.
  end();
  const Rect all{0, 0, (*description)->height, (*description)->width};
  MatrixRecord matrix;
  // Scales the whole image to the picture: 320 by 240 into 80 by 60 is a factor of 1/4 both ways.
  RectMatrix(&matrix, &all, &size);
  pixels_.assign(std::size_t{1} * size.right * size.bottom, 0);
  if (const OSErr error =
          KMNewGWorldFromPtr(&world_, 32, &size, nullptr, nullptr, 0, pixels_.data(), 4 * size.right))
    return error;
  constexpr std::uint32_t usualAccuracy = 0x200;
  return DecompressSequenceBegin(&sequence_, description, world_, nullptr, nullptr, &matrix, copyMode,
                                 nullptr, 0, usualAccuracy, anyCodec);
}

void Source::end() {
  // The sequence draws into the world, so it ends first.
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  if (world_) DisposeGWorld(std::exchange(world_, nullptr));
  frameSeed_ = 0;
}

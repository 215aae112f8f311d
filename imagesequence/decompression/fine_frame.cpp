/*
 * Lends a codec a finer pixel buffer in place of the window for as long as the object lives. The
 * constructor redirects the destination, rectangle and matrix, or leaves the parameters alone if a
 * condition fails. The destructor puts them back and has the window's pixels made from the fine
 * ones. The codec must therefore have finished drawing before the object goes.
 */
#include "imagesequence/decompression/fine_frame.h"

#include "host/fixed.h"
#include "host/grevel/screen_pixels.h"
#include "host/memory.h"
#include "imagesequence/sequence.h"
#include "kinemo/matrices.h"

namespace {

bool isSmaller(const Rect& to, const Rect& from) {
  return to.right - to.left < from.right - from.left && to.bottom - to.top < from.bottom - from.top;
}

// Others may look at what they draw over, or draw somewhere else.
bool replacesAll(const CodecDecompressParams& parameters) {
  constexpr std::uint32_t special =
      codecNeedsOldPixels | codecChoosesSize | codecDrawsOnScreen | codecShowsOverlay | codecFollowsWindow;
  const CodecCapabilities& codec = *parameters.capabilities;
  if (codec.flags & special || codec.extendWidth != 0 || codec.extendHeight != 0) return false;
  constexpr std::uint32_t both = codecConditionFirstBand | codecConditionLastBand;
  const std::int16_t mode = parameters.transferMode & ~ditherMode;
  // Masks would be in the window's pixels, and the constructor doesn't enlarge them, so a frame
  // with one is refused.
  return (parameters.conditionFlags & both) == both && !parameters.maskRegion && !parameters.maskBits &&
         (mode == copyMode || (mode >= 0x100 && mode <= 0x102));
}

}  // namespace

FineFrame::FineFrame(const PixMap& window, CodecDecompressParams* parameters)
    : window_(window), parameters_(*parameters), before_(*parameters) {
  const Rect& to = parameters_.destinationRect;
  const MatrixRecord& matrix = *parameters_.matrix;
  Rect inside;
  const bool isWhole = SectRect(&to, &window.bounds, &inside) && inside == to;
  // Positive factors rule out mirrored frames.
  const bool isUpright = parameters_.matrixType <= scaleTranslateMatrixType && matrix.a > 0 && matrix.d > 0;
  if (!isWhole || !isUpright || !isSmaller(to, parameters_.sourceRect) || !replacesAll(parameters_)) return;
  scale_ = GetFinePixels(&window, &fine_);
  if (scale_ == 1) return;
  matrix_ = matrix;
  // Scaling about the origin matches the rectangle below, whose coordinates are multiplied too. At
  // a scale of 2, left 10 and right 110 become 20 and 220.
  ScaleMatrix(&matrix_, scale_ * fixedOne, scale_ * fixedOne, 0, 0);
  const auto larger = [&](std::int16_t side) { return static_cast<std::int16_t>(side * scale_); };
  PixMap& pixels = parameters_.destination;
  pixels.baseAddr = fine_.baseAddr;
  pixels.bounds = fine_.bounds;
  pixels.extension = fine_.extension;
  // If this field only says that the length is in the extension, it is taken unchanged; otherwise
  // the pixel map mark is removed.
  const bool isLong = static_cast<std::uint16_t>(fine_.rowBytes) == rowBytesInExtension;
  pixels.rowBytes = isLong ? fine_.rowBytes : static_cast<std::int16_t>(fine_.rowBytes & ~pixelMapMark);
  parameters_.destinationRect = {larger(to.top), larger(to.left), larger(to.bottom), larger(to.right)};
  // This points into the object itself, so the destructor must put the old pointer back.
  parameters_.matrix = &matrix_;
  parameters_.matrixType = GetMatrixType(&matrix_);
  parameters_.scale = scaleClassOf(parameters_.sourceRect, parameters_.destinationRect);
}

FineFrame::~FineFrame() {
  if (scale_ == 1) return;
  // Restored before the fine pixels are shown, because that call takes the rectangle in the
  // window's coordinates.
  parameters_.destination = before_.destination;
  parameters_.destinationRect = before_.destinationRect;
  parameters_.matrix = before_.matrix;
  parameters_.matrixType = before_.matrixType;
  parameters_.scale = before_.scale;
  ShowFinePixels(&window_, &parameters_.destinationRect);
  if (fine_.extension) QRMemDisposeHandle(fine_.extension);
}

// Apertures, pixel shapes and rows of images.
#include "imagecodec/image_geometry.h"

#include <algorithm>
#include <iterator>

#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/pixel_formats.h"
#include "imagecodec/extensions.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"

namespace {

// Works out how an image is to be shown: its clean aperture, the shape of its pixels, the columns
// really stored and the bytes in a row. Extensions of the description come first, and this table
// of DV formats fills in where they are absent or unusable. Aperture and pixel shape give the
// display dimensions, and these together with the aperture rectangle give the matrices that lead
// from the frame to its display size. No state is kept between calls, and nothing here writes to
// the description's fields.
constexpr DVFormat dvFormats[] = {
    {'dvc ', 704, 1, 480, 10, 11, {2, 14}, 6, 1, 6, 0, 0, 0},
    {'dv5n', 704, 1, 480, 10, 11, {2, 14}, 6, 1, 6, 0, 0, 0},
    {'dvcp', 41472, 59, 576, 59, 54, {2, 14}, 5, 1, 6, 0, 0, 0},
    {'dv5p', 41472, 59, 576, 59, 54, {2, 14}, 5, 1, 6, 0, 0, 0},
    {'dvpp', 41472, 59, 576, 59, 54, {2, 14}, 5, 1, 6, 0, 0, 0},
    {'dvh5', 1416, 1, 1062, 4, 3, {2, 9}, 1, 1, 1, 1920, 1080, 1440},
    {'dvh6', 3776, 3, 1062, 3, 2, {2, 9}, 1, 1, 1, 1920, 1080, 1280},
    {'dvhp', 936, 1, 702, 4, 3, {1, 0}, 1, 1, 1, 1280, 720, 960},
    {'dvhq', 936, 1, 702, 4, 3, {1, 0}, 1, 1, 1, 1280, 720, 960},
};

// True for formats whose description states the full frame while the data hold fewer columns, such
// as 'dvh5' at 1920 by 1080 with 1440 stored. A fullWidth of 0 marks a format without such a
// frame, and a description of any other size is taken at its word.
bool storesFewerColumns(ImageDescriptionHandle description, const DVFormat* format) {
  return format && format->fullWidth != 0 && (*description)->width == format->fullWidth &&
         (*description)->height == format->fullHeight;
}

// Numerators and spacings may need all of their 32 bits.
Fixed quotient(double numerator, double denominator) { return X2Fix(numerator / denominator); }

// Stops at INT32_MIN + 1 so that cleanApertureMatrixOf can negate left and top without overflow.
Fixed limited(std::int64_t value) {
  return static_cast<Fixed>(std::clamp<std::int64_t>(value, INT32_MIN + 1, INT32_MAX));
}

}  // namespace

const DVFormat* dvFormatOf(ImageDescriptionHandle description) {
  for (const DVFormat& format : dvFormats) {
    if (format.codec == (*description)->codec) return &format;
  }
  return nullptr;
}

OSErr getCleanAperture(ImageDescriptionHandle description, CleanAperture* aperture) {
  const auto stored = extensionData(description, 'clap');
  if (stored && stored->size() == sizeof *aperture) {
    *aperture = *reinterpret_cast<const CleanAperture*>(stored->data());
    // Callers divide by the four denominators, and a zero width or height would leave nothing to
    // show. Zero offsets are fine, as they leave the aperture centred. A record that fails here
    // falls through to the DV table.
    const bool isSound = aperture->widthNumerator && aperture->widthDenominator &&
                         aperture->heightNumerator && aperture->heightDenominator &&
                         aperture->horizontalDenominator && aperture->verticalDenominator;
    if (isSound) return noErr;
  }
  const DVFormat* format = dvFormatOf(description);
  if (!format) return noSuchExtension;
  *aperture = {format->apertureWidth, format->apertureWidthDivisor, format->apertureHeight, 1u, 0, 1u, 0, 1u};
  return noErr;
}

PixelAspectRatio pixelAspectRatioOf(ImageDescriptionHandle description) {
  const auto stored = extensionData(description, 'pasp');
  if (stored && stored->size() == sizeof(PixelAspectRatio)) {
    const auto& ratio = *reinterpret_cast<const PixelAspectRatio*>(stored->data());
    // A zero spacing would make the ratio zero or divide by zero, so such a record counts as
    // absent. The DV table comes next, then square pixels.
    if (ratio.horizontalSpacing && ratio.verticalSpacing) return ratio;
  }
  const DVFormat* format = dvFormatOf(description);
  if (format) return {format->horizontalSpacing, format->verticalSpacing};
  return {1u, 1u};
}

std::int32_t encodedWidthOf(ImageDescriptionHandle description) {
  const DVFormat* format = dvFormatOf(description);
  return storesFewerColumns(description, format) ? format->encodedWidth : +(*description)->width;
}

// The clean size of 'dvc ' is 704 * 10 / 11 = 640 by 480; its production size at 720 columns is
// about 654.5 by 480. Without a clean aperture both kinds give the production size. Either pointer
// may be null.
OSErr icmGetCleanOrProductionApertureDisplayDimensions(ImageDescriptionHandle description, bool production,
                                                       Fixed* width, Fixed* height) {
  const PixelAspectRatio ratio = pixelAspectRatioOf(description);
  const double shape = double(ratio.horizontalSpacing) / ratio.verticalSpacing;
  CleanAperture aperture;
  if (!production && getCleanAperture(description, &aperture) == noErr) {
    if (width) *width = quotient(aperture.widthNumerator * shape, aperture.widthDenominator);
    if (height) *height = quotient(aperture.heightNumerator, aperture.heightDenominator);
  } else {
    if (width) *width = X2Fix(encodedWidthOf(description) * shape);
    if (height) *height = (*description)->height * 0x10000;
  }
  return noErr;
}

FixedRect cleanApertureRectOf(ImageDescriptionHandle description) {
  const std::int16_t fullWidth = (*description)->width, fullHeight = (*description)->height;
  CleanAperture aperture;
  if (getCleanAperture(description, &aperture) != noErr)
    return {0, 0, fullWidth * 0x10000, fullHeight * 0x10000};
  const std::int64_t width = quotient(aperture.widthNumerator, aperture.widthDenominator);
  const std::int64_t height = quotient(aperture.heightNumerator, aperture.heightDenominator);
  const std::int64_t right = quotient(aperture.horizontalNumerator, aperture.horizontalDenominator);
  const std::int64_t down = quotient(aperture.verticalNumerator, aperture.verticalDenominator);
  const std::int64_t encodedWidth = encodedWidthOf(description);
  // The aperture is centred in the stored columns, then moved by its offset. 'dvc ' at 720 by 480
  // gives left (720 - 704) / 2 = 8 and end 712.
  std::int64_t left = (encodedWidth * 0x10000 - width) / 2 + right;
  const std::int64_t top = (std::int64_t{fullHeight} * 0x10000 - height) / 2 + down;
  std::int64_t end = left + width;
  // Goes from stored columns to the stated width. For 'dvh5' at 1920 by 1080, left is (1440 -
  // 1416) / 2 = 12 and becomes 12 * 1920 / 1440 = 16, while end goes from 1428 to 1904. The
  // products need 64 bits.
  if (storesFewerColumns(description, dvFormatOf(description))) {
    left = left * fullWidth / encodedWidth;
    end = end * fullWidth / encodedWidth;
  }
  return {limited(left), limited(top), limited(end), limited(top + height)};
}

MatrixRecord cleanApertureMatrixOf(ImageDescriptionHandle description) {
  const FixedRect rect = cleanApertureRectOf(description);
  Fixed width, height;
  dropError("the description is there",
            icmGetCleanOrProductionApertureDisplayDimensions(description, false, &width, &height));
  MatrixRecord matrix = identityMatrix;
  // The aperture's corner has to reach the origin before scaling, because the scale is about (0,
  // 0) and the offset is in unscaled units.
  TranslateMatrix(&matrix, -rect.left, -rect.top);
  ScaleMatrix(&matrix, FixDiv(width, limited(std::int64_t{rect.right} - rect.left)),
              FixDiv(height, limited(std::int64_t{rect.bottom} - rect.top)), 0, 0);
  return matrix;
}

MatrixRecord productionApertureMatrixOf(ImageDescriptionHandle description) {
  Fixed width, height;
  dropError("the description is there",
            icmGetCleanOrProductionApertureDisplayDimensions(description, true, &width, &height));
  MatrixRecord matrix = identityMatrix;
  // The whole frame is used, so there is nothing to translate. 'dvh5' at 1920 by 1080 gets a
  // horizontal scale of 1, since 1440 * 4 / 3 is 1920 again.
  ScaleMatrix(&matrix, FixDiv(width, (*description)->width * 0x10000),
              FixDiv(height, (*description)->height * 0x10000), 0, 0);
  return matrix;
}

// Of video that is stored as it is.
std::int32_t prescribedRowBytes(OSType codec, std::int32_t width) {
  constexpr OSType prescribed[] = {'v308', 'v408', 'v410', 'v216', '2vuy', 'yuv2', 'v210'};
  // A result of 0 means that no row length is prescribed. Widths of zero or less stop here, before
  // the cast to an unsigned size.
  if (width <= 0 || std::find(std::begin(prescribed), std::end(prescribed), codec) == std::end(prescribed))
    return 0;
  // A code added to the list must also be one that findPixelFormat finds, as its result is used
  // directly.
  return static_cast<std::int32_t>(findPixelFormat(codec)->storedRowBytes(static_cast<std::size_t>(width)));
}

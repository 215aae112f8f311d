// The geometry of images: what their descriptions say, and what is known of their codec types.
#pragma once

#include "kinemo/image_properties.h"

// What everybody knows of the DV formats, whose descriptions often say nothing.
struct DVFormat {
  OSType codec;
  std::uint32_t apertureWidth, apertureWidthDivisor, apertureHeight;
  std::uint32_t horizontalSpacing, verticalSpacing;
  FieldInformation fields;
  std::uint16_t primaries, transferFunction, matrix;
  // In an image of this size the codec stores fewer columns. 0: it stores them all.
  std::int16_t fullWidth, fullHeight, encodedWidth;
};
// NULL for any other codec type.
const DVFormat* dvFormatOf(ImageDescriptionHandle description);

[[nodiscard]] OSErr getCleanAperture(ImageDescriptionHandle description, CleanAperture* aperture);
PixelAspectRatio pixelAspectRatioOf(ImageDescriptionHandle description);
std::int32_t encodedWidthOf(ImageDescriptionHandle description);

// The size at which the image is shown: its clean aperture, or all of it. Either address may be NULL.
[[nodiscard]] OSErr icmGetCleanOrProductionApertureDisplayDimensions(ImageDescriptionHandle description,
                                                                     bool production, Fixed* width,
                                                                     Fixed* height);

// The clean aperture in encoded pixels, and the matrix that brings it to its size on display.
FixedRect cleanApertureRectOf(ImageDescriptionHandle description);
MatrixRecord cleanApertureMatrixOf(ImageDescriptionHandle description);
MatrixRecord productionApertureMatrixOf(ImageDescriptionHandle description);

// The row length that a codec type prescribes for this width; 0: none.
std::int32_t prescribedRowBytes(OSType codec, std::int32_t width);

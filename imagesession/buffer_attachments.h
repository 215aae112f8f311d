// What is attached to a pixel buffer, and the same facts in image descriptions.
#pragma once

#include <initializer_list>
#include <span>

#include "host/pixel_buffers.h"
#include "kinemo/image_descriptions.h"

// From the description's 'nclc': a constant with a hold for the caller, or NULL.
MRStringRef icmCopyYCbCrMatrixStringFromImageDescription(ImageDescriptionHandle description);
MRStringRef icmCopyTransferFunctionStringFromImageDescription(ImageDescriptionHandle description);
MRStringRef icmCopyColorPrimariesStringFromImageDescription(ImageDescriptionHandle description);

// As in the description's 'chrm'. What is unknown is shown to developers and taken as the centre.
std::uint8_t icmConvertChromaLocationVI2KM(MRTypeRef location);

struct CleanRect {
  std::int32_t bufferWidth, bufferHeight;
  bool hasAperture;  // else it is all of the buffer
  std::int32_t x, y, width, height;
};
enum CleanRectFlags : std::uint32_t {
  acceptPreferredAperture = 1,
  adoptPreferredAperture = 2,  // as the buffer's own
};
CleanRect icmGetPixelBufferCleanRect(VIPixelBufferRef buffer, std::uint32_t flags);

// Of a pixel, and of a part of the buffer of this size.
struct AspectRatios {
  double pixel, picture;
};
AspectRatios icmGetPixelBufferPixelAndPictureAspectRatio(VIPixelBufferRef buffer, std::int32_t width,
                                                         std::int32_t height);

// Of the attachments that propagate.
[[nodiscard]] OSErr icmPropagateBufferAttachmentsExcept(VIPixelBufferRef source, VIPixelBufferRef destination,
                                                        std::span<const MRStringRef> keys);

double usualGammaOf(OSType format);

// ICMUpdateImageDescriptionForVIPixelBuffer. A buffer that states no gamma may be described with the usual
// one.
[[nodiscard]] OSErr icmUpdateImageDescriptionForVIPixelBufferInternal(VIPixelBufferRef buffer,
                                                                      ImageDescriptionHandle description,
                                                                      bool* changed, bool withUsualGamma);

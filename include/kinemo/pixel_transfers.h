// Between pixel buffers, and between them and image descriptions.
#pragma once

#include "host/pixel_buffers.h"
#include "kinemo/image_descriptions.h"

// Keeps what a conversion needs for the next one between buffers of the same kind. One conversion at a time.
using ICMPixelConversionHelper = struct PixelConversion*;

enum PixelTransferFlags : std::uint32_t {
  withoutDirectConversion = 1,  // codecs convert between 32, '2vuy' and 'yuvs'
  withoutVectors = 2,
  assumeUsualGamma = 4,  // of a source that states none, when the destination does
};

extern "C" {

// memFullErr, with a helper of NULL.
OSErr ICMCreatePixelConversionHelper(ICMPixelConversionHelper* helper);
void ICMReleasePixelConversionHelper(ICMPixelConversionHelper helper);  // NULL is ignored

// Copies one buffer's picture into another one of any format and size. Scaling modes:
//   0, 'sp2p'   all of one onto all of the other
//   'deco'      clean aperture onto clean aperture; all of it when only the source has one, which the
//               destination then gets
//   'sc2c'      clean aperture onto clean aperture
//   'lett'      whole, with black bars when the shapes differ
//   'trim'      without bars, and without what is too much of the source
// The destination is black outside its clean aperture, and receives the source's attachments except those
// that it states itself.
OSErr ICMCopyFromPixelBufferToPixelBufferWithHelper(VIPixelBufferRef source, VIPixelBufferRef destination,
                                                    ICMPixelConversionHelper helper, OSType scalingMode,
                                                    std::uint32_t flags);
// The same once, without a helper.
OSErr icmTestCopyFromPixelBufferToPixelBuffer(VIPixelBufferRef source, VIPixelBufferRef destination,
                                              OSType scalingMode, std::uint32_t flags);

// Makes the description that of the buffer's pixels. `changed`, which may be NULL, tells whether it was
// another one.
OSErr ICMUpdateImageDescriptionForVIPixelBuffer(VIPixelBufferRef buffer, ImageDescriptionHandle description,
                                                bool* changed);

// Completes attributes so that a pool can be made of them: with formats, width and height of the other
// attributes, else with usual formats and the given size. The mode is 0; 1: also limits the formats to those
// that the other ones have; 2: the other ones' formats come first.
OSErr ICMCreateUsablePixelBufferAttributes(MRAllocatorRef allocator, std::uint32_t mode, std::int32_t width,
                                           std::int32_t height, MRDictionaryRef attributes,
                                           MRDictionaryRef otherAttributes, MRDictionaryRef* usable);

// A buffer over uncompressed data, with attachments that say what the description says. With flag 1 it copies
// the data and never calls the procedure, else the procedure gives the data back. Without data it only checks
// whether there could be such a buffer. depthErr: not of these pixels, or not with a palette of their own.
OSErr ICMCreateVIPixelBufferForImageData(MRAllocatorRef allocator, ImageDescriptionHandle description,
                                         void* data, std::size_t dataSize, std::uint32_t flags,
                                         VIPixelBufferReleaseBytesCallback release, void* releaseData,
                                         MRDictionaryRef attributes, VIPixelBufferRef* buffer);

// A gamma level as a double; that of large video counts as 2.2.
double icmGammaLevelIgnoringYCbCrMatrixDouble(double gamma);

}  // extern "C"

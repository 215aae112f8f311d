/*
 * Passes property calls on to a codec component and folds every failure into one answer. The codec
 * is first asked about each selector of the whole range; the three property calls do not repeat
 * that check. Reading takes the codec's options word as it is, while writing takes a pointer to
 * it, because a first write may have to fill it in.
 */
#include "imagesession/extended_frame_options.h"

#include "host/counting.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

OSErr answerOf(ComponentResult result) { return result == noErr ? noErr : noSuchProperty; }

}  // namespace

bool hasExtendedFrameOptions(ComponentInstance codec) {
  for (const std::int16_t selector :
       fromTo(ImageCodecNewExtendedFrameOptionsSelector, ImageCodecExtendedFrameOptionsSetPropertySelector)) {
    if (!CallComponentCanDo(codec, selector)) return false;
  }
  return true;
}

OSErr icmTryExtendedFrameOptionsGetPropertyInfo(ComponentInstance codec, Word options, OSType propertyClass,
                                                OSType property, OSType* type, std::uint32_t* size,
                                                std::uint32_t* flags) {
  return answerOf(ImageCodecExtendedFrameOptionsGetPropertyInfo(codec, options, propertyClass, property, type,
                                                                size, flags));
}

OSErr icmTryExtendedFrameOptionsGetProperty(ComponentInstance codec, Word options, OSType propertyClass,
                                            OSType property, std::uint32_t size, void* value,
                                            std::uint32_t* sizeUsed) {
  return answerOf(ImageCodecExtendedFrameOptionsGetProperty(codec, options, propertyClass, property, size,
                                                            value, sizeUsed));
}

OSErr icmTryExtendedFrameOptionsSetProperty(ComponentInstance codec, Word* options, OSType propertyClass,
                                            OSType property, std::uint32_t size, const void* value) {
  // Options are made only while the word is still 0. If the property is then refused, the new word
  // stays in *options, and a later write uses it.
  if (*options == 0 && ImageCodecNewExtendedFrameOptions(codec, options) != noErr) return noSuchProperty;
  return answerOf(
      ImageCodecExtendedFrameOptionsSetProperty(codec, *options, propertyClass, property, size, value));
}

// Facts about images in the form of attachments of pixel buffers. What is answered is new, or NULL when there
// is nothing to say.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/image_properties.h"

// The scales are those of the pixel buffer beside the image.
MRDictionaryRef icmCreateCleanApertureDictionaryFromStruct(const CleanAperture& aperture,
                                                           double horizontalScale, double verticalScale);
MRDictionaryRef icmCreatePixelAspectRatioDictionaryFromStruct(const PixelAspectRatio& ratio,
                                                              std::int64_t horizontalMultiplier,
                                                              std::int64_t verticalMultiplier);
void icmCreateFieldCountNumberAndDetailStringFromStruct(const FieldInformation& fields, MRNumberRef* count,
                                                        MRStringRef* detail);

// Not new: a constant, or NULL for an unknown code.
MRStringRef icmConvertChromaLocationKM2VI(std::uint8_t code);

// Properties of image descriptions, class 'idsc': the geometry and the colours of an image, read from the
// extensions of its description or known from its codec type.
//
// To read and to set:
//   'clap' 'pasp' 'fiel' 'nclc' 'step'  the records below
//   'gama'         Fixed: the gamma of the pixel values
//   'iccp'         MRDataRef: an ICC profile
//   'chrm'         std::uint16_t: where the colour samples lie
//   'rowb'         std::int32_t: bytes from one row of uncompressed pixels to the next; 0 removes it
//   'encw' 'ench'  std::int32_t: the size of the encoded pixels
// To read only, in the clean aperture and in the production aperture:
//   'cadi' 'prdi'  FixedPoint: width and height as they are shown
//   'disw' 'pdsw'  std::int32_t: that width in whole pixels; 'dish' 'pdsh': the height
//   'camx' 'pamx'  MatrixRecord: from the encoded pixels to what is shown
//   'cacr'         FixedRect: the clean aperture in the encoded pixels
// and
//   'endi'         FixedPoint: 'encw' and 'ench'
//   'claw' 'clah'  Fixed: the classic dimensions of a track with such images
//   'pvcs'         PVColorSpaceRef
//   'isum'         MRStringRef: a summary for the user
// An object that is read is new, and the caller releases it.
#pragma once

#include "host/matrix.h"
#include "kinemo/image_descriptions.h"

// Each as it lies in the extension of its name.

struct CleanAperture {  // 'clap': the part of the picture that is meant to be seen, around its centre
  Big<std::uint32_t> widthNumerator, widthDenominator;
  Big<std::uint32_t> heightNumerator, heightDenominator;
  Big<std::int32_t> horizontalNumerator;
  Big<std::uint32_t> horizontalDenominator;
  Big<std::int32_t> verticalNumerator;
  Big<std::uint32_t> verticalDenominator;
};
static_assert(sizeof(CleanAperture) == 32);

struct PixelAspectRatio {  // 'pasp': how wide a pixel is for its height
  Big<std::uint32_t> horizontalSpacing, verticalSpacing;
};
static_assert(sizeof(PixelAspectRatio) == 8);

struct FieldInformation {  // 'fiel'
  std::uint8_t count, detail;
  constexpr bool operator==(const FieldInformation&) const = default;
};
static_assert(sizeof(FieldInformation) == 2);

struct ColorParameters {  // 'nclc', in the extension 'colr'
  Big<OSType> type;       // 'nclc'
  Big<std::uint16_t> primaries, transferFunction, matrix;
};
static_assert(sizeof(ColorParameters) == 10);

struct ColorStep {  // 'trcd', in the extension 'step'
  Big<std::uint32_t> values[3], reserved;
};
static_assert(sizeof(ColorStep) == 16);

extern "C" {

// What kind of value a property has, with the flags of kinemo/properties.h. Each address may be NULL.
// noSuchProperty for an unknown class or property.
OSErr ICMImageDescriptionGetPropertyInfo(ImageDescriptionHandle description, OSType propertyClass,
                                         OSType property, OSType* type, std::uint32_t* size,
                                         std::uint32_t* flags);
// badPropertySize when the size is too small, noSuchExtension or noSuchProperty when the description does not
// tell.
OSErr ICMImageDescriptionGetProperty(ImageDescriptionHandle description, OSType propertyClass,
                                     OSType property, std::uint32_t size, void* value,
                                     std::uint32_t* sizeUsed);
// badPropertySize for any size but the value's own, propertyIsReadOnly for a property that follows from
// others.
OSErr ICMImageDescriptionSetProperty(ImageDescriptionHandle description, OSType propertyClass,
                                     OSType property, std::uint32_t size, const void* value);

// The kind of colours of an ICC profile, and whether pixels of the format have such colours. Either address
// may be NULL.
OSErr ICMCheckChromelProfileColorSpace(Handle profile, OSType* colorSpace, OSType pixelFormat, bool* matches);

}  // extern "C"

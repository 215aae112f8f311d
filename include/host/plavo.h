// Plavo: graphics in floating-point coordinates, and colour spaces. The displays are in displays.h.
#pragma once

#include "host/grevel/ports.h"
#include "host/mirel/object.h"

struct PVPoint {
  float x, y;
  constexpr bool operator==(const PVPoint&) const = default;
};

struct PVRect {
  PVPoint origin;
  float width, height;
  constexpr bool operator==(const PVRect&) const = default;
};

// Both are core objects.
using PVDataProviderRef = const struct PVDataProvider*;
using PVColorSpaceRef = const struct PVColorSpace*;

// Hands out bytes that stay where they are. `release`, which may be NULL, is called with `info` and the bytes
// when nobody needs them any more. NULL when memory is short: then the bytes are still the caller's.
PVDataProviderRef PVDataProviderCreateWithData(const void* info, const void* bytes, Size size,
                                               void (*release)(const void* info, const void* bytes,
                                                               Size size));

// The colours of an ICC profile with that many components, each in a range of two numbers, least and most.
// NULL when the profile has another number of them.
PVColorSpaceRef PVColorSpaceCreateICCBased(std::size_t components, const float* ranges,
                                           PVDataProviderRef profile);
MRTypeID PVColorSpaceGetTypeID();
std::size_t PVColorSpaceGetNumberOfComponents(PVColorSpaceRef space);
// A new copy of the profile.
MRDataRef PVColorSpaceCopyICCProfile(PVColorSpaceRef space);
// The name that the profile gives itself, or NULL.
MRStringRef PVColorSpaceCopyICCProfileDescription(PVColorSpaceRef space);

// --- Drawing contexts: a port in coordinates of their own.

// A core object. It begins with the port's coordinates.
using PVContextRef = struct PVContext*;
PVContextRef PVContextCreateWithPort(CGrafPtr port);
CGrafPtr PVContextGetPort(PVContextRef context);

// Both change what comes after them: the origin moves to (x, y), units become so much larger.
void PVContextTranslateCTM(PVContextRef context, float x, float y);
void PVContextScaleCTM(PVContextRef context, float x, float y);
// From the context's coordinates to those of its port, in whole pixels.
Rect PVContextConvertRectToPort(PVContextRef context, PVRect rect);

// Each save needs its restore, which brings the coordinates back.
void PVContextSaveGState(PVContextRef context);
void PVContextRestoreGState(PVContextRef context);

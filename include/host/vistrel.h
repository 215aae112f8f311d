// Vistrel: what is attached to the pixel buffers of video.
#pragma once

#include "host/mirel/object.h"

// Keys of a clean aperture: numbers, in pixels around the centre.
extern const MRStringRef kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
    kVIImageBufferCleanApertureHorizontalOffsetKey, kVIImageBufferCleanApertureVerticalOffsetKey;

// Keys of a pixel aspect ratio: numbers.
extern const MRStringRef kVIImageBufferPixelAspectRatioHorizontalSpacingKey,
    kVIImageBufferPixelAspectRatioVerticalSpacingKey;

// Which line of a picture with two fields comes first.
extern const MRStringRef kVIImageBufferFieldDetailSpatialFirstLineEarly,
    kVIImageBufferFieldDetailSpatialFirstLineLate;

// Where the colour samples lie between the pixels.
extern const MRStringRef kVIImageBufferChromaLocation_Left, kVIImageBufferChromaLocation_Center,
    kVIImageBufferChromaLocation_TopLeft, kVIImageBufferChromaLocation_Top,
    kVIImageBufferChromaLocation_BottomLeft, kVIImageBufferChromaLocation_Bottom,
    kVIImageBufferChromaLocation_DV420;

#include "host/vistrel.h"

#include "host/mirel/string.h"

const MRStringRef kVIImageBufferCleanApertureWidthKey = MRLiteral("VICleanApertureWidth");
const MRStringRef kVIImageBufferCleanApertureHeightKey = MRLiteral("VICleanApertureHeight");
const MRStringRef kVIImageBufferCleanApertureHorizontalOffsetKey =
    MRLiteral("VICleanApertureHorizontalOffset");
const MRStringRef kVIImageBufferCleanApertureVerticalOffsetKey = MRLiteral("VICleanApertureVerticalOffset");
const MRStringRef kVIImageBufferPixelAspectRatioHorizontalSpacingKey =
    MRLiteral("VIPixelAspectRatioHorizontalSpacing");
const MRStringRef kVIImageBufferPixelAspectRatioVerticalSpacingKey =
    MRLiteral("VIPixelAspectRatioVerticalSpacing");
const MRStringRef kVIImageBufferFieldDetailSpatialFirstLineEarly =
    MRLiteral("VIFieldDetailSpatialFirstLineEarly");
const MRStringRef kVIImageBufferFieldDetailSpatialFirstLineLate =
    MRLiteral("VIFieldDetailSpatialFirstLineLate");
const MRStringRef kVIImageBufferChromaLocation_Left = MRLiteral("VIChromaLocationLeft");
const MRStringRef kVIImageBufferChromaLocation_Center = MRLiteral("VIChromaLocationCenter");
const MRStringRef kVIImageBufferChromaLocation_TopLeft = MRLiteral("VIChromaLocationTopLeft");
const MRStringRef kVIImageBufferChromaLocation_Top = MRLiteral("VIChromaLocationTop");
const MRStringRef kVIImageBufferChromaLocation_BottomLeft = MRLiteral("VIChromaLocationBottomLeft");
const MRStringRef kVIImageBufferChromaLocation_Bottom = MRLiteral("VIChromaLocationBottom");
const MRStringRef kVIImageBufferChromaLocation_DV420 = MRLiteral("VIChromaLocationDV420");

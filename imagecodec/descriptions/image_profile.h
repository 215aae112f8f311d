// The colours of an image as a profile for colour management.
#pragma once

#include "host/mirel/data.h"
#include "host/plavo.h"
#include "kinemo/image_properties.h"

[[nodiscard]] OSErr getColorParameters(ImageDescriptionHandle description, ColorParameters* parameters);

// A new ICC profile: the one that the description holds, or one made of its colour parameters and gamma. NULL
// and noSuchProperty when it says nothing of its colours.
[[nodiscard]] OSErr icmImageDescriptionCreateICCProfile(ImageDescriptionHandle description,
                                                        MRDataRef* profile);
// A new colour space of that profile.
[[nodiscard]] OSErr createColorSpace(ImageDescriptionHandle description, PVColorSpaceRef* space);

// How large the pictures of video are meant to be, and which part of them is shown.
#pragma once

#include "render.h"

// In the aperture mode 'clea' only what the clean aperture holds.
[[nodiscard]] OSErr renderAperture(MediaHandler* handler, const ShownSample& shown, Picture* picture);

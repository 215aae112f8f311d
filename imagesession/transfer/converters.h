// The converters between 32, 'b64a' and the layouts of video.
#pragma once

#include "imagesession/transfer/conversion.h"

// For parts of these formats and sizes; NULL when there is none. The staging memory that it needs is made.
PixelConverter chooseConverter(const TransferSide& from, const TransferSide& to, PixelConversion& conversion);

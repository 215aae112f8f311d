// What other subsystems ask of image sequences beside kinemo/image_sequences.h.
#pragma once

#include "host/types.h"

// Whether a decompressor turns pixels of one format into another, and scales them if that is wanted.
bool transferCodecAvailable(OSType source, OSType wanted, bool scaling);

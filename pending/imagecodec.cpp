#include "host/errors.h"
#include "imagecodec/drawing_hooks.h"

// Compressed images in pixel maps and pictures are not drawn yet.
void PrivateStdPix(const PixMap*, const Rect*, const MatrixRecord*, std::int16_t, RgnHandle, const PixMap*,
                   const Rect*, std::int16_t) {}
void CodecOpcode(const Rect*, const Rect*, std::uint16_t) {}

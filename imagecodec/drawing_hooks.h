// What Grevel calls for pixel maps and for picture opcodes that it does not know.
#pragma once

#include "host/grevel/procedures.h"

void PrivateStdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
                   RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags);
void CodecOpcode(const Rect* frame, const Rect* to, std::uint16_t opcode);

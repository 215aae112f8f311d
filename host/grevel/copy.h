// The inner copies, behind CopyBits and the standard bits procedure.
#pragma once

#include "host/grevel/port.h"
#include "host/grevel/transfer.h"

// Copies into the port: clipped to it, on every screen that it crosses, and after its notifications. The mask
// and `to` are in its coordinates; the mask may be NULL. Nothing is drawn while the pen level is below 0.
void copyIntoPort(GrevelPort& port, const BitMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                  RgnHandle mask);

// Copies straight into pixels, without any port but for its colours, which bitmaps and some modes need.
// Limited by the bounds of `target` and by the mask, which may be NULL.
void copyPixels(const GrevelPort& colors, const BitMap* source, const BitMap* target, const Rect& from,
                const Rect& to, std::int16_t mode, const SpanList* mask);

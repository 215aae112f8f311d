// How the pictures and the sound of a presentation are shown. The record is described in
// kinemo/presentations.h.
#pragma once

#include "host/grevel.h"
#include "kinemo/presentations.h"

// The defaults; what the record had is overwritten, not let go of.
[[nodiscard]] OSErr KMSInitializeMediaParams(KMSMediaParams* parameters);
// The copy has a clip region and equalizer bands of its own.
[[nodiscard]] OSErr KMSCopyMediaParams(const KMSMediaParams* source, KMSMediaParams* copy);
void KMSDisposeMediaParams(KMSMediaParams* parameters);

// Balance goes from -128, all left, to 128.
void KMSLRVolToVolAndBalance(std::int16_t left, std::int16_t right, std::int16_t* volume,
                             std::int16_t* balance);

// Makes one region a copy of another; NULL for the source disposes of it.
[[nodiscard]] OSErr CopyRgnUtil(RgnHandle source, RgnHandle* region);
// NULL for NULL.
[[nodiscard]] OSErr SafeHandToHand(Handle source, Handle* copy);

/*
 * Fills, copies and disposes of the record of media parameters, and holds the helpers for regions,
 * handles and volumes. The record owns its clip region and its equalizer bands, so a copy gets new
 * ones and KMSDisposeMediaParams must be called for each record. The record's own memory stays
 * with the caller.
 */
#include "streaming/presentations/media_parameters.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/streaming_memory.h"

OSErr KMSInitializeMediaParams(KMSMediaParams* parameters) {
  if (!parameters) return paramErr;
  constexpr std::int16_t copiesWithDither = 64, full = 256;
  *parameters = {};
  parameters->matrix = identityMatrix;
  parameters->graphicsMode = copiesWithDither;
  parameters->operationColor = {0x8000, 0x8000, 0x8000};
  parameters->leftVolume = parameters->rightVolume = full;
  return noErr;
}

OSErr KMSCopyMediaParams(const KMSMediaParams* source, KMSMediaParams* copy) {
  if (!source || !copy) return paramErr;
  const KMSMediaParams from = *source;
  *copy = from;
  // Cleared before anything can fail, so a copy left by an error never shares the source's region
  // or bands.
  copy->clip = nullptr;
  copy->bands = nullptr;
  // A matrix of zeroes counts as not set; used as it is, it would shrink the picture to nothing.
  if (copy->matrix == MatrixRecord{}) copy->matrix = identityMatrix;
  RgnHandle clip = nullptr;
  if (const OSErr error = CopyRgnUtil(from.clip, &clip)) return error;
  copy->clip = clip;
  if (from.bandCount < 1 || !from.bands) return noErr;
  const std::uint32_t size = static_cast<std::uint32_t>(from.bandCount) * 4;
  copy->bands = KMSAllocMemPtr(size, 0);
  // The copy already owns its clip here, so the caller has to dispose of it even after this error.
  if (!copy->bands) return memFullErr;
  std::memcpy(copy->bands, from.bands, size);
  return noErr;
}

void KMSDisposeMediaParams(KMSMediaParams* parameters) {
  if (!parameters) return;
  if (parameters->clip) DisposeRgn(parameters->clip);
  KMSReleaseMemPtr(parameters->bands);
  // Cleared so that a second call does not free them again.
  parameters->clip = nullptr;
  parameters->bands = nullptr;
}

void KMSLRVolToVolAndBalance(std::int16_t left, std::int16_t right, std::int16_t* volume,
                             std::int16_t* balance) {
  if (left == right) {
    *volume = left;
    *balance = 0;
    return;
  }
  constexpr Fixed half = 0x8000, two = 0x20000;
  // The absolute value of -32768 is 32768, which shifted by 16 would not fit a Fixed, so both are
  // held to 32767.
  const int l = std::min(std::abs(left), INT16_MAX), r = std::min(std::abs(right), INT16_MAX);
  const int louder = std::max(l, r);
  // The softer side as a share of the louder, halved. Left 256 and right 128 give 0.5, then 0.25;
  // less one half that is -0.25, or a balance of -64.
  const Fixed softer = louder == 0 ? 0 : FixDiv(FixDiv(std::min(l, r) << 16, louder << 16), two);
  *volume = static_cast<std::int16_t>(louder);
  *balance = static_cast<std::int16_t>((r > l ? half - softer : softer - half) >> 8);
}

OSErr CopyRgnUtil(RgnHandle source, RgnHandle* region) {
  OSErr error = noErr;
  if (source) {
    // An existing region is reused, so the variable must hold NULL or a valid region on entry. A
    // NULL source and a failed copy both go on to the disposal below.
    if (!*region) *region = NewRgn();
    if (!*region) return memFullErr;
    CopyRgn(source, *region);
    error = GVError();
    if (error == noErr) return noErr;
  }
  if (*region) DisposeRgn(*region);
  *region = nullptr;
  return error;
}

OSErr SafeHandToHand(Handle source, Handle* copy) {
  // The call replaces the handle it is given, so it works on a local one and the source stays as
  // it was.
  Handle made = source;
  const OSErr error = source ? QRMemHandToHand(&made) : noErr;
  *copy = error == noErr ? made : nullptr;
  return error;
}

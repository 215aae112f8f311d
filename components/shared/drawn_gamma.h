// The gamma of pictures that were drawn.
#pragma once

#include "host/buffer_attachments.h"
#include "host/mirel/number.h"

// Pictures that say nothing have the gamma of a port. It has to be said before they come to a format of
// video: those who want a certain gamma would take them for video then, and make them darker.
inline void stateDrawnGamma(VIPixelBufferRef image) {
  if (heldAttachment(image, kVIImageBufferGammaLevelKey)) return;
  constexpr double gammaOfPorts = 1.8;
  const Owned<MRNumberRef> gamma(MRNumberCreate(nullptr, kMRNumberFloat64, &gammaOfPorts));
  if (gamma)
    VIBufferSetAttachment(image, kVIImageBufferGammaLevelKey, gamma, kVIAttachmentModeShouldPropagate);
}

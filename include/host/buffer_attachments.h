// Attachments of pixel buffers that other threads change meanwhile.
#pragma once

#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

// As VIBufferGetAttachment and VIBufferGetAttachments, with a hold of the caller's own.
Owned<MRTypeRef> heldAttachment(VIPixelBufferRef buffer, MRStringRef key);
Owned<MRDictionaryRef> heldAttachments(VIPixelBufferRef buffer, VIAttachmentMode mode);

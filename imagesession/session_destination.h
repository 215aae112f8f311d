// What a decompression session and its image sequence know of each other.
#pragma once

#include "host/mirel/dictionary.h"
#include "host/pixel_buffers.h"
#include "host/types.h"
#include "kinemo/image_sequences.h"

// The session makes it, hands it to DecompressSequenceBeginPrivate2, and keeps it until the sequence has
// ended. Its frames go into pixel buffers; the sequence's port only says which size and format they have.
struct SessionDestination {
  // --- Of the session
  MRDictionaryRef wantedAttributes = nullptr;  // of the buffers; NULL for any
  OSType apertureMode = 'clea';
  bool framesAreShownByHand = false;    // adds frameIsShownByHand to the time of each frame
  bool framesAreDecodedNow = false;     // adds frameIsDecodedNow
  OSType preferredManufacturer = 0;     // of the decompressor for 'avc1'; 0: any
  VIPixelBufferPoolRef pool = nullptr;  // where decompressors take buffers from
  OSType poolFormat = 0;                // 'glop': its buffers belong to the graphics processor

  // --- Of the sequence. The references belong to the session, which releases them.
  MRDictionaryRef chainAttributes = nullptr;  // of the buffers that the decompressor can fill
  std::uint32_t poolSeed = 0;                 // the sequence's chain seed when the pools were made for it
  MRDictionaryRef attachments = nullptr;      // the colours of every buffer
  std::uint32_t attachmentsSeed = 0;          // the chain seed and aperture mode that these belong to
  OSType attachmentsMode = 0;
  VIPixelBufferRef completedBuffer =
      nullptr;  // while a frame that does not wait is being reported; not retained
};

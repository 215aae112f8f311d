// A decompression session, and the ducts that it decodes through: one for each image description.
#pragma once

#include <memory>
#include <vector>

#include "host/grevel/worlds.h"
#include "host/mutex.h"
#include "imagesession/decompression/options.h"
#include "imagesession/session_destination.h"
#include "imagesession/transfer/conversion.h"
#include "kinemo/visual_contexts.h"

struct DecompressionDuct : SessionDestination {
  DecompressionDuct() = default;
  ~DecompressionDuct();
  DecompressionDuct(const DecompressionDuct&) = delete;
  DecompressionDuct& operator=(const DecompressionDuct&) = delete;

  void releasePools();

  ICMDecompressionSessionRef session = nullptr;  // whose it is
  GWorldPtr world = nullptr;                     // has a size and a format, but no pixels
  ICMSequence sequence = nullptr;
  std::uint32_t preferredCodecsSeed = 0;  // of the options that the sequence has its codecs from
  bool cannotSchedule = false;            // its decompressor does not wait for a frame's time

  // Frames may be delivered on several threads at once, but converted only one after the other.
  Mutex conversionLock;
  PixelConversion conversion GUARDED_BY(conversionLock);
  std::vector<char> scratch GUARDED_BY(conversionLock);
};
// memFullErr, or what the sequence says.
[[nodiscard]] OSErr icmDecompressionDuctCreate(ICMDecompressionSessionRef session,
                                               ImageDescriptionHandle description,
                                               std::unique_ptr<DecompressionDuct>* duct);

struct DecompressionSessionState {
  std::vector<std::unique_ptr<DecompressionDuct>> ducts;
  DecompressionDuct* duct = nullptr;  // that decodes the next frame
  bool mayHaveSeveralDucts = false;
  Owned<ICMDecompressionSessionOptionsRef> options;
  Owned<MRDictionaryRef> wantedAttributes;
  ICMDecompressionTrackingCallbackRecord tracking{};
  bool decodesWithoutScheduling = false;  // when the decompressor cannot wait
  Fixed rtch = 0;
  TimeRecord outputAhead{};  // unless the options have one

  // Where the frames are shown, besides the client's procedure.
  Owned<KMVisualContext> context;
  KMImageQueue queue = nullptr;
  bool isConnected = false;  // by the client
};
struct ICMDecompressionSession : MRObject, DecompressionSessionState {};

// The decompressor, if it has options of its own for frames; else NULL.
ComponentInstance decompressorWithFrameOptions(ICMDecompressionSessionRef session);

// Lets the session go on with frames of another kind.
[[nodiscard]] OSErr changeDescription(ICMDecompressionSessionRef session, ImageDescriptionHandle description);

// A session that its client lets go of in the middle of a report, on the thread of that, is not touched
// behind it.
void forgetSessionInReports(ICMDecompressionSessionRef session);

// For a session that has a visual context.
void showInContext(ICMDecompressionSessionRef session, const SessionFrame& frame, VIPixelBufferRef buffer);

// 0 for attributes that name none. DV cannot be a destination.
OSType getFirstPixelFormatFromPixelBufferAttributes(MRDictionaryRef attributes);

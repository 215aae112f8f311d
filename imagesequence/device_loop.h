// How every frame reaches the screens that it is to be drawn on.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/types.h"

// What a sequence knows of the screens that its frame is being drawn on.
struct ScreenPass {
  RgnHandle workRgn;               // the part of the destination that may be touched
  bool clipIsKept, keptClipIsAll;  // from one frame to the next, for sequenceKeepsClip
  bool areSeveral, isFirst;
  Rect cursorRect;
};

enum ActionCode : std::int16_t {
  compressImage = 6,
  compressImageWithProgress = 7,
  beginCompression = 10,
  compressFrame = 11,
  beginDecompression = 13,
  decompressFrame = 14,
  decompressImage = 61,
};

struct SequenceAction {
  // NULL: the frame is done when the call returns. May be completeSilently.
  ICMCompletionProcRecord* completion;
  std::uint16_t* outFlags;
  ICMFrameTimeRecord* time;  // NULL: now
};

enum DeviceLoopFlags : std::uint32_t {
  drawsOnAllDevices = 0x1,  // without it, nothing is drawn across several ones
  clipsToPortClip = 0x2,
  clipsToVisible = 0x4,
  opensClip = 0x8,  // the port's clip does not count meanwhile
  matchesPortColors = 0x10,
  isAsynchronousFrame = 0x20,
  isOnePass = 0x40,  // several devices are served at the depth of the deepest one
};

// Whether the client gives the frame once more, so that its completion is still to come.
constexpr bool isToTryAgain(OSErr error) {
  return error == framesWereFlushed || error == frameNotScheduled || error == framesOutOfOrder;
}

// Runs the action once for each screen under the rectangle, which is in the port's coordinates, or once for
// an offscreen destination. `data` is the frame's data, or the buffer for it. emptyImage when none of it
// shows. A completion procedure is called once, also after a failure.
[[nodiscard]] OSErr ICMDeviceLoop(SequenceAction* action, ActionCode code, ICMSequence sequence,
                                  RgnHandle mask, const Rect& rect, PixMapHandle pixels, const void* data,
                                  std::uint32_t flags);

// The action itself. The region is where it may draw, NULL for everywhere in the destination; `pixels` are
// those of the device, in the port's coordinates.
[[nodiscard]] OSErr ICMAction(SequenceAction* action, ActionCode code, ICMSequence sequence, RgnHandle region,
                              PixMap* pixels, const void* data);

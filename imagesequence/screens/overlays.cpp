// Pictures that a codec lays over a window. The window's own pixels lack them: they are drawn into those when
// the codec takes its picture away, or when somebody wants to copy the window.
#include <vector>

#include "foundation/mutexes.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/port_state.h"
#include "imagecodec/single_images.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/calls/image_codec.h"

namespace {

// Draws what the stage would show, with any other codec, as a single image.
void drawWithoutOverlay(ICMSequence root, ICMSequence stage) {
  const SavedWorld before;
  SetGWorld(root->port, root->device);
  const SavedClip clip;
  if (!clip) return;
  ClipRect(&wholePlane);
  const PixMapHandle pixels = GetPortPixMap(stage->parent->imageBuffer);
  const std::int32_t size = KMGetPixMapHandleRowBytes(pixels) * (*stage->description)->height;
  dropError("the place stays white",
            PrivateDecompressImage({stage->description, GetPixBaseAddr(pixels), size},
                                   {.source = &stage->sourceRect,
                                    .matrix = &stage->matrix,
                                    .mode = ditherMode,
                                    .mask = root->mask,
                                    .accuracy = root->accuracy}));
}

}  // namespace

bool showsOverlay(ICMSequence root) {
  const ICMSequence last = lastStage(root);
  return last->showsOverlay && last->parent && last->parent->imageBuffer;
}

void drawOverlayOntoScreen(ICMSequence root) {
  SequenceShared& shared = *root->shared;
  const bool isWhole = root->sourceRect == boundsOf(**root->description);
  if (!showsOverlay(root) || IsPortClosed(root->port) || !isWhole || !root->last.screenIsValid ||
      root->flags & frameUpdatesNoScreen || shared.isDrawingOverlay.exchange(true)) {
    return;
  }
  const ICMSequence last = lastStage(root);
  if (CallComponentCanDo(last->codec, ImageCodecMergeFloatingImageOntoWindowSelector)) {
    ImageCodecMergeFloatingImageOntoWindow(last->codec, 0);
  } else {
    drawWithoutOverlay(root, last);
  }
  shared.isDrawingOverlay = false;
}

void drawOverlaysForPort(CGrafPtr port) {
  withoutExceptions([&] {
    std::vector<ICMSequence> roots;
    {
      const CodecManager& manager = *InitCodecManager();
      const MutexHold hold(manager.sequenceLock);
      for (ICMSequence each = manager.firstSequence; each; each = each->next) {
        if (!each->parent && each->kind == decompressionSequence && each->port == port) roots.push_back(each);
      }
    }
    for (const ICMSequence root : roots) {
      if (isValid(root)) drawOverlayOntoScreen(root);
    }
  });
}

// Somebody has drawn where the overlay lies, which would hide it.
void takeOverlayAway(ICMSequence root) {
  const ICMSequence last = lastStage(root);
  if (CallComponentCanDo(last->codec, ImageCodecMergeFloatingImageOntoWindowSelector) &&
      CallComponentCanDo(last->codec, ImageCodecRemoveFloatingImageSelector)) {
    ImageCodecMergeFloatingImageOntoWindow(last->codec, 0);
    ImageCodecRemoveFloatingImage(last->codec, 0);
    endWatching(root->shared);
    return;
  }
  RemoveChannelBandWorld(last->parent);
  root->changes |= destinationChanged;
}

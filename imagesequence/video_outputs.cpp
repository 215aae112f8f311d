// Devices that show video, and the codecs that they prefer.
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "imagesequence/screen_access.h"
#include "kinemo/calls/video_output.h"
#include "kinemo/errors.h"
#include "movie/handles.h"

// A node of the manager's list, made on install and deleted on removal, both under
// videoOutputLock.
struct VideoOutput {
  VideoOutput* next;
  ComponentInstance output;
  std::uint32_t device;
  CGrafPtr port;
  ICMSequence sequence;

  // An output bound to a sequence serves that one alone, whatever its port; ports are compared
  // just when it has no sequence.
  bool serves(ICMSequence other) const { return sequence ? sequence == other : port == other->port; }
};

namespace {

// Takes over the handle: it becomes the kept list or is disposed of. An equal list sets no change
// flag, so no codec has to be chosen again, and the kept handle passed in once more is left alone.
void setCodecs(ICMSequence sequence, Handle codecs) {
  Handle& kept = sequence->shared->transferCodecs;
  if (codecs == kept || EqualHandles_priv(codecs, kept)) {
    if (codecs && codecs != kept) QRMemDisposeHandle(codecs);
    return;
  }
  if (Handle old = std::exchange(kept, codecs)) QRMemDisposeHandle(old);
  sequence->changes |= mustChooseCodec;
}

void ask(const VideoOutput& output, ICMSequence sequence) {
  Handle codecs = nullptr;
  std::uint32_t count = 0;
  const ComponentResult result = KMVideoOutputGetVideoOutputTransferCodecList(output.output, sequence->port,
                                                                              sequence, &codecs, 0, &count);
  // An error clears the list from an earlier answer instead of leaving it in force.
  setCodecs(sequence, result == noErr ? codecs : nullptr);
}

template <typename Function>
void forEachServed(const VideoOutput& output, Function function) {
  const CodecManager& manager = *InitCodecManager();
  // The install and remove calls already hold videoOutputLock here, so the order is that lock
  // first, sequenceLock second; the reverse elsewhere could deadlock.
  const MutexHold hold(manager.sequenceLock);
  for (ICMSequence sequence = manager.firstSequence; sequence; sequence = sequence->next) {
    if (!sequence->parent && sequence->kind == decompressionSequence && output.serves(sequence)) {
      function(sequence);
    }
  }
}

void dropCodecs(const VideoOutput& output) {
  forEachServed(output, [](ICMSequence sequence) { setCodecs(sequence, nullptr); });
}

}  // namespace

void askVideoOutputs(ICMSequence sequence) {
  const CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.videoOutputLock);
  // If one output matches by sequence and another by port, both are asked and the later in the
  // list wins, since each answer replaces the last.
  for (const VideoOutput* output = manager.videoOutputs; output; output = output->next) {
    if (output->serves(sequence)) ask(*output, sequence);
  }
}

OSErr ICMInstallVideoOutput(ComponentInstance instance, std::uint32_t device, CGrafPtr port,
                            ICMSequence sequence) {
  constexpr OSErr isTaken = -2090;
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.videoOutputLock);
  VideoOutput* output = nullptr;
  // The walk goes on after the instance is found, so a clash with a later output is still noticed
  // before anything changes. Zero and null claim nothing.
  for (VideoOutput* other = manager.videoOutputs; other; other = other->next) {
    if (other->output == instance) {
      output = other;
    } else if ((device && other->device == device) || (port && other->port == port) ||
               (sequence && other->sequence == sequence)) {
      return isTaken;
    }
  }
  if (output) {
    // Must come before the fields change: serves() has to find the sequences of the old port.
    dropCodecs(*output);
  } else {
    output = new (std::nothrow) VideoOutput{manager.videoOutputs, instance, 0, nullptr, nullptr};
    if (!output) return memFullErr;
    manager.videoOutputs = output;
  }
  output->device = device;
  output->port = port;
  output->sequence = sequence;
  forEachServed(*output, [&](ICMSequence served) { ask(*output, served); });
  return noErr;
}

OSErr ICMRemoveVideoOutput(ComponentInstance instance) {
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.videoOutputLock);
  VideoOutput** link = &manager.videoOutputs;
  while (*link && (*link)->output != instance) link = &(*link)->next;
  VideoOutput* output = *link;
  if (!output) return noErr;
  *link = output->next;
  // Already unlinked but not yet deleted, because the walk reads its port and sequence.
  dropCodecs(*output);
  delete output;
  return noErr;
}

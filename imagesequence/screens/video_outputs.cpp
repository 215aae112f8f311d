// Devices that show video, and the codecs that they prefer.
#include <new>
#include <utility>
#include <vector>

#include "foundation/mutexes.h"
#include "host/errors.h"
#include "imagesequence/screens/screen_access.h"
#include "kinemo/calls/video_output.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "movie/handles.h"

// A link in the manager's list, newest first, which videoOutputLock guards. Installing keeps
// device, port and sequence each to one output, where they are given.
struct VideoOutput {
  VideoOutput* next;
  ComponentInstance output;
  std::uint32_t device;
  CGrafPtr port;
  ICMSequence sequence;

  // A named sequence outweighs the port: an output with both serves that sequence alone, and no
  // others that draw to the port.
  bool serves(ICMSequence other) const { return sequence ? sequence == other : port == other->port; }
};

namespace {

// Takes over the handle. NULL stands for no preference. Only a list that differs makes the next
// frame choose its codecs anew.
void setCodecs(ICMSequence sequence, Handle codecs) {
  Handle& kept = sequence->shared->transferCodecs;
  if (codecs == kept || EqualHandles_priv(codecs, kept)) {
    // An equal list in another handle is surplus and goes; the kept handle itself must stay.
    if (codecs && codecs != kept) QRMemDisposeHandle(codecs);
    return;
  }
  if (Handle old = std::exchange(kept, codecs)) QRMemDisposeHandle(old);
  sequence->changes |= mustChooseCodec;
}

// Under no lock: the component may do what it likes, and also end the sequence.
void ask(ComponentInstance output, ICMSequence sequence) {
  if (!isValid(sequence)) return;
  Handle codecs = nullptr;
  std::uint32_t count = 0;
  const ComponentResult result =
      KMVideoOutputGetVideoOutputTransferCodecList(output, sequence->port, sequence, &codecs, 0, &count);
  // The sequence may have ended during the call. Then nobody is left to own the list, and it is
  // disposed of here. A failed answer clears the preference from before.
  if (isValid(sequence)) {
    setCodecs(sequence, result == noErr ? codecs : nullptr);
  } else if (result == noErr && codecs) {
    QRMemDisposeHandle(codecs);
  }
}

// Goes through first stages only, since the list belongs to the shared record. The function runs
// under sequenceLock, and callers already hold videoOutputLock, so the locks are taken in that
// order.
template <typename Function>
void forEachServed(const VideoOutput& output, Function function) {
  const CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  for (ICMSequence sequence = manager.firstSequence; sequence; sequence = sequence->next) {
    if (!sequence->parent && sequence->kind == decompressionSequence && output.serves(sequence)) {
      function(sequence);
    }
  }
}

// Finds the sequences by what the output serves now, so it has to run before its fields change or
// it is deleted.
void dropCodecs(const VideoOutput& output) {
  forEachServed(output, [](ICMSequence sequence) { setCodecs(sequence, nullptr); });
}

}  // namespace

void askVideoOutputs(ICMSequence sequence) {
  withoutExceptions([&] {
    std::vector<ComponentInstance> outputs;
    {
      const CodecManager& manager = *InitCodecManager();
      const MutexHold hold(manager.videoOutputLock);
      for (const VideoOutput* output = manager.videoOutputs; output; output = output->next) {
        if (output->serves(sequence)) outputs.push_back(output->output);
      }
    }
    // The instances were copied so that no lock is held here. If one output serves the port and
    // another the sequence, the later answer replaces the earlier one.
    for (const ComponentInstance output : outputs) ask(output, sequence);
  });
}

OSErr ICMInstallVideoOutput(ComponentInstance instance, std::uint32_t device, CGrafPtr port,
                            ICMSequence sequence) {
  return withoutExceptions([&]() -> OSErr {
    CodecManager& manager = *InitCodecManager();
    MutexHold hold(manager.videoOutputLock);
    VideoOutput* output = nullptr;
    for (VideoOutput* other = manager.videoOutputs; other; other = other->next) {
      // An instance that is already listed is moved, not added twice. If A has port P, installing
      // B for P gives videoOutputTaken, while A may go on to port Q. Zero and NULL never clash.
      if (other->output == instance) {
        output = other;
      } else if ((device && other->device == device) || (port && other->port == port) ||
                 (sequence && other->sequence == sequence)) {
        return videoOutputTaken;
      }
    }
    if (output) {
      dropCodecs(*output);
    } else {
      output = new (std::nothrow) VideoOutput{manager.videoOutputs, instance, 0, nullptr, nullptr};
      if (!output) return memFullErr;
      manager.videoOutputs = output;
    }
    output->device = device;
    output->port = port;
    output->sequence = sequence;
    std::vector<ICMSequence> all;
    forEachServed(*output, [&](ICMSequence served) { all.push_back(served); });
    // Outputs are asked without the lock, as they may call back into this code. A sequence that
    // ends meanwhile is caught by isValid() in ask().
    hold.release();
    for (const ICMSequence served : all) ask(instance, served);
    return noErr;
  });
}

OSErr ICMRemoveVideoOutput(ComponentInstance instance) {
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.videoOutputLock);
  // Pointing at the link instead of the record lets the first output be unlinked like any other.
  // An unknown instance is no error.
  VideoOutput** link = &manager.videoOutputs;
  while (*link && (*link)->output != instance) link = &(*link)->next;
  VideoOutput* output = *link;
  if (!output) return noErr;
  *link = output->next;
  dropCodecs(*output);
  delete output;
  return noErr;
}

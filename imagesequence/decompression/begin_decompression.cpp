// Beginning decompression sequences.
#include <memory>

#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "host/grevel/regions.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/image_descriptions.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/trace.h"
#include "kinemo/errors.h"
#include "update/missing_software.h"

namespace {

// Ends the transcoder when make() returns early, whether the converted description is of no use or
// newChannel() gives nothing. Once the sequence has taken it over, the owner is empty and this is
// not called.
struct EndsTranscoder {
  void operator()(ImageTranscodeSequence sequence) const { ImageTranscodeSequenceEnd(sequence); }
};
using OwnedTranscoder = std::unique_ptr<std::remove_pointer_t<ImageTranscodeSequence>, EndsTranscoder>;

// A sequence that is only half made is removed on every early return. release() at the end hands
// it to the caller, who has to end it from then on.
struct EndsSequence {
  void operator()(ICMSequence sequence) const {
    dropError("the first error is told", RemoveChannel(sequence));
  }
};
using OwnedSequence = std::unique_ptr<ICMSequenceRecord, EndsSequence>;

// Only a codec value above zero, read as a signed number, counts as a certain component, and it is
// not asked here whether it can read the image. Null and negative values need a decompressor that
// fits the description.
bool hasDecompressor(const DecompressionStart& start) {
  return Word(start.codec).to<std::intptr_t>() > 0 || isAnyDecompressorAvailable(start.description);
}

// The answer of the report is dropped, so it cannot replace the error that beginTranscoding()
// returns.
void reportMissing(ImageDescriptionHandle description) {
  const ComponentDescription missing{'imdc', (*description)->codec, 0, 0, 0};
  dropError("whoever wants the image hears that there is no codec",
            KMReportMissingSoftware_priv(0, &missing, 0, 0));
}

// When nobody reads such images, something may turn them into others. `converted` is then what to begin with.
OSErr beginTranscoding(const DecompressionStart& start, OwnedTranscoder& transcoder, OwnedHandle& converted) {
  // Null at first, so that the owners below hold nothing if the call fails before it sets them.
  ImageTranscodeSequence begun = nullptr;
  ImageDescriptionHandle result = nullptr;
  const OSErr error =
      ImageTranscodeSequenceBegin(&begun, start.description, 0, &result, start.data, start.dataSize);
  // Both owners take over before the error is looked at, so that whatever was handed out is
  // released on the failing paths too.
  transcoder.reset(begun);
  converted.reset(reinterpret_cast<Handle>(result));
  // A transcoder that works is not enough: its result must have a decompressor as well. Otherwise
  // the original description is the one reported as missing.
  if (error == noErr && result && isAnyDecompressorAvailable(result)) return noErr;
  reportMissing(start.description);
  // A useless result and a missing transcoder both become noCodec. Other errors pass unchanged.
  return error == noErr || error == noHandlerFound ? noCodec : error;
}

// The call puts the handle of the copy in place of the one it is given, hence the local variable:
// `from` stays the caller's.
OSErr copyDescription(ImageDescriptionHandle from, ImageDescriptionHandle* copy) {
  auto handle = reinterpret_cast<Handle>(from);
  const OSErr error = QRMemHandToHand(&handle);
  *copy = error == noErr ? reinterpret_cast<ImageDescriptionHandle>(handle) : nullptr;
  return error;
}

// For a further stage of a codec chain. One below a parent of depth 0 gets depth 1. isPreparing
// stays set until Decompression::prepare() has the chain ready and clears it for each stage.
void inherit(ICMSequence sequence, ICMSequence parent) {
  sequence->depthInChain = static_cast<std::uint8_t>(parent->depthInChain + 1);
  sequence->changes |= matteChanged;
  sequence->isPreparing = true;
  sequence->parent = parent;
}

// Only a sequence without a parent is tried on the devices. A further stage just gets the region
// it works in: the mask, or else its whole destination.
OSErr prepare(ICMSequence sequence, const DecompressionStart& start, OSErr* prepared) {
  if (!sequence->parent) {
    SequenceAction action{};
    const OSErr error =
        ICMDeviceLoop(&action, beginDecompression, sequence, start.mask, sequence->destinationRect,
                      sequence->destination, start.data, opensClip | matchesPortColors);
    // The result of the devices goes out here alone. The sequence exists even if no codec could be
    // prepared yet, and a later frame tries again.
    if (prepared) *prepared = error;
    askVideoOutputs(sequence);
    return noErr;
  }
  sequence->screens.workRgn = NewRgn();
  if (!sequence->screens.workRgn) return memFullErr;
  if (start.mask) {
    CopyRgn(start.mask, sequence->screens.workRgn);
  } else {
    RectRgn(sequence->screens.workRgn, &sequence->destinationRect);
  }
  return noErr;
}

// Everything but the look at the codecs. The sequence's port is the current one afterwards.
OSErr make(DecompressionStart& start, ICMSequence parent, SessionDestination* destination,
           OwnedSequence& sequence) {
  // Both have to outlive the copying of the description below, since start.description may point
  // at what `converted` owns.
  OwnedTranscoder transcoder;
  OwnedHandle converted;
  if (!hasDecompressor(start)) {
    if (const OSErr error = beginTranscoding(start, transcoder, converted)) return error;
    // From now on the data comes from the transcoder.
    start.description = reinterpret_cast<ImageDescriptionHandle>(Handle{converted});
    // The data given was in the old format. With a size of 0, the sequence's dataSize is not set
    // below either.
    start.data = nullptr;
    start.dataSize = 0;
  }

  sequence.reset(newChannel());
  if (!sequence) return memFullErr;
  const ImageDescription& image = **start.description;
  sequence->codecType = sequence->typeName = image.codec;
  sequence->kind = decompressionSequence;
  sequence->depth = image.depth;
  trace(TraceEvent::created, sequence.get());
  if (parent) trace(TraceEvent::linked, parent, sequence.get());
  sequence->session = destination;
  sequence->transcoder = transcoder.release();
  // Without a port the current one is used: GetGWorld reads back whatever is set now. A device
  // that was given comes before the current one.
  if (start.port) SetGWorld(start.port, start.device);
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  sequence->port = port;
  sequence->device = start.device ? start.device : device;
  sequence->destination = GetPortPixMap(port);
  sequence->flags = start.flags;
  sequence->mode = start.mode;
  // The sequence needs a copy of its own, because `converted` is disposed of when this function
  // returns.
  if (const OSErr error = copyDescription(start.description, &sequence->description)) return error;

  if (parent) inherit(sequence.get(), parent);
  sequence->accuracy = start.accuracy;
  sequence->wantedCodec = start.codec;
  sequence->mask = start.mask;
  // Starts with the whole image and is cut to the part wanted. For an image 320 wide, a source
  // from 300 to 400 leaves 300 to 320.
  sequence->sourceRect = boundsOf(**sequence->description);
  if (start.source) SectRect(start.source, &sequence->sourceRect, &sequence->sourceRect);
  if (const OSErr error = SetDSequenceMatrix(sequence.get(), start.matrix)) return error;

  if (start.dataSize != 0) sequence->dataSize = start.dataSize;
  // The call above was skipped if only a device was given. Here the chosen port and device are set
  // together in any case.
  SetGWorld(sequence->port, sequence->device);
  return noErr;
}

}  // namespace

OSErr DecompressSequenceBeginPrivate(ICMSequence* sequence, const DecompressionStart& start,
                                     ICMSequence parent, OSErr* prepared) {
  return DecompressSequenceBeginPrivate2(sequence, start, parent, prepared, nullptr);
}

OSErr DecompressSequenceBeginPrivate2(ICMSequence* out, const DecompressionStart& wanted, ICMSequence parent,
                                      OSErr* prepared, SessionDestination* destination) {
  InitCodecManager();
  if (prepared) *prepared = noErr;
  // Nothing is written to `out` before these checks are passed, so a paramErr from here leaves it
  // as it was. Any later error leaves it null.
  if (!isImageDescription(wanted.description) || !out) return paramErr;
  if (wanted.port && !IsValidPort(wanted.port)) return paramErr;
  *out = nullptr;
  // Stands before the sequence so that it is destroyed after it: an unfinished sequence is removed
  // first, and the caller's port comes back last.
  const SavedWorld before;
  // A copy, because make() puts in another description and no data when a transcoder is needed.
  // prepare() then sees those.
  DecompressionStart start = wanted;
  OwnedSequence sequence;
  if (const OSErr error = make(start, parent, destination, sequence)) return error;
  // A cancellation left over on this thread would make Decompression::prepare() return
  // codecAborted for the first frame.
  if (CodecThreadState* thread = ICMGetPerThreadStorage()) thread->isCancelled = false;
  if (const OSErr error = prepare(sequence.get(), start, prepared)) return error;
  *out = sequence.release();
  return noErr;
}

// Leaves out prepare(), so no device is looked at and no codec is tried. The description, the port
// and `out` are not checked either: the caller has to pass valid ones.
OSErr beginSingleDecompression(ICMSequence* out, const DecompressionStart& wanted) {
  const SavedWorld before;
  DecompressionStart start = wanted;
  OwnedSequence sequence;
  const OSErr error = make(start, nullptr, nullptr, sequence);
  *out = error == noErr ? sequence.release() : nullptr;
  return error;
}

OSErr DecompressSequenceBeginS(ICMSequence* sequence, ImageDescriptionHandle description, const void* data,
                               std::int32_t dataSize, CGrafPtr port, GDHandle device, const Rect* source,
                               const MatrixRecord* matrix, std::int16_t mode, RgnHandle mask,
                               std::uint16_t flags, std::uint32_t accuracy, Component codec) {
  InitCodecManager();
  // With no place for the preparation's result, success means only that the sequence exists, not
  // that a codec can draw it.
  return DecompressSequenceBeginPrivate(
      sequence,
      {description, data, dataSize, port, device, source, matrix, mode, mask, flags, accuracy, codec},
      nullptr, nullptr);
}

OSErr DecompressSequenceBegin(ICMSequence* sequence, ImageDescriptionHandle description, CGrafPtr port,
                              GDHandle device, const Rect* source, const MatrixRecord* matrix,
                              std::int16_t mode, RgnHandle mask, std::uint16_t flags, std::uint32_t accuracy,
                              Component codec) {
  return DecompressSequenceBeginS(sequence, description, nullptr, 0, port, device, source, matrix, mode, mask,
                                  flags, accuracy, codec);
}

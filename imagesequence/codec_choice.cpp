// Which codec draws the frames of a sequence, and whether it draws them where they belong.
#include <array>
#include <utility>

#include "imagecodec/codec_lookup.h"
#include "imagecodec/extensions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/decompression.h"
#include "imagesequence/image_buffer.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// Zero and negative values name no particular codec. tryCodecs then searches, and passes the value
// on to FindCodecComponent.
bool isNamed(Component codec) { return Word(codec).to<std::intptr_t>() > 0; }

// The format in which the codec draws: the destination's if possible, else one that Grevel can copy. 0: none.
OSType chooseFormat(const CodecDecompressParams& answer, OSType destination) {
  // A codec that gives no list is taken to want only wantedPixelSize. The 0 behind it ends the
  // loop, as it does for a codec's own list.
  const std::array<Big<OSType>, 2> one{static_cast<OSType>(answer.capabilities->wantedPixelSize), 0};
  const Big<OSType>* formats = answer.wantedPixelFormats ? answer.wantedPixelFormats : one.data();
  OSType best = 0;
  for (; *formats != 0; ++formats) {
    const OSType format = *formats;
    // The answer is the destination's own code and not the one that is like it, since prepare
    // compares the two with ==. It wins even over a depth that came earlier in the list.
    if (areAlike(format, destination)) return destination;
    if (best == 0 && isDepth(format)) best = format;
  }
  return best;
}

// Mere moving needs no ability. Scaling alone is enough only for a matrix that neither mirrors nor
// turns the picture.
bool canTransform(ICMSequence sequence, std::uint32_t flags) {
  return sequence->matrixType <= translateMatrixType || flags & codecCanTransform ||
         (flags & codecCanScale && isCopiedUpright(sequence));
}

// Without the ability, the codec can only draw the whole image, so the source rectangle must be
// just that.
bool canExtract(ICMSequence sequence, std::uint32_t flags) {
  return flags & codecCanExtract || sequence->sourceRect == boundsOf(**sequence->description);
}

bool canDrawDirectly(ICMSequence sequence, const FrameWork& work, const CodecCapabilities& answer) {
  const std::uint32_t flags = answer.flags;
  const bool isPlain = sequence->mode == copyMode || sequence->mode == ditherMode;
  // A rectangular clip is content with either ability, any other needs codecCanMask.
  const bool canClip =
      !work.clip || flags & codecCanMask || (flags & codecCanMaskRect && IsRegionRectangular(work.clip));
  return canClip && canTransform(sequence, flags) && canExtract(sequence, flags) && !sequence->matte &&
         (isPlain || flags & codecCanTransferMode) && answer.extendWidth == 0 && answer.extendHeight == 0 &&
         !(flags & codecNeedsBuffer) && !(sequence->flags & (frameUpdatesNoScreen | frameUsesImageBuffer));
}

// Makes the buffer: of the whole image, or for a matrix that only the codec can do, of the destination.
OSErr prepareBuffer(ICMSequence sequence, const CodecCapabilities& answer, OSType format) {
  // chooseFormat may have returned the destination's own format, which need not be a depth; no
  // buffer is made for it.
  if (!isDepth(format)) return codecCannotDoIt;
  Rect bounds = sequence->destinationRect;
  if (isCopiedUpright(sequence)) {
    bounds = boundsOf(**sequence->description);
    // The codec may draw beyond the image, so the buffer must have room for that: a right edge of
    // 318 and an extendWidth of 2 give 320.
    bounds.right = static_cast<std::int16_t>(bounds.right + answer.extendWidth);
    bounds.bottom = static_cast<std::int16_t>(bounds.bottom + answer.extendHeight);
  } else if (!canTransform(sequence, answer.flags) || !canExtract(sequence, answer.flags)) {
    // Here targetOf hands the codec the real matrix and rectangles even though it draws into the
    // buffer, so the codec must manage both itself.
    return codecCannotDoIt;
  }
  return makeImageBuffer(sequence, format, bounds);
}

// Asks about the buffer if the sequence has one, else about the port, because targetOf decides by
// imageBuffer. The codec's answer lands in the sequence's capabilities, which the record points
// to.
OSErr ask(ICMSequence sequence, const FrameWork& work, OSType* format) {
  sequence->capabilities = {};
  CodecParameters parameters(sequence, work, targetOf(sequence, work));
  parameters.record.conditionFlags |= codecConditionAllNew;
  const auto error = static_cast<OSErr>(ImageCodecPreDecompress(sequence->codec, &parameters.record));
  *format = chooseFormat(parameters.record, formatOf(parameters.record.destination));
  return error;
}

// Asks the open codec how it would draw, and prepares for that.
OSErr prepare(ICMSequence sequence, const FrameWork& work) {
  const OSType wanted = formatOf(*work.pixels);
  OSType format = 0;
  // The buffer is set aside so that the first question is about drawing straight to the port. It
  // is put back before the error is looked at, or it would be lost to the sequence.
  const GWorldPtr buffer = std::exchange(sequence->imageBuffer, nullptr);
  OSErr error = ask(sequence, work, &format);
  sequence->imageBuffer = buffer;
  if (error != noErr) return error;
  if (format == wanted && canDrawDirectly(sequence, work, sequence->capabilities)) {
    if (buffer) RemoveChannelBandWorld(sequence);
    return noErr;
  }
  if (format == 0) return codecCannotDoIt;
  const CodecCapabilities answer = sequence->capabilities;
  error = prepareBuffer(sequence, answer, format);
  // Asked again, now with the buffer as the target, so that the capabilities left in the sequence
  // belong to the way it will really draw.
  if (error == noErr) error = ask(sequence, work, &format);
  // Faced with the buffer, the codec may want another format than before. The buffer is not made a
  // second time; the codec counts as unfit.
  if (error == noErr && format != formatOf(**GetPortPixMap(sequence->imageBuffer))) error = codecCannotDoIt;
  return error;
}

void close(ICMSequence sequence) {
  if (!sequence->codec) return;
  // The memory goes while the codec is still open, for it is the codec that takes it back.
  disposeCodecMemory(sequence, true);
  // An instance that OpenCodecComponent did not open for this sequence is left open.
  if (std::exchange(sequence->codecIsOurs, false)) CloseComponent(sequence->codec);
  sequence->codec = nullptr;
  sequence->codecComponent = nullptr;
}

OSErr open(ICMSequence sequence, Component codec) {
  // Keeps the instance if the same component is tried again, for example by chooseCodec after
  // openFirstCodec.
  if (sequence->codec && sequence->codecComponent == codec) return noErr;
  close(sequence);
  OSErr error;
  bool isOpened;
  sequence->codec = OpenCodecComponent(codec, sequence->codecType, false, installedCodecs, &error, &isOpened);
  if (!sequence->codec) return error;
  sequence->codecComponent = codec;
  sequence->codecIsOurs = isOpened;
  // Each newly opened instance has to be told, since the time base was set on the sequence and not
  // on it.
  if (sequence->timeBase) ImageCodecSetTimeBase(sequence->codec, sequence->timeBase);
  return noErr;
}

// Calls with each codec that may be tried, the best first, until one answers 0. One that has failed comes
// last: there may be no other.
template <typename Try>
OSErr tryCodecs(ICMSequence sequence, Try attempt) {
  // A named codec is the only one tried, even if it has failed before, and its own error is
  // returned.
  if (isNamed(sequence->wantedCodec)) return attempt(sequence->wantedCodec);
  OSErr result = noCodec;
  const Component failed = sequence->failedCodec;
  const auto succeeds = [&](Component codec) {
    const OSErr error = attempt(codec);
    // What keeps all codecs from working is worth telling.
    if (error == componentNotThreadSafeErr || error == memFullErr) result = error;
    return error == noErr;
  };
  for (Handle preferred : {sequence->shared->preferredCodecs, sequence->shared->transferCodecs}) {
    const Size count = preferred ? QRMemGetHandleSize(preferred) / Size{sizeof(Component)} : 0;
    for (Size i = 0; i < count; ++i) {
      // The handle is followed anew in each round, as its block can move while a codec is tried.
      const Component codec = reinterpret_cast<const Component*>(*preferred)[i];
      ComponentDescription description;
      // The lists may hold codecs for other types or components that are gone; these are passed
      // over without an attempt.
      if (codec != failed && GetComponentInfo(codec, &description, nullptr) == noErr &&
          description.type == 'imdc' && description.subtype == sequence->codecType && succeeds(codec)) {
        return noErr;
      }
    }
  }
  const auto tryType = [&](OSType type) {
    // The value that names no codec still guides this first pick. The loop below then tries the
    // others and leaves out the pick, so that it isn't tried twice.
    const Component best = FindCodecComponent(sequence->wantedCodec, type, false, installedCodecs);
    if (best && best != failed && succeeds(best)) return true;
    Component codec = nullptr;
    while ((codec = FindNextCodecComponent(codec, type, false, installedCodecs))) {
      if (codec != best && codec != failed && succeeds(codec)) return true;
    }
    return false;
  };
  if (tryType(sequence->codecType)) return noErr;
  // Only when no codec for the sequence's own type works do the types in 'subs' extensions get a
  // turn, in their order. Data too short for a type is skipped.
  for (ExtensionWalk walk(sequence->description); walk.next();) {
    if (walk.type() != 'subs' || walk.data().size() < sizeof(OSType)) continue;
    if (tryType(*reinterpret_cast<const Big<OSType>*>(walk.data().data()))) return noErr;
  }
  // `result` is read after this last attempt, so a lack of memory met here is still reported.
  return failed && succeeds(failed) ? noErr : result;
}

}  // namespace

OSErr chooseCodec(ICMSequence sequence, const FrameWork& work) {
  const bool goesOn = sequence->codec && !(sequence->changes & mustChooseCodec) &&
                      sequence->codecComponent != sequence->failedCodec;
  // If the present codec can no longer do it, the error is dropped and the search begins.
  if (goesOn && prepare(sequence, work) == noErr) return noErr;
  const OSErr error = tryCodecs(sequence, [&](Component codec) {
    const OSErr notOpened = open(sequence, codec);
    return notOpened ? notOpened : prepare(sequence, work);
  });
  // The last codec tried may still be open although it cannot draw the frame.
  if (error != noErr) close(sequence);
  return error;
}

// Takes the first codec that opens, without asking whether it can draw; that is left to
// chooseCodec.
OSErr openFirstCodec(ICMSequence sequence) {
  return tryCodecs(sequence, [&](Component codec) { return open(sequence, codec); });
}

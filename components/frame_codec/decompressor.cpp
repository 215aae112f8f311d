#include <algorithm>
#include <cstring>

#include "codec.h"
#include "coding.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "shared/whole_call.h"
#include "waiting_frames.h"

namespace {

struct Decompressor {
  References references;
  WaitingFrames waiting;
};

OSErr openInstance(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Decompressor);
  return noErr;
}
OSErr closeInstance(Decompressor* self, ComponentInstance) {
  delete self;
  return noErr;
}

OSErr prepare(Word, CodecDecompressParams* parameters) {
  std::uint32_t flags = codecCompletesItself;
  // On the screen somebody would have to look after the cursor and the clip.
  if (parameters->conditionFlags & codecConditionImageBuffer) flags |= codecKeepsFrames;
  *parameters->capabilities = {
      .flags = flags, .wantedPixelSize = 32, .bandMinimum = INT16_MAX, .moreFlags = codecReordersFrames};
  return noErr;
}

OSErr decode(Decompressor& self, const CodecDecompressParams& parameters, Picture* picture) {
  const ImageDescription& image = **parameters.description;
  const std::int64_t size = parameters.dataSize > 0 ? parameters.dataSize : +image.dataSize;
  FrameHead head;
  if (size < std::int64_t{sizeof head}) return damagedFrame;
  std::memcpy(&head, parameters.data, sizeof head);
  if (head.mark != frameMark || head.version < oldestVersion || head.version > formatVersion ||
      head.width != image.width || head.height != image.height || head.shift > mostShift ||
      head.length > size - std::int64_t{sizeof head} ||
      !self.references.serve(head.kind, head.width, head.height)) {
    return damagedFrame;
  }
  *picture = {head.width, head.height, {}};
  picture->bytes.resize(picture->rowBytes() * head.height);
  if (!decodePicture({parameters.data + sizeof head, head.length}, head.version, head.kind, self.references,
                     head.shift, picture)) {
    return damagedFrame;
  }
  return noErr;
}

OSErr copyToDestination(const Picture& picture, const CodecDecompressParams& parameters) {
  const PixMap& pixels = parameters.destination;
  Rect rect = parameters.destinationRect, inside;
  rect.right = static_cast<std::int16_t>(std::min(rect.left + picture.width, INT16_MAX));
  rect.bottom = static_cast<std::int16_t>(std::min(rect.top + picture.height, INT16_MAX));
  if (pixels.pixelSize != 32 || !SectRect(&rect, &pixels.bounds, &inside) || !(inside == rect)) {
    return codecCannotDoIt;
  }
  const std::ptrdiff_t rowBytes = KMGetPixMapPtrRowBytes(&pixels);
  char* row =
      pixels.baseAddr + (rect.top - pixels.bounds.top) * rowBytes + (rect.left - pixels.bounds.left) * 4;
  for (int v = 0; v < picture.height; ++v, row += rowBytes) {
    std::memcpy(row, picture.bytes.data() + static_cast<std::size_t>(v) * picture.rowBytes(),
                picture.rowBytes());
  }
  return noErr;
}

OSErr draw(Decompressor* self, CodecDecompressParams* parameters) {
  return withoutExceptions([&]() -> OSErr {
    // One that is not displayed has nothing to wait for.
    const bool waits = parameters->time && !(parameters->time->flags & frameIsNotDisplayed);
    WaitingFrames::List waiting;
    if (waits) {
      if (const OSErr error = self->waiting.prepare(*parameters, &waiting)) return error;
    }
    Picture picture;
    OSErr error = decode(*self, *parameters, &picture);
    if (error == noErr) error = copyToDestination(picture, *parameters);
    if (error != noErr) return error;
    FrameHead head;
    std::memcpy(&head, parameters->data, sizeof head);
    self->references.take(std::move(picture), head.kind);
    if (waits) {
      self->waiting.add(std::move(waiting));
    } else if (parameters->completion.procedure) {
      ICMDecompressCompleteS(parameters->sequence, noErr, sourceIsDone | destinationIsDone | frameWasDecoded,
                             &parameters->completion);
    }
    return noErr;
  });
}

OSErr flush(Decompressor* self) {
  self->waiting.drop();
  return noErr;
}

}  // namespace

std::span<const ComponentOperation> decompressorOperations() {
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<openInstance>},
      {closeComponentSelector, receiveCall<closeInstance>},
      {ImageCodecGetCodecInfoSelector, receiveWhole<describeCodec>},
      {ImageCodecPreDecompressSelector, receiveWhole<prepare>},
      {ImageCodecBandDecompressSelector, receiveWhole<draw>},
      {ImageCodecFlushSelector, receiveCall<flush>},
  };
  return operations;
}

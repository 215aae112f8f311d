/*
 * Decodes frames into 32-bit pixel maps and tells the client when each is done. For each frame,
 * draw() gets the data, whole or in pieces, has decode() check the head and make the picture from
 * the references, and copies it to the destination. Only then does the picture become a reference
 * itself, so a frame that fails leaves the references as they were. Frames must come in coding
 * order, since later ones are predicted from those before. A frame with a display time is handed
 * to the waiting frames, while others are reported complete at once.
 */
#include <algorithm>
#include <cstring>

#include "codec.h"
#include "coding.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "shared/storage.h"
#include "shared/whole_call.h"
#include "waiting_frames.h"

namespace {

struct Decompressor {
  References references;
  // A picture that is no longer a reference; its memory serves the next frame.
  Picture spare;
  WaitingFrames waiting;
};

OSErr prepareToDecompress(Word, CodecDecompressParams* parameters) {
  // The codec reports completion by itself, as draw() does at its end.
  std::uint32_t flags = codecCompletesItself, moreFlags = 0;
  // Only a buffer lets a picture wait until it is to be shown. On the screen it would be seen at once, and
  // somebody would have to look after the cursor and the clip.
  if (parameters->conditionFlags & codecConditionImageBuffer) {
    flags |= codecKeepsFrames;
    moreFlags |= codecReordersFrames;
  }
  *parameters->capabilities = {
      .flags = flags, .wantedPixelSize = 32, .bandMinimum = INT16_MAX, .moreFlags = moreFlags};
  return noErr;
}

// Data that the client loads in pieces.
class LoadedData {
 public:
  LoadedData(const char* data, const ICMDataProcRecord& loading) : at_(data), loading_(loading) {}
  // Loads 10000 bytes as 4096, 4096 and 1808. After a failure the pieces loaded so far stay in the
  // string.
  OSErr append(std::size_t size, std::string* to) {
    constexpr std::size_t piece = 4096;  // what every client's buffer holds
    while (size > 0) {
      const std::size_t count = std::min(size, piece);
      // The procedure gets the address of the pointer and may point it to a buffer of its own, so
      // at_ must be read after the call.
      if (loading_.procedure(&at_, count, loading_.refCon) != noErr) return noFrameData;
      to->append(at_, count);
      at_ += count;
      size -= count;
    }
    return noErr;
  }

 private:
  const char* at_;
  ICMDataProcRecord loading_;
};

// The string must be empty at first, as the head is read from its beginning. The head is loaded
// alone because it says how much follows.
OSErr loadFrame(const CodecDecompressParams& parameters, std::string* frame) {
  const ImageDescription& image = **parameters.description;
  LoadedData data(parameters.data, parameters.dataProc);
  FrameHead head;
  if (const OSErr error = data.append(sizeof head, frame)) return error;
  std::memcpy(&head, frame->data(), sizeof head);
  // Checked before the rest is loaded, so that a damaged length cannot ask for more than a picture
  // of this size could need.
  if (head.mark != frameMark || head.length > longestCode(image.width, image.height)) return damagedFrame;
  return data.append(head.length, frame);
}

// A size of 0 means that it is not known, and the head is read regardless; 1 to 19 bytes cannot
// hold a head. The answer includes the head.
OSErr getSize(Word, ImageDescriptionHandle, const char* data, std::int32_t dataSize,
              const ICMDataProcRecord* loading, std::int32_t* size) {
  if (!data || !size) return paramErr;
  std::string start;
  FrameHead head;
  if (loading && loading->procedure) {
    if (const OSErr error = LoadedData(data, *loading).append(sizeof head, &start)) return error;
    // start is declared outside this block so that the bytes live until they are copied below.
    data = start.data();
  } else if (dataSize > 0 && dataSize < std::int32_t{sizeof head}) {
    return damagedFrame;
  }
  std::memcpy(&head, data, sizeof head);
  // Leaves room for the 20 bytes of the head, so the sum below stays within 32 bits.
  if (head.mark != frameMark || head.length > INT32_MAX - sizeof head) return damagedFrame;
  *size = static_cast<std::int32_t>(sizeof head + head.length);
  return noErr;
}

OSErr decode(Decompressor& self, const ImageDescription& image, std::string_view data, Picture* picture,
             std::uint16_t* kind) {
  FrameHead head;
  // This must come first: the subtraction in the check of the length below would wrap with less
  // data.
  if (data.size() < sizeof head) return damagedFrame;
  std::memcpy(&head, data.data(), sizeof head);
  // The head must agree with the description, and the references must have what this kind needs.
  // Bytes beyond the stated length are allowed and ignored.
  if (head.mark != frameMark || head.version < oldestVersion || head.version > formatVersion ||
      head.width != image.width || head.height != image.height || head.shift > mostShift ||
      head.length > data.size() - sizeof head || !self.references.serve(head.kind, head.width, head.height)) {
    return damagedFrame;
  }
  picture->width = head.width;
  picture->height = head.height;
  picture->bytes.resize(picture->rowBytes() * head.height);
  if (!decodePicture(data.substr(sizeof head, head.length), head.version, head.kind, self.references,
                     head.shift, picture)) {
    return damagedFrame;
  }
  *kind = head.kind;
  return noErr;
}

OSErr copyToDestination(const Picture& picture, const CodecDecompressParams& parameters) {
  const PixMap& pixels = parameters.destination;
  Rect rect = parameters.destinationRect, inside;
  rect.right = static_cast<std::int16_t>(std::min(rect.left + picture.width, INT16_MAX));
  rect.bottom = static_cast<std::int16_t>(std::min(rect.top + picture.height, INT16_MAX));
  // A picture that reaches beyond the bounds is refused, not clipped, as the loop below copies
  // whole rows.
  if (pixels.pixelSize != 32 || !SectRect(&rect, &pixels.bounds, &inside) || !(inside == rect)) {
    return codecCannotDoIt;
  }
  const std::ptrdiff_t rowBytes = KMGetPixMapPtrRowBytes(&pixels);
  // The bounds need not start at 0. With bounds from (0, 0), top 10 and left 5 begin 10 rows and
  // 20 bytes in.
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
      // Done before decoding, so that a failure here leaves the references untouched.
      if (const OSErr error = self->waiting.prepare(*parameters, &waiting)) return error;
    }
    const ImageDescription& image = **parameters->description;
    std::string_view data;
    std::string loaded;
    // Takes over the spare memory. After an error it is not given back, and the next frame
    // allocates its own.
    Picture picture = std::move(self->spare);
    std::uint16_t kind = 0;
    OSErr error = noErr;
    if (parameters->dataProc.procedure) {
      // data only points into loaded, which therefore lives as long as this call.
      error = loadFrame(*parameters, &loaded);
      data = loaded;
    } else {
      std::int32_t size = parameters->dataSize > 0 ? parameters->dataSize : +image.dataSize;
      // Where nobody else knows how long it is, the frame does.
      if (size <= 0) error = getSize({}, nullptr, parameters->data, 0, nullptr, &size);
      if (error == noErr) data = {parameters->data, static_cast<std::size_t>(size)};
    }
    if (error == noErr) error = decode(*self, image, data, &picture, &kind);
    if (error == noErr) error = copyToDestination(picture, *parameters);
    if (error != noErr) return error;
    // The picture is moved away here, so it must have been copied to the destination before.
    self->spare = self->references.take(std::move(picture), kind);
    if (waits) {
      self->waiting.add(std::move(waiting));
    } else if (parameters->completion.procedure) {
      // Nothing is left to wait for, so source, destination and decoding are reported done
      // together.
      ICMDecompressCompleteS(parameters->sequence, noErr, sourceIsDone | destinationIsDone | frameWasDecoded,
                             &parameters->completion);
    }
    return noErr;
  });
}

// Only the waiting frames go. The references stay, so a frame predicted from them can still
// follow.
OSErr flush(Decompressor* self) {
  self->waiting.drop();
  return noErr;
}

}  // namespace

std::span<const ComponentOperation> decompressorOperations() {
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<makeStorage<Decompressor>>},
      {closeComponentSelector, receiveCall<deleteStorage<Decompressor>>},
      {ImageCodecGetCodecInfoSelector, receiveWhole<describeCodec>},
      {ImageCodecPreDecompressSelector, receiveWhole<prepareToDecompress>},
      {ImageCodecBandDecompressSelector, receiveWhole<draw>},
      {ImageCodecGetCompressedImageSizeSelector, receiveCall<getSize>},
      {ImageCodecFlushSelector, receiveCall<flush>},
  };
  return operations;
}

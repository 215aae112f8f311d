/*
 * Runs sequences that turn compressed images of one codec type into another by means of a
 * transcoder component. Beginning one settles the target type, opens a transcoder and lets it make
 * the new image description, and then enters the record in `sequences`. The calls for frames and
 * for the end look the pointer up in that set before they touch it, so one that was never begun or
 * has already ended gives paramErr. A frame's data goes back through the sequence that made it,
 * before that sequence ends.
 */
#include "kinemo/transcoding.h"

#include <cstring>
#include <memory>
#include <utility>

#include "foundation/live_set.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "kinemo/calls/image_transcoder.h"
#include "kinemo/errors.h"

struct ImageTranscodeSequenceRecord : KeptRecord {
  OwnedInstance transcoder;
};

namespace {

constinit LiveSet<ImageTranscodeSequenceRecord> sequences;

struct LetsGo {
  void operator()(ImageTranscodeSequence sequence) const { letGo(sequence); }
};

// The type that a transcoder makes is named by its manufacturer.
Component nextTranscoder(Component previous, OSType from, OSType to) {
  const ComponentDescription wanted{'imtc', from, to, 0, 0};
  return FindNextComponent(previous, &wanted);
}

// `isOpened` tells whether this call opened the instance. Only then does `closed` own it; an
// instance that was open already is left alone.
bool canDecompress(OSType type) {
  bool isOpened;
  const ComponentInstance codec =
      OpenCodecComponent(anyCodec, type, false, installedCodecs, nullptr, &isOpened);
  const OwnedInstance closed(isOpened ? codec : nullptr);
  return codec != nullptr;
}

// The first type that one of the transcoders makes and that can be decompressed; 0 for none.
OSType chooseType(OSType from) {
  for (Component each = nextTranscoder(nullptr, from, 0); each; each = nextTranscoder(each, from, 0)) {
    ComponentDescription description;
    if (GetComponentInfo(each, &description, nullptr) == noErr && canDecompress(description.manufacturer)) {
      return description.manufacturer;
    }
  }
  return 0;
}

// The error tells two cases apart: noHandlerFound when no transcoder matches, handlerNotOpened
// when some match but none opens. One that fails does not stop the search.
OSErr open(OSType from, OSType to, OwnedInstance* transcoder) {
  OSErr error = noHandlerFound;
  for (Component each = nextTranscoder(nullptr, from, to); each; each = nextTranscoder(each, from, to)) {
    if (OpenAComponent(each, transcoder->out()) == noErr) return noErr;
    error = handlerNotOpened;
  }
  return error;
}

// A transcoder that copies the description leaves the old codec's name in it.
void correctName(const ImageDescription& old, ImageDescription& image) {
  CodecInfo info;
  if (std::memcmp(old.name, image.name, sizeof image.name) == 0 &&
      CachedGetCodecInfo(anyCodec, image.codec, false, &info) == noErr) {
    std::memcpy(image.name, info.typeName, sizeof image.name);
  }
}

}  // namespace

OSErr ImageTranscodeSequenceBegin(ImageTranscodeSequence* out, ImageDescriptionHandle description,
                                  OSType newType, ImageDescriptionHandle* newOne, const void* data,
                                  std::int32_t dataSize) {
  InitCodecManager();
  if (newOne) *newOne = nullptr;
  if (!out) return paramErr;
  *out = nullptr;
  if (!isImageDescription(description) || !newOne) return paramErr;
  const OSType type = (*description)->codec;
  if (newType == 0) newType = chooseType(type);
  if (newType == 0) return noHandlerFound;
  std::unique_ptr<ImageTranscodeSequenceRecord, LetsGo> sequence(makeRecord<ImageTranscodeSequenceRecord>());
  if (!sequence) return memFullErr;
  if (const OSErr error = open(type, newType, &sequence->transcoder)) return error;
  auto error = static_cast<OSErr>(
      ImageTranscoderBeginSequence(sequence->transcoder, description, newOne, data, dataSize));
  // Success without a description counts as a failure, since correctName dereferences it.
  if (error == noErr && !*newOne) error = paramErr;
  // Entered only once the transcoder has begun, so no failed sequence is ever found in the set.
  if (error == noErr && !sequences.add(sequence.get())) error = memFullErr;
  if (error != noErr) {
    // The transcoder is told to end even if its beginning failed. A description that it made is
    // disposed of and `*newOne` is NULL again; the record goes with `sequence`.
    ImageTranscoderEndSequence(sequence->transcoder);
    if (auto* made = std::exchange(*newOne, nullptr)) QRMemDisposeHandle(reinterpret_cast<Handle>(made));
    return error;
  }
  correctName(**description, ***newOne);
  *out = sequence.release();
  return noErr;
}

OSErr ImageTranscodeSequenceEnd(ImageTranscodeSequence sequence) {
  InitCodecManager();
  // Removal comes first: of two calls with the same sequence only one gets further, and the record
  // is let go once.
  if (!sequences.remove(sequence)) return paramErr;
  ImageTranscoderEndSequence(sequence->transcoder);
  letGo(sequence);
  return noErr;
}

OSErr ImageTranscodeFrame(ImageTranscodeSequence sequence, const void* data, std::int32_t dataSize,
                          void** newData, std::int32_t* newSize) {
  InitCodecManager();
  // `held` stays in scope until the transcoder has returned.
  const auto held = sequences.find(sequence);
  if (!held || !data || !newData) return paramErr;
  return static_cast<OSErr>(ImageTranscoderConvert(sequence->transcoder, data, dataSize, newData, newSize));
}

OSErr ImageTranscodeDisposeFrameData(ImageTranscodeSequence sequence, void* newData) {
  InitCodecManager();
  const auto held = sequences.find(sequence);
  if (!held || !newData) return paramErr;
  return static_cast<OSErr>(ImageTranscoderDisposeData(sequence->transcoder, newData));
}

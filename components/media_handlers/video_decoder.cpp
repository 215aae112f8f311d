#include "video_decoder.h"

#include <utility>

#include "host/errors.h"
#include "kinemo/handles.h"

OSErr VideoDecoder::begin(Handle description) {
  end();
  const auto image = reinterpret_cast<ImageDescriptionHandle>(description);
  const std::int16_t width = (*image)->width, height = (*image)->height;
  if (width <= 0 || height <= 0) return paramErr;
  if (const OSErr error = frame_.create(width, height)) return error;
  constexpr std::uint32_t usualQuality = 0x200;
  const OSErr error = DecompressSequenceBegin(&sequence_, image, frame_.world(), nullptr, nullptr, nullptr, 0,
                                              nullptr, 0, usualQuality, anyCodec);
  if (error != noErr) return error;
  Handle copy = description;
  if (QRMemHandToHand(&copy) == noErr) description_.reset(copy);
  return noErr;
}

void VideoDecoder::end() {
  if (sequence_) CDSequenceEnd(std::exchange(sequence_, nullptr));
  description_.reset();
  frame_.clear();
  last_ = 0;
}

OSErr VideoDecoder::decode(std::int64_t number, Handle description, Handle data) {
  if (!description_ || !EqualHandles(description_, description)) {
    if (const OSErr error = begin(description)) return error;
  }
  const HandleLock lock(data);
  last_ = 0;
  const OSErr error = DecompressSequenceFrameS(
      sequence_, *data, static_cast<std::int32_t>(QRMemGetHandleSize(data)), 0, nullptr, nullptr);
  if (error == noErr) last_ = number;
  return error;
}

OSErr VideoDecoder::copyTo(Picture* picture) const { return picture->copy(frame_); }

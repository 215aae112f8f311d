// Decompressing the frames of a video media.
#pragma once

#include <cstdint>

#include "host/memory.h"
#include "kinemo/image_sequences.h"
#include "picture.h"

class VideoDecoder {
 public:
  VideoDecoder() = default;
  ~VideoDecoder() { end(); }
  VideoDecoder(const VideoDecoder&) = delete;
  VideoDecoder& operator=(const VideoDecoder&) = delete;

  // Frames may build on those before them: after one sample comes the next, or one that stands for itself.
  OSErr decode(std::int64_t number, Handle description, Handle data);
  // The number of the last sample that was decompressed; 0 for none.
  std::int64_t last() const { return last_; }
  OSErr copyTo(Picture* picture) const;

 private:
  OSErr begin(Handle description);
  void end();

  OwnedHandle description_;
  Picture frame_;
  ICMSequence sequence_ = nullptr;
  std::int64_t last_ = 0;
};

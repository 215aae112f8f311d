// The image buffers of a chain that is being built.
#pragma once

#include <vector>

#include "imagesequence/chain/search.h"
#include "imagesequence/decompression/decompression.h"

// Changes buffers for as long as the chain may still be refused: unless they are accepted, the object puts
// back what was there, with its pixels. Frames of differences need them in the next chain.
class BufferChanges {
 public:
  explicit BufferChanges(const FrameWork& work) : work_(work) {}
  ~BufferChanges();
  BufferChanges(const BufferChanges&) = delete;
  BufferChanges& operator=(const BufferChanges&) = delete;

  // What the stage draws into. One that fits stays as it is.
  [[nodiscard]] OSErr make(ICMSequence stage, const ChainStage& step);
  void remove(ICMSequence stage);
  void accept(ICMSequence root);

 private:
  struct Buffer {
    ICMSequence stage;
    GWorldPtr world;
    bool isNew, isRaw;
    decltype(ICMSequenceRecord::ownPixels) ownPixels;
    Owned<VIPixelBufferRef> pixelBuffer;

    void exchange();
  };

  bool takeCodecs(ICMSequence stage, const ChainStage& step);

  const FrameWork& work_;
  std::vector<Buffer> before_;  // own memory only: that of codecs goes with them
};

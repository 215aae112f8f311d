// The picture in an offscreen world as a pixel buffer.
#pragma once

#include <utility>
#include <vector>

#include "host/grevel/worlds.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

// The buffer borrows memory of the world, or of a converted copy, and must not outlive this.
class WorldAsBuffer {
 public:
  WorldAsBuffer() = default;
  ~WorldAsBuffer() { icmReleaseVIPixelBufferWrappingGWorld(); }
  WorldAsBuffer(const WorldAsBuffer&) = delete;
  WorldAsBuffer& operator=(const WorldAsBuffer&) = delete;

  // An empty part stands for all of the world.
  [[nodiscard]] OSErr icmCreateVIPixelBufferWrappingGWorld(GWorldPtr world, const Rect& part);
  VIPixelBufferRef buffer() const { return buffer_; }

 private:
  void icmReleaseVIPixelBufferWrappingGWorld() {
    buffer_.reset();
    if (converted_) DisposeGWorld(std::exchange(converted_, nullptr));
  }

  Owned<VIPixelBufferRef> buffer_;
  GWorldPtr converted_ = nullptr;
};

// A '2vuy' buffer from that pool with the picture of a 'syv9' world.
[[nodiscard]] OSErr icmCreate2vuyVIPixelBufferFromsyv9GWorld(VIPixelBufferPoolRef pool, GWorldPtr world,
                                                             const Rect& part, std::vector<char>* scratch,
                                                             Owned<VIPixelBufferRef>* buffer);

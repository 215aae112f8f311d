// The way of a media's pictures into a visual context.
#pragma once

#include "kinemo/visual_contexts.h"
#include "picture.h"
#include "shared/image_pool.h"

class ContextOutput {
 public:
  ContextOutput() = default;
  ~ContextOutput() { connect(nullptr); }
  ContextOutput(const ContextOutput&) = delete;
  ContextOutput& operator=(const ContextOutput&) = delete;

  // NULL: the pictures are drawn again.
  OSErr connect(KMVisualContext context);
  KMVisualContext context() const { return context_; }
  // Whether a client there wants more than 8 bits of each colour.
  bool wantsDeepColors() const;

  // Shows a copy of the picture, which may have no pixels, from now on; opaque when its alpha values mean
  // nothing. The movie may be gone afterwards, and this with it.
  [[nodiscard]] OSErr show(const Picture& picture, bool isOpaque, const TimeRecord& time);

 private:
  [[nodiscard]] OSErr copy(const Picture& picture, bool isOpaque, VIPixelBufferRef* image);

  KMVisualContext context_ = nullptr;
  KMImageQueue queue_ = nullptr;
  ImagePool pool_;
};

// Compressing and decompressing one image at a time, inside the library.
#pragma once

#include "host/grevel/procedures.h"
#include "imagecodec/codec_lookup.h"
#include "kinemo/single_images.h"

// Compressors for images that were compressed before.
inline constexpr CodecFlags losesNothingMore{0x200000, 0x200000};

struct CompressedImage {
  ImageDescriptionHandle description;
  const void* data;
  std::int32_t bufferSize = 0;  // 0: the description's data size
  const ICMDataProcRecord* dataProc = nullptr;
};

// How an image is drawn. Rectangles and regions of NULL stand for everything.
struct ImageDrawing {
  const Rect* source = nullptr;
  const MatrixRecord* matrix = nullptr;
  std::int16_t mode = 0;
  RgnHandle mask = nullptr;
  PixMapHandle matte = nullptr;
  const Rect* matteRect = nullptr;
  std::uint32_t accuracy = 0x200;
  Component codec = anyCodec;
  const ICMProgressProcRecord* progress = nullptr;
  BitsProcedure bits = nullptr;  // the pixels go through it, and not to the port
};

// Decompresses into the pixels of the current port, also while it records a picture. An image of which
// nothing shows is no error.
[[nodiscard]] OSErr PrivateDecompressImage(const CompressedImage& image, const ImageDrawing& drawing);

// An open codec for as long as the object lives. The client's own instances stay open.
class CodecInUse {
 public:
  CodecInUse(Component codec, OSType codecType, bool isCompressor, CodecFlags flags = {}) {
    instance_ = OpenCodecComponent(codec, codecType, isCompressor, flags, &error_, &isOurs_);
  }
  ~CodecInUse() {
    if (isOurs_) CloseComponent(instance_);
  }
  CodecInUse(const CodecInUse&) = delete;
  CodecInUse& operator=(const CodecInUse&) = delete;

  operator ComponentInstance() const { return instance_; }
  operator Word() const { return instance_; }
  Component asComponent() const { return Word(instance_).to<Component>(); }  // for calls that take either
  [[nodiscard]] OSErr error() const { return error_; }

 private:
  ComponentInstance instance_;
  OSErr error_ = noErr;
  bool isOurs_ = false;
};

// What a client gave as its progress procedure. The default one is open as long as the object lives.
class ProgressInUse {
 public:
  explicit ProgressInUse(const ICMProgressProcRecord* given);
  const ICMProgressProcRecord* get() const { return record_; }

 private:
  const ICMProgressProcRecord* record_;
  ICMProgressProcRecord usual_{};
  OwnedInstance component_;
};

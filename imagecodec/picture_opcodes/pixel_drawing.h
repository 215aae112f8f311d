// What is drawn through the pixel hook, and how it gets into pictures.
#pragma once

#include "host/memory.h"
#include "imagecodec/drawing_hooks.h"
#include "imagecodec/single_images.h"
#include "kinemo/compressed_pixel_maps.h"

// The compressed image that a record stands for.
struct ImageInRecord : CompressedImage {
  // False: the record is one of pixels.
  bool read(const PixMap& map);

  ICMDataProcRecord loading{};
  ICMProgressProcRecord progress{};
};

// Where and how something is drawn.
struct Placement {
  Rect from;
  const MatrixRecord* matrix;  // NULL for none
  std::int16_t mode;
  std::uint32_t accuracy;
  RgnHandle mask;         // NULL for none
  const PixMap* matte;    // NULL for none
  const Rect* matteRect;  // NULL: in a picture no matte, elsewhere all of it
};

// The colours that bitmaps are drawn in now, as a colour table of depth 1. NULL when memory is short.
OwnedHandle colorsOfPort();

// The record of pixels, whole also for a bitmap, which ends before most of the fields. It is used in place,
// and owns no pixels.
class WholeRecord {
 public:
  // The colours of a bitmap: those that it is drawn in now, or black and white.
  enum BitmapColors { ofPort, blackAndWhite };
  WholeRecord(const BitMap& source, BitmapColors colors);
  WholeRecord(const WholeRecord&) = delete;
  WholeRecord& operator=(const WholeRecord&) = delete;

  explicit operator bool() const { return handle_ != nullptr; }  // false: memory is short
  PixMap& operator*() const { return **handle(); }
  PixMap* operator->() const { return *handle(); }
  PixMapHandle handle() const { return reinterpret_cast<PixMapHandle>(static_cast<Handle>(handle_)); }

 private:
  OwnedHandle handle_, colors_;
};

// Write into the picture that the current port records: a compressed image, or pixels with the matte and the
// matrix that Grevel does not know. After an error the picture is whole all the same.
[[nodiscard]] OSErr PutCDinPict(const CompressedImage& image, const Placement& place, bool withLegend);
[[nodiscard]] OSErr PutRDinPict(const BitMap* source, const Placement& place, BitsProcedure bits);

// Text in place of an image, for those who cannot decompress it; with the opcode that ends it.
void putLegend(const ImageDescription& image, const Placement& place);

// The pixel procedure of the current port, or StdPix, which forgets an earlier drawing error.
PixelProcedure pixelProcedureOfPort();

// Draws a compressed image in the current port, through its pixel procedure. GVError() tells of failures, and
// ends the work when it is set meanwhile.
void DoDecompressImage(const CompressedImage& image, const Placement& place);

// The readers behind the opcode hook.
void CompressedOpcode(const Rect* frame, const Rect* to);
void MatteOpcode(const Rect* frame, const Rect* to);

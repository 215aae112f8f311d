// Recording a picture anew, with its images in another form.
#pragma once

#include "imagecodec/picture_opcodes/pixel_drawing.h"
#include "imagecodec/pictures/spooled_data.h"
#include "imagesequence/smart_progress.h"
#include "kinemo/picture_compression.h"

// Where a picture is, or is to be: in memory, or in an open file.
struct PicturePlace {
  PicHandle picture = nullptr;
  std::int16_t file = 0;
};

struct RecompressionWish {
  std::int16_t depth = 0;  // 0: each image's own
  CTabHandle colors = nullptr;
  std::uint32_t quality = 0;
  std::int16_t dithering = ditherAsRecorded;
  bool compresses = true;
  OSType codecType = 0;
  ComponentInstance codec = nullptr;  // NULL when nothing is compressed
  const ICMProgressProcRecord* progress = nullptr;
};

// The source is played into a port that records, whose procedures hand the images to this object.
class Recompression {
 public:
  explicit Recompression(const RecompressionWish& wish) : wish_(wish) {}

  [[nodiscard]] OSErr run(const PicturePlace& source, const PicturePlace& destination);

 private:
  static void CompressStdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode,
                              RgnHandle mask);
  static void UnCompressStdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix,
                               std::int16_t mode, RgnHandle mask, const PixMap* matte, const Rect* matteRect,
                               std::int16_t flags);
  static void SpoolOutProc(const void* bytes, std::int16_t count);

  [[nodiscard]] OSErr prepareCodec(const Rect& drawn);
  [[nodiscard]] OSErr record(const PicturePlace& source);
  [[nodiscard]] OSErr write(const PicturePlace& destination);

  // Tells how far the work is before each image. False: there was an error, or the client said stop.
  bool beginImage(const Rect& from);
  void note(OSErr error);

  [[nodiscard]] OSErr compress(const BitMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                               RgnHandle mask);
  // Compresses for good, or only to see whether it can be done.
  enum Purpose { forPicture, asProbe };
  [[nodiscard]] OSErr compressPixels(PixMapHandle map, const Rect& from, Purpose purpose,
                                     ImageDescriptionHandle description, SpooledData* data) const;
  std::int16_t chooseDepth(const PixMap& map, CTabHandle* colors) const;
  [[nodiscard]] OSErr makeWorld(const Rect& bounds, GWorldPtr* world) const;  // of the wanted depth
  [[nodiscard]] OSErr uncompress(const PixMap& source, const Placement& place);

  const RecompressionWish wish_;
  std::uint32_t codecDepths_ = 0;
  OwnedHandle spareBuffer_;  // for images that there is no memory for
  SmartProgress progress_{};
  Rect frame_{};  // of the source
  std::int32_t height_ = 0;
  std::int64_t rows_ = 0;  // of the images that were begun
  bool isFirst_ = true;
  OSErr error_ = noErr;  // the first one
  OwnedHandle made_;     // the new picture; only its head when the rest lies in the file
  TemporaryFile file_;
  std::int64_t spooled_ = 0;
  std::int16_t target_ = 0;  // the file that the picture is for; 0 for memory
};

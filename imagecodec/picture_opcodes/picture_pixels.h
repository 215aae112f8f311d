// Pixels in pictures, as Grevel records them (host/grevel/pictures.md).
#pragma once

#include "host/grevel/owned_rgn.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"

class PicturePixels {
 public:
  // Whether an opcode has pixels.
  static bool isIn(std::uint16_t opcode);

  // Reads what stands before the rows. After memFullErr the rows can still be passed over, after any other
  // error the picture cannot be read on.
  [[nodiscard]] OSErr readHead(std::uint16_t opcode);
  // Reads the next rows, as many as there is memory for, and makes them the pixels of the record. memFullErr
  // when there is none for a single one.
  [[nodiscard]] OSErr readRows();
  // Passes over the rows that were not read. This needs no memory.
  void skipRows();
  bool isAtEnd() const { return nextRow_ >= bottom_; }

  const PixMap& record() const { return record_; }
  const Rect& from() const { return from_; }
  std::int16_t mode() const { return mode_; }
  RgnHandle mask() const { return mask_.get(); }

 private:
  [[nodiscard]] OSErr readRecord(bool hasColors);
  [[nodiscard]] OSErr readColors(bool mayBeNone);
  [[nodiscard]] OSErr readMask();
  [[nodiscard]] OSErr readRow(void* row);
  int rowLength() const { return record_.rowBytes & 0x7FFF; }

  PixMap record_{};
  OwnedHandle colors_, pixels_;
  Rect from_{};
  std::int16_t mode_ = 0;
  OwnedRgn mask_;
  int nextRow_ = 0, bottom_ = 0;
};

// What both readers of the library's own opcodes do.
#pragma once

#include "imagecodec/picture_opcodes/format.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"

inline constexpr OSErr badDescription = -2001;

// Makes this the drawing error, unless there is one already.
inline void failDrawing(OSErr error) {
  if (error != noErr && GVError() == noErr) LMSetGVErr(error);
}

// The data of an opcode, as far as it is not read yet.
class OpcodeData {
 public:
  // `tooShort` is the error for parts that claim more than is left.
  OpcodeData(std::int64_t length, OSErr tooShort) : left_(length), tooShort_(tooShort) {}

  std::int64_t left() const { return left_; }
  // Somebody else has read so much of it that this is left.
  void setLeft(std::int64_t left) { left_ = left; }

  [[nodiscard]] OSErr read(Handle to, std::int64_t count);
  // Reads an image description into a new handle.
  [[nodiscard]] OSErr readDescription(OwnedHandle* description);
  // Passes over the rest, also after an error.
  void skip();

 private:
  std::int64_t left_;
  OSErr tooShort_;
};

// The matte that an opcode brings along, as a compressed image.
class StoredMatte {
 public:
  [[nodiscard]] OSErr read(const MatteHead& head, OpcodeData& data);
  const PixMap* get() const { return data_ ? &record_ : nullptr; }  // NULL: there is none

 private:
  OwnedHandle description_, data_;
  PixMap record_{};
};

// Maps a region from the picture's frame to where it is drawn. The region may be NULL.
[[nodiscard]] OSErr mapMask(RgnHandle mask, const Rect& frame, const Rect& to);

// Where a picture is read from: a file, or a procedure of the client.
#pragma once

#include "host/memory.h"
#include "kinemo/picture_files.h"

class PictureSource {
 public:
  static constexpr std::int64_t headerSize = 512;

  PictureSource(std::int16_t reference, const ICMDataProcRecord* dataProc)
      : reference_(reference), dataProc_(dataProc) {}

  // Goes to the picture. paramErr when there is none behind the first 512 bytes.
  [[nodiscard]] OSErr open();
  std::int64_t length() const { return length_; }  // with those bytes
  std::int64_t position() const { return position_; }

  [[nodiscard]] OSErr read(void* to, std::int64_t count);
  [[nodiscard]] OSErr move(std::int64_t distance);

 private:
  [[nodiscard]] OSErr callProcedure(PictureDataArgument* argument, std::int64_t count) const;

  std::int16_t reference_;
  const ICMDataProcRecord* dataProc_;
  std::int64_t length_ = 0, position_ = 0;
};

// Hands a picture out in the small pieces that Grevel asks for, and reads it in larger ones.
class SpooledPicture {
 public:
  explicit SpooledPicture(PictureSource& source) : source_(source) {}

  [[nodiscard]] OSErr makeBuffer();
  [[nodiscard]] OSErr read(char* to, int count);
  [[nodiscard]] OSErr seek(std::int32_t distance);

 private:
  [[nodiscard]] OSErr fill();

  PictureSource& source_;
  OwnedHandle buffer_;
  std::int64_t size_ = 0, next_ = 0, end_ = 0;  // of the buffer; what is there, from the next byte on
  // How it is used: who jumps about is served without reading ahead.
  std::int64_t requested_ = 0, skipped_ = 0, requests_ = 0, seeks_ = 0;
};

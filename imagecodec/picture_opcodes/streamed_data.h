// An image's data that is decompressed while it is still being read from a picture.
#pragma once

#include "host/grevel/ports.h"
#include "kinemo/image_sequences.h"

class PictDataReader {
 public:
  // Reads the first bytes into the buffer, through the current port.
  PictDataReader(char* buffer, std::int32_t bufferSize, std::int64_t dataSize);
  PictDataReader(const PictDataReader&) = delete;
  PictDataReader& operator=(const PictDataReader&) = delete;

  ICMDataProcRecord procedure() { return {rGetDataFromPICT, this}; }
  // What is still in the picture.
  std::int64_t left() const { return dataSize_ - read_; }

 private:
  static ComponentResult rGetDataFromPICT(Word position, Word count, Word reader);
  [[nodiscard]] OSErr load(char** position, std::int32_t count);
  [[nodiscard]] OSErr move(std::int32_t distance);

  CGrafPtr port_;
  GDHandle device_;
  char* const buffer_;
  const std::int32_t bufferSize_;
  // Places in the data: its end, how far it was read, and the buffer's first byte.
  const std::int64_t dataSize_;
  std::int64_t read_ = 0, start_ = 0;
  std::int64_t valid_ = 0;  // bytes in the buffer
  // Where the decompressor is. Its own position does not know it yet after a move.
  std::int64_t current_ = 0;
  bool hasMoved_ = false;
};

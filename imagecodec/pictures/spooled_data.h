// The data of an image that is compressed for a picture: in memory, or in a file where there is no room for
// it.
#pragma once

#include <optional>

#include "host/memory.h"
#include "imagecodec/pictures/temporary_file.h"
#include "kinemo/image_sequences.h"

class SpooledData {
 public:
  static constexpr std::int32_t smallBuffer = 0x8000;

  SpooledData() = default;
  SpooledData(const SpooledData&) = delete;
  SpooledData& operator=(const SpooledData&) = delete;

  // Room for so many bytes, or else for some in `spare`, which has `smallBuffer` bytes and is locked.
  // Everything else then goes into a file beside the open one. 0 for no such file: memFullErr.
  [[nodiscard]] OSErr make(std::int32_t size, Handle spare, std::int16_t openFile);
  // The same for data that nobody wants.
  void makeForNothing(std::int32_t size, Handle spare);

  char* buffer() const { return buffer_; }
  std::int32_t bufferSize() const { return bufferSize_; }
  const ICMFlushProcRecord* flushProc() const { return isWhole() ? nullptr : &flushing_; }

  // When the image is compressed: fills the buffer with its first bytes.
  [[nodiscard]] OSErr beginReading(std::int32_t dataSize);
  const ICMDataProcRecord* dataProc() const { return isWhole() ? nullptr : &loading_; }

 private:
  bool isWhole() const { return flushing_.procedure == nullptr; }
  bool takeOwn(std::int32_t size);
  static ComponentResult WriteTempData(Word data, Word count, Word self);
  static ComponentResult ChuckTempData(Word data, Word count, Word self);
  static ComponentResult ReadTempData(Word position, Word count, Word self);
  [[nodiscard]] OSErr load(char** position, std::int32_t count);

  OwnedHandle own_;
  std::optional<HandleLock> lock_;
  char* buffer_ = nullptr;
  std::int32_t bufferSize_ = 0;
  ICMFlushProcRecord flushing_{};
  const ICMDataProcRecord loading_{ReadTempData, this};

  TemporaryFile file_;
  // Places in the data: where the next bytes go, its end, the buffer's first byte, and what the buffer holds.
  std::int64_t written_ = 0, size_ = 0, start_ = 0, valid_ = 0;
};

/*
 * Compressed bytes go straight into a block of memory when there is room, or else through a small
 * lent buffer and out to a temporary file. The compressor's flush calls fill that file first;
 * beginReading then loads its start, and the reader's data calls move the buffer along. Writing
 * must be over before reading starts, since beginReading fixes the size that later loads go by.
 */
#include "imagecodec/pictures/spooled_data.h"

#include <algorithm>

bool SpooledData::takeOwn(std::int32_t size) {
  // At least one byte is asked for, so a size of 0 still yields a block, while bufferSize_ stays
  // 0.
  own_.reset(QRMemNewHandle(std::max(size, 1)));
  if (!own_) return false;
  lock_.emplace(own_);
  buffer_ = *own_;
  bufferSize_ = size;
  return true;
}

OSErr SpooledData::make(std::int32_t size, Handle spare, std::int16_t openFile) {
  if (takeOwn(size)) return noErr;
  if (openFile == 0) return memFullErr;
  buffer_ = *spare;
  bufferSize_ = smallBuffer;
  flushing_ = {WriteTempData, this};
  return file_.make(openFile);
}

void SpooledData::makeForNothing(std::int32_t size, Handle spare) {
  if (takeOwn(size)) return;
  buffer_ = *spare;
  bufferSize_ = smallBuffer;
  flushing_ = {ChuckTempData, this};
}

// Without data: the next bytes go to the place that `count` says.
ComponentResult SpooledData::WriteTempData(Word data, Word count, Word reference) {
  SpooledData& self = *reference.to<SpooledData*>();
  const auto size = count.to<std::int32_t>();
  if (size < 0) return paramErr;
  if (const void* bytes = data.to<const void*>()) {
    if (const OSErr error = self.file_.write(self.written_, bytes, size)) return error;
    self.written_ += size;
  } else {
    self.written_ = size;
  }
  self.size_ = std::max(self.size_, self.written_);
  return noErr;
}

ComponentResult SpooledData::ChuckTempData(Word, Word, Word) { return noErr; }

OSErr SpooledData::beginReading(std::int32_t dataSize) {
  if (isWhole()) return noErr;
  // Chucked data leaves size_ at 0, so it cannot be read back: every positive dataSize fails here.
  if (dataSize <= 0 || size_ < dataSize) return memFullErr;
  size_ = dataSize;
  char* position = buffer_;
  return load(&position, static_cast<std::int32_t>(std::min<std::int64_t>(bufferSize_, size_)));
}

// Without a position: whoever reads goes on elsewhere, by so many bytes.
ComponentResult SpooledData::ReadTempData(Word position, Word count, Word reference) {
  SpooledData& self = *reference.to<SpooledData*>();
  if (char** wanted = position.to<char**>()) return self.load(wanted, count.to<std::int32_t>());
  self.start_ += count.to<std::int32_t>();
  self.valid_ = 0;
  return noErr;
}

OSErr SpooledData::load(char** position, std::int32_t count) {
  const std::int64_t inBuffer = *position - buffer_;
  if (count < 0 || count > bufferSize_ || inBuffer < 0) return paramErr;
  if (inBuffer + count <= valid_) return noErr;
  // With 32768 bytes loaded, a reader at 30000 who wants 4000 more passes the end: the buffer is
  // refilled from 30000 bytes further on, and the position goes back to its start.
  start_ += inBuffer;
  valid_ = std::min<std::int64_t>(bufferSize_, size_ - start_);
  if (start_ < 0 || valid_ < count) return eofErr;
  *position = buffer_;
  return file_.read(start_, buffer_, valid_);
}

/*
 * Feeds a decompressor from a buffer that slides over the data in a picture. The constructor fills
 * it; after that the decompressor calls back, either for bytes at a position, which load()
 * supplies, or with a distance for move(). The buffer holds valid_ bytes from start_ on, and read_
 * follows the picture's own position, from which left() is worked out.
 */
#include "imagecodec/picture_opcodes/streamed_data.h"

#include <algorithm>
#include <cstring>

#include "host/grevel/port_state.h"
#include "imagecodec/picture_opcodes/picture_data.h"

PictDataReader::PictDataReader(char* buffer, std::int32_t bufferSize, std::int64_t dataSize)
    : buffer_(buffer), bufferSize_(bufferSize), dataSize_(dataSize) {
  GetGWorld(&port_, &device_);
  valid_ = read_ = std::min<std::int64_t>(bufferSize, dataSize);
  rGetPicData(buffer, read_);
}

// With a position: so many bytes are wanted there. Without: the decompressor goes on elsewhere.
ComponentResult PictDataReader::rGetDataFromPICT(Word position, Word count, Word reader) {
  auto* self = reader.to<PictDataReader*>();
  // The picture is read through the port that was current at construction, and the decompressor
  // may have set another.
  const SavedWorld before;
  SetGWorld(self->port_, self->device_);
  char** wanted = position.to<char**>();
  return wanted ? self->load(wanted, count.to<std::int32_t>()) : self->move(count.to<std::int32_t>());
}

OSErr PictDataReader::load(char** position, std::int32_t count) {
  const auto inBuffer = reinterpret_cast<std::intptr_t>(*position) - reinterpret_cast<std::intptr_t>(buffer_);
  // After a move the caller's pointer is out of date and current_ stands. Otherwise the pointer
  // gives the place: 200 bytes into a buffer that starts at 1000 is 1200.
  if (!std::exchange(hasMoved_, false)) current_ = start_ + inBuffer;
  if (current_ < start_ || count < 0 || count > bufferSize_) return paramErr;
  const std::int64_t end = start_ + valid_;
  if (current_ + count > end) {
    // What is still wanted moves to the front, and the rest of the buffer is filled.
    valid_ = std::max<std::int64_t>(end - current_, 0);
    std::memmove(buffer_, buffer_ + (end - valid_ - start_), static_cast<std::size_t>(valid_));
    start_ = current_;
    // Positive only after a move ahead: with 32,768 bytes read and 40,000 wanted, 7,232 are
    // skipped.
    const std::int64_t passed = std::min(start_, dataSize_) - read_;
    if (passed > 0) {
      skipPicData(passed);
      read_ += passed;
    }
    const std::int64_t more = std::min(bufferSize_ - valid_, dataSize_ - read_);
    if (!rGetPicData(buffer_ + valid_, more)) return GVError();
    read_ += more;
    valid_ += more;
    // Data that ends too early goes on with zeroes.
    if (valid_ < count) std::memset(buffer_ + valid_, 0, static_cast<std::size_t>(count - valid_));
  }
  *position = buffer_ + (current_ - start_);
  return noErr;
}

OSErr PictDataReader::move(std::int32_t distance) {
  if (distance == 0) return noErr;
  const std::int64_t target = current_ + distance;
  if (target < 0) return paramErr;
  // Going back before the buffer needs a seek, and valid_ = 0 makes the next load() read anew. A
  // move ahead reads nothing until then.
  if (target < start_) {
    const std::int64_t place = std::min(target, dataSize_);
    if (!seekInPicture(static_cast<std::int32_t>(place - read_))) return paramErr;
    read_ = place;
    start_ = target;
    valid_ = 0;
  }
  current_ = target;
  hasMoved_ = true;
  return noErr;
}

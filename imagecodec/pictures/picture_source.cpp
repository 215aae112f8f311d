/*
 * Reads pictures from a file or a client's procedure, directly or through a buffer. PictureSource
 * keeps the position, which starts behind the 512-byte header and moves on only when a call
 * succeeds; open() must come first, as it finds the length that read() checks against.
 * SpooledPicture sits on top and needs makeBuffer() before its first read.
 */
#include "imagecodec/pictures/picture_source.h"

#include <algorithm>
#include <cstring>

#include "host/files.h"

OSErr PictureSource::callProcedure(PictureDataArgument* argument, std::int64_t count) const {
  return static_cast<OSErr>(dataProc_->procedure(argument, count, dataProc_->refCon));
}

OSErr PictureSource::open() {
  OSErr error = noErr;
  if (dataProc_) {
    PictureDataArgument argument{};
    // A count of 0 asks the procedure for the length only.
    error = callProcedure(&argument, 0);
    length_ = argument.length;
  } else {
    error = GetEOF(reference_, &length_);
  }
  if (error != noErr) return error;
  if (length_ < headerSize + Size{sizeof(PictureRecord)}) return paramErr;
  return move(headerSize);
}

OSErr PictureSource::read(void* to, std::int64_t count) {
  if (count < 0 || count > length_ - position_) return eofErr;
  OSErr error = noErr;
  if (dataProc_) {
    PictureDataArgument argument{};
    argument.to = static_cast<char*>(to);
    error = callProcedure(&argument, count);
    // The procedure may point the argument at bytes of its own instead of filling the buffer.
    if (error == noErr && argument.to != to) std::memmove(to, argument.to, static_cast<std::size_t>(count));
  } else {
    Size actual = 0;
    error = FSReadFork(reference_, fromStart, position_, static_cast<Size>(count), to, &actual);
  }
  if (error == noErr) position_ += count;
  return error;
}

OSErr PictureSource::move(std::int64_t distance) {
  if (position_ + distance < headerSize) return paramErr;
  if (dataProc_ && distance != 0) {
    if (const OSErr error = callProcedure(nullptr, distance)) return error;
  }
  position_ += distance;
  return noErr;
}

OSErr SpooledPicture::makeBuffer() {
  constexpr std::int64_t mostAhead = 0x8000;
  size_ = std::min(source_.length() - PictureSource::headerSize, mostAhead);
  buffer_.reset(QRMemNewHandle(static_cast<Size>(size_)));
  return buffer_ ? noErr : memFullErr;
}

OSErr SpooledPicture::fill() {
  // Emptied first, so that a failed read leaves no old bytes to hand out.
  next_ = end_ = 0;
  const std::int64_t count = std::min(size_, source_.length() - source_.position());
  if (count <= 0) return noErr;
  const OSErr error = source_.read(*buffer_, count);
  if (error == noErr) end_ = count;
  return error;
}

OSErr SpooledPicture::read(char* to, int count) {
  ++requests_;
  requested_ += count;
  constexpr std::int64_t firstBytes = 10000;
  // After 8 requests, up to 2 seeks still allow reading ahead, provided little was asked for yet
  // or no more was skipped than asked for.
  const bool readsAhead = seeks_ <= requests_ / 4 && (requested_ <= firstBytes || requested_ >= skipped_);
  const std::int64_t there = std::min<std::int64_t>(count, end_ - next_);
  std::memcpy(to, *buffer_ + next_, static_cast<std::size_t>(there));
  next_ += there;
  if (there == count) return noErr;
  const OSErr error = source_.read(to + there, count - there);
  return error == noErr && readsAhead ? fill() : error;
}

OSErr SpooledPicture::seek(std::int32_t distance) {
  ++seeks_;
  const std::int64_t there = end_ - next_;
  if (distance >= 0 && distance <= there) {
    next_ += distance;
    return noErr;
  }
  skipped_ += there;
  next_ = end_ = 0;
  // The source already stands behind the buffered bytes. With 100 of them left, a seek by 300
  // moves it by 200, and one by -20 moves it by -120.
  return source_.move(distance - there);
}

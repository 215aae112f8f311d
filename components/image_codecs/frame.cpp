/*
 * Carries a frame's bytes between the coders and the client's memory, which is either one buffer
 * or pieces passed through a procedure. A strip is its length in four bytes and then its code, and
 * readStrip() and writeStrip() must agree on that.
 */
#include "frame.h"

#include <algorithm>
#include <cstring>

#include "kinemo/errors.h"

namespace {
constexpr std::size_t piece = 4096;  // what every client's buffer holds
}

OSErr FrameSource::read(void* to, std::size_t size) {
  char* out = static_cast<char*>(to);
  while (size > 0) {
    // A procedure is asked for no more than one piece at a time, so 10000 bytes come as 4096, 4096
    // and 1808.
    const std::size_t count = procedure_.procedure ? std::min(size, piece) : size;
    if (static_cast<std::int64_t>(count) > left_) return damagedFrame;
    // The procedure gets the address of at_, so it may move it to where the bytes are.
    if (procedure_.procedure && procedure_.procedure(&at_, count, procedure_.refCon) != noErr)
      return noFrameData;
    std::memcpy(out, at_, count);
    at_ += count;
    if (left_ != unknown) left_ -= static_cast<std::int64_t>(count);
    out += count;
    size -= count;
  }
  return noErr;
}

OSErr FrameSource::readStrip(std::size_t longest, std::string_view* code) {
  Big<std::uint32_t> size;
  if (const OSErr error = read(&size, sizeof size)) return error;
  // Checked before copy_ grows, so that a damaged length claims no memory.
  if (size > longest) return damagedFrame;
  if (procedure_.procedure) {
    copy_.resize(size);
    *code = copy_;
    return read(copy_.data(), size);
  }
  if (left_ < std::int64_t{size}) return damagedFrame;
  *code = std::string_view(at_, size);
  at_ += size;
  if (left_ != unknown) left_ -= size;
  return noErr;
}

OSErr FrameTarget::write(const void* bytes, std::size_t size) {
  const char* from = static_cast<const char*>(bytes);
  while (size > 0) {
    if (used_ == size_) {
      if (!procedure_.procedure) return bufferTooSmall;
      if (const OSErr error = flush()) return error;
    }
    const std::size_t count = std::min(size, static_cast<std::size_t>(size_ - used_));
    // Reached with a buffer of size 0, where the loop would otherwise never end.
    if (count == 0) return bufferTooSmall;
    std::memcpy(data_ + used_, from, count);
    used_ += static_cast<std::int32_t>(count);
    written_ += static_cast<std::int32_t>(count);
    from += count;
    size -= count;
  }
  return noErr;
}

OSErr FrameTarget::writeStrip(std::string_view code) {
  const Big<std::uint32_t> size = static_cast<std::uint32_t>(code.size());
  const OSErr error = write(&size, sizeof size);
  return error ? error : write(code.data(), code.size());
}

OSErr FrameTarget::flush() {
  if (!procedure_.procedure || used_ == 0) return noErr;
  const ComponentResult answer = procedure_.procedure(data_, used_, procedure_.refCon);
  used_ = 0;
  return static_cast<OSErr>(answer);
}

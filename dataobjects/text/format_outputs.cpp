// Where formatted text goes: memory, a buffer with an end, a handle.
#include <algorithm>
#include <cstring>

#include "dataobjects/text/format.h"
#include "host/memory.h"

// `refCon` is the address of the caller's pointer, which moves on with each piece so that the next
// one joins it.
static OSErr _StdDataOutFcn(const void* data, std::int32_t count, void* refCon) {
  char*& at = *static_cast<char**>(refCon);
  std::memcpy(at, data, count);
  at += count;
  return noErr;
}

// The parameter itself serves as the moving position. The closing zero comes with the last piece.
std::int32_t myvsprintf(char* to, const char* format, va_list arguments) {
  return vstrprintf(_StdDataOutFcn, &to, format, arguments);
}

std::int32_t mysprintf(char* to, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = myvsprintf(to, format, arguments);
  va_end(arguments);
  return count;
}

namespace {
// `capacity` is what is still free: it shrinks by as much as `at` moves on.
struct CharBuffer {
  std::int32_t capacity;
  char* at;
};
}  // namespace

// What does not fit is dropped without an error, so that the printing runs to its end and the
// whole length is known.
static OSErr _CharBuffWriteFcn(const void* data, std::int32_t count, void* refCon) {
  auto& buffer = *static_cast<CharBuffer*>(refCon);
  const std::int32_t stored = std::min(count, buffer.capacity);
  std::memcpy(buffer.at, data, stored);
  buffer.at += stored;
  buffer.capacity -= stored;
  return noErr;
}

// The room is noted first, because the capacity counts down while printing. A negative capacity
// counts as 0.
static std::int32_t printToBuffer(char* to, std::int32_t capacity, const char* format, va_list arguments) {
  CharBuffer buffer{std::max(capacity, 0), to};
  const std::int32_t room = buffer.capacity;
  return std::min(vstrprintf(_CharBuffWriteFcn, &buffer, format, arguments), room);
}

std::int32_t charbuffprintf(char* to, std::int32_t capacity, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = printToBuffer(to, capacity, format, arguments);
  va_end(arguments);
  return count;
}

// One byte is held back for the zero: with a capacity of 4, "hello" becomes "hel" and to[3] is the
// zero. The capacity must be at least 1, since that zero is written in any case.
std::int32_t cstringprintf(char* to, std::int32_t capacity, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = printToBuffer(to, capacity - 1, format, arguments);
  va_end(arguments);
  to[count] = 0;
  return count;
}

// The closing zero is stored too if it fits, so "abc" takes 5 bytes of `to`, not 4. The length
// byte can only be set afterwards.
std::int32_t pstringprintf(unsigned char* to, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = printToBuffer(reinterpret_cast<char*>(to) + 1, 255, format, arguments);
  va_end(arguments);
  to[0] = static_cast<unsigned char>(count);
  return count;
}

namespace {
struct HandleText {
  Handle text;
  std::int32_t count = 0;
  OSErr error = noErr;
};
}  // namespace

// After the first error nothing more is appended, or the text would have a gap. Pieces that went
// in before it stay in the handle.
static OSErr _TextHandleWriteFcn(const void* data, std::int32_t count, void* refCon) {
  auto& to = *static_cast<HandleText*>(refCon);
  if (to.error == noErr) to.error = QRMemPtrAndHand(data, to.text, count);
  if (to.error == noErr) to.count += count;
  return to.error;
}

std::int32_t texthandleprintf(Handle text, const char* format, ...) {
  HandleText to{text};
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = vstrprintf(_TextHandleWriteFcn, &to, format, arguments);
  va_end(arguments);
  if (to.error != noErr) return to.error;
  // Takes off the closing zero. This must come after the check for errors: only when every piece
  // went in is the last byte that zero.
  QRMemSetHandleSize(text, QRMemGetHandleSize(text) - 1);
  return count;
}

// Text in handles, and new copies of text.
#include <algorithm>
#include <cstring>

#include "dataobjects/text/strings.h"
#include "host/memory.h"

Size TextHandle2CString(char* to, Handle text) {
  const Size length = QRMemGetHandleSize(text);
  if (length > 0) std::memcpy(to, *text, length);
  return length;
}

std::uint8_t TextHandle2PString(unsigned char* to, Handle text) {
  // The size is limited before it is narrowed to a byte: 300 becomes 255, where the cast alone
  // would give 44.
  to[0] = static_cast<std::uint8_t>(std::min<Size>(QRMemGetHandleSize(text), 255));
  if (to[0] > 0) std::memcpy(to + 1, *text, to[0]);
  return to[0];
}

OSErr PString2TextHandle(Handle text, ConstStr255Param from) {
  return TextHandleCopyData(text, from + 1, from[0]);
}

OSErr CString2TextHandle(Handle text, const char* from) {
  return TextHandleCopyData(text, from, mmstrlen(from));
}

OSErr TextHandleCopyData(Handle text, const void* bytes, std::uint32_t length) {
  // Emptying the handle first turns the append into a replacement. If the append then fails, the
  // old text is already gone. The bytes must not come from this same handle, whose contents are
  // given up here.
  const OSErr error = QRMemSetHandleSize(text, 0);
  return error != noErr ? error : QRMemPtrAndHand(bytes, text, static_cast<Size>(length));
}

OSErr TextHandleCpy(Handle to, Handle from) {
  // Copying a handle onto itself would otherwise empty it before it is read.
  if (to == from) return noErr;
  const OSErr error = QRMemSetHandleSize(to, 0);
  return error != noErr ? error : QRMemHandAndHand(from, to);
}

OSErr PStrAndHandle(Handle text, ConstStr255Param more) { return QRMemPtrAndHand(more + 1, text, more[0]); }

OSErr CStrAndHandle(Handle text, const char* more) {
  return QRMemPtrAndHand(more, text, static_cast<Size>(std::strlen(more)));
}

OSErr ZeroTerminateHandle(Handle text) {
  OSErr error = noErr;
  const Size length = QRMemGetHandleSize(text, &error);
  if (error != noErr) return error;
  // An empty handle has no last byte to look at and so receives a zero. The literal "" supplies
  // that one byte.
  return length > 0 && (*text)[length - 1] == 0 ? noErr : QRMemPtrAndHand("", text, 1);
}

// The block is one byte longer than the text and starts out cleared, so that the byte left over is
// the closing zero. With length 0 the source is not touched and may be NULL.
static OSErr newCStrHandle(const void* from, std::size_t length, Handle* text) {
  OSErr error = noErr;
  *text = QRMemNewHandleClear(static_cast<Size>(length + 1), &error);
  if (*text && length > 0) std::memcpy(**text, from, length);
  return error;
}

OSErr NewCStrHandleFromPStr(ConstStr255Param from, Handle* text) {
  return from ? newCStrHandle(from + 1, from[0], text) : newCStrHandle(nullptr, 0, text);
}

OSErr NewCStrHandleFromCStr(const char* from, Handle* text) {
  return newCStrHandle(from, from ? std::strlen(from) : 0, text);
}

OSErr NewCStrPointerFromCharBuff(char** text, const void* from, std::uint32_t length) {
  *text = nullptr;
  // The result is already NULL here, so a caller finds no stale pointer after an error.
  if (!from) return paramErr;
  OSErr error = noErr;
  *text = QRMemNewPtr(static_cast<Size>(length) + 1, &error);
  if (!*text) return error;
  std::memcpy(*text, from, length);
  (*text)[length] = 0;
  return noErr;
}

OSErr NewCStrPointerFromCStr(char** text, const char* from) {
  // NULL must not reach mmstrlen; it is passed on with length 0 and refused there with paramErr.
  return NewCStrPointerFromCharBuff(text, from, from ? mmstrlen(from) : 0);
}

OSErr NewPStrPointerFromCharBuff(unsigned char** text, const void* from, std::uint32_t length) {
  *text = nullptr;
  if (!from) return paramErr;
  const std::uint32_t count = std::min(length, 255u);
  OSErr error = noErr;
  *text = reinterpret_cast<unsigned char*>(QRMemNewPtr(static_cast<Size>(count) + 1, &error));
  if (!*text) return error;
  (*text)[0] = static_cast<unsigned char>(count);
  // The text starts behind the length byte, and the block has no closing zero.
  std::memcpy(*text + 1, from, count);
  return noErr;
}

OSErr NewPStrPointerFromCStr(unsigned char** text, const char* from) {
  return NewPStrPointerFromCharBuff(text, from, from ? mmstrlen(from) : 0);
}

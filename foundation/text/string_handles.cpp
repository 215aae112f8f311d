/*
 * Copies strings out into new handles and builds strings from the contents of handles. The calls
 * that take an encoding make a handle for the longest possible result, convert into it and cut it
 * down to the bytes used. The caller's variable is set last, so a failed call leaves it as it was.
 * The calls for a range first get that part as a string of its own and then run the call for whole
 * strings. The other direction locks the handle while its bytes are read.
 */
#include "foundation/text/string_handles.h"

#include <cstring>

#include "host/handle_contents.h"
#include "host/memory.h"

namespace {

// The part as a string of its own, or a hold on the string itself when it is all of it.
Owned<MRStringRef> partOf(MRStringRef string, MRIndex location, MRIndex length) {
  // The empty result reaches the calls for whole strings as a null string, which they answer with
  // false.
  if (!string) return {};
  // Retaining avoids a copy, and the caller releases one reference in either case.
  if (location == 0 && length == MRStringGetLength(string)) return Owned<MRStringRef>::retained(string);
  return Owned<MRStringRef>(MRStringCreateWithSubstring(nullptr, string, {location, length}));
}

}  // namespace

bool KMMRStringGetCStringHandle(MRStringRef string, TextEncoding encoding, Handle* text) {
  if (!string || !text) return false;
  const MRIndex length = MRStringGetLength(string);
  const MRIndex room = MRStringGetMaximumSizeForEncoding(length, encoding);
  // The extra byte is for the closing zero, which room does not include.
  OwnedHandle made(QRMemNewHandle(Size{room} + 1));
  if (!made) return false;
  MRIndex used = 0;
  // The result is the number of characters converted. With a loss byte of 0 the conversion stops
  // at a character the encoding lacks, so a count below length means failure.
  if (MRStringGetBytes(string, {0, length}, encoding, 0, false, *made, room, &used) < length) return false;
  // With a zero in it, the text would end there and name something else.
  if (std::memchr(*made, '\0', static_cast<std::size_t>(used))) return false;
  (*made)[used] = '\0';
  QRMemSetHandleSize(made, Size{used} + 1);
  *text = made.release();
  return true;
}

// Zeros within the string are kept here, since the size of the handle tells where the text ends. A
// lossByte of 0 allows no substitutes.
bool KMMRStringGetTextHandleInternal(MRStringRef string, TextEncoding encoding, std::uint8_t lossByte,
                                     Handle* text) {
  if (!string || !text) return false;
  const MRIndex length = MRStringGetLength(string);
  const MRIndex room = MRStringGetMaximumSizeForEncoding(length, encoding);
  OwnedHandle made(QRMemNewHandle(room));
  if (!made) return false;
  MRIndex used = 0;
  if (MRStringGetBytes(string, {0, length}, encoding, lossByte, false, *made, room, &used) < length)
    return false;
  QRMemSetHandleSize(made, used);
  *text = made.release();
  return true;
}

bool KMMRStringGetTextHandle(MRStringRef string, TextEncoding encoding, Handle* text) {
  return KMMRStringGetTextHandleInternal(string, encoding, 0, text);
}
bool KMMRStringGetTextHandleLossy(MRStringRef string, TextEncoding encoding, Handle* text) {
  return KMMRStringGetTextHandleInternal(string, encoding, '?', text);
}

bool KMMRStringGetCharacterHandle(MRStringRef string, Handle* text) {
  if (!string || !text) return false;
  const MRIndex length = MRStringGetLength(string);
  // Each unit takes two bytes, so 10 units make a handle of 20 bytes. The size is exact and needs
  // no cut afterwards.
  const Handle made = QRMemNewHandle(static_cast<Size>(sizeof(UniChar)) * length);
  if (!made) return false;
  MRStringGetCharacters(string, {0, length}, reinterpret_cast<UniChar*>(*made));
  *text = made;
  return true;
}

bool KMMRStringGetCStringHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                         TextEncoding encoding, Handle* text) {
  // The temporary owner lives until the whole expression is done, so the part stays valid during
  // the call.
  return KMMRStringGetCStringHandle(partOf(string, location, length), encoding, text);
}
bool KMMRStringGetTextHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                      TextEncoding encoding, Handle* text) {
  return KMMRStringGetTextHandle(partOf(string, location, length), encoding, text);
}
bool KMMRStringGetCharacterHandleWithRange(MRStringRef string, MRIndex location, MRIndex length,
                                           Handle* text) {
  return KMMRStringGetCharacterHandle(partOf(string, location, length), text);
}

MRStringRef KMMRStringCreateWithCStringHandle(MRAllocatorRef allocator, Handle text, TextEncoding encoding) {
  if (!text || !*text) return nullptr;
  const HandleLock lock(text);
  const auto length = static_cast<Size>(textUpToZeroIn(text).size());
  // This has to come before the cast, which would otherwise change a length too large for MRIndex.
  if (length > INT32_MAX) return nullptr;
  return MRStringCreateWithBytes(allocator, *text, static_cast<MRIndex>(length), encoding, false);
}

MRStringRef KMMRStringCreateWithCharacterHandle(MRAllocatorRef allocator, Handle text) {
  if (!text || !*text) return nullptr;
  const HandleLock lock(text);
  // The division drops an odd byte at the end: 7 bytes give 3 units.
  const Size length = QRMemGetHandleSize(text) / static_cast<Size>(sizeof(UniChar));
  if (length > INT32_MAX) return nullptr;
  return MRStringCreateWithCharacters(allocator, reinterpret_cast<const UniChar*>(*text),
                                      static_cast<MRIndex>(length));
}

void KMMRStringAppendCStringHandle(MRMutableStringRef string, Handle text, TextEncoding encoding) {
  const Owned<MRStringRef> more(KMMRStringCreateWithCStringHandle(nullptr, text, encoding));
  // Text that could not be decoded leaves the string unchanged, and the caller is not told.
  if (string && more) MRStringAppend(string, more);
}

void KMMRArrayReverseValues(MRMutableArrayRef array) {
  // Swaps pairs from both ends inwards. With 5 values these are 0 and 4, then 1 and 3, and the
  // middle one stays. An empty array starts with j at -1, so nothing is swapped.
  for (MRIndex i = 0, j = MRArrayGetCount(array) - 1; i < j; ++i, --j) MRArrayExchangeValues(array, i, j);
}

bool KMMRCharacterIsUppercase(UniChar unit) { return MRCharacterIsUppercase(unit); }

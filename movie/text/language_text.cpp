/*
 * Turns bytes into a string, trying UTF-8 first and then the encoding that belongs to the language
 * code, by way of UTF-16. The caller owns the string, which is null after an error.
 */
#include "movie/language_text.h"

#include "foundation/text_encodings.h"
#include "host/errors.h"
#include "host/memory.h"
#include "host/text.h"

OSErr copyTextOfLanguage(const void* bytes, Size size, std::int16_t language, MRStringRef* string) {
  constexpr TextEncoding utf16 = 0x100, unknown = 0xFFFF;
  // Who writes Unicode names any language, and other bytes are hardly ever UTF-8 by chance.
  *string = MRStringCreateWithBytes(nullptr, bytes, size, encodingUTF8, false);
  if (*string) return noErr;
  TextEncoding encoding = 0;
  KMGetTextEncodingFromLangCode_priv(static_cast<std::uint16_t>(language), &encoding, nullptr, nullptr);
  if (encoding == unknown) encoding = encodingRoman;
  OwnedHandle text;
  if (const OSErr error = ConvertBufferToHandle(bytes, encoding, utf16, size, text.out())) return error;
  // The bytes are read through the handle, so it must not move until the string is made.
  const HandleLock lock(text);
  *string = MRStringCreateWithBytes(nullptr, *text, QRMemGetHandleSize(text), utf16, false);
  return *string ? OSErr{noErr} : memFullErr;
}

// Values to text.
#include <algorithm>

#include "dataobjects/coercion/sources.h"
#include "dataobjects/coercion/text_forms.h"
#include "host/text.h"

static bool isCoreString(OSType type) { return type == 'mrst' || type == 'mrms'; }

// Writes the characters of any source, without a closing zero.
static OSErr writeCharacters(OSType type, std::uint32_t size, const void* source, void* to,
                             std::uint32_t room, std::uint32_t* length) {
  if (isCoreString(type)) {
    const auto string = readValue<MRStringRef>(source);
    const MRIndex units = MRStringGetLength(string);
    // Roman has one byte for each character, so the count of units is also the count of bytes
    // needed.
    if (static_cast<std::uint32_t>(units) > room) return bufferTooSmall;
    MRIndex used = 0;
    const MRIndex converted =
        MRStringGetBytes(string, {0, units}, encodingRoman, 0, false, to, static_cast<MRIndex>(units), &used);
    *length = static_cast<std::uint32_t>(used);
    // With a loss byte of 0 the conversion stops at the first character that Roman lacks. Fewer
    // units are then converted than there are, and the source is refused, though length already
    // holds the bytes written so far.
    return converted == units ? noErr : unsupportedConversion;
  }
  if (isTextType(type)) {
    const SourceText text(type, size, source, 0);
    if (text.error() != noErr) return text.error();
    if (text.length() > room) return bufferTooSmall;
    // memmove allows the source to overlap the destination, as when a text is converted within its
    // own buffer; memcpy would not.
    std::memmove(to, text.begin(), text.length());
    *length = text.length();
    return noErr;
  }
  coercion::TextForm form;
  const OSErr error = form.write(type, source);
  if (error != noErr) return error;
  // A 'code' that is too long counts as not convertible; for other types the caller learns that
  // the buffer was too small.
  if (form.length > room) return type == 'code' ? unsupportedConversion : bufferTooSmall;
  std::memcpy(to, form.characters, form.length);
  *length = form.length;
  return noErr;
}

OSErr CoerceValue2CharBuff(OSType, std::uint32_t destinationSize, void* destination, OSType sourceType,
                           std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  // A text that is copied as it is gets a closing zero, which does not count.
  const bool isCopied = isTextType(sourceType) && !isCoreString(sourceType);
  // Without this test the subtraction below would wrap around from 0 to 4294967295 and give
  // writeCharacters a limit far beyond the buffer.
  if (isCopied && destinationSize == 0) return bufferTooSmall;
  const OSErr error =
      writeCharacters(sourceType, sourceSize, source, destination, destinationSize - isCopied, actualSize);
  // writeCharacters was given one byte less, so there is room for this zero: 3 characters need a
  // buffer of 4, and actualSize stays 3.
  if (error == noErr && isCopied) static_cast<char*>(destination)[*actualSize] = 0;
  return error;
}

OSErr CoerceValue2CString(OSType, std::uint32_t destinationSize, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  if (destinationSize == 0) return bufferTooSmall;
  std::uint32_t length = 0;
  const OSErr error =
      writeCharacters(sourceType, sourceSize, source, destination, destinationSize - 1, &length);
  // On failure the result is an empty string, whatever was written before. On success actualSize
  // counts the zero: 3 characters give 4.
  static_cast<char*>(destination)[error == noErr ? length : 0] = 0;
  *actualSize = length + 1;
  return error;
}

OSErr CoerceValue2PString(OSType, std::uint32_t destinationSize, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  if (destinationSize == 0) return bufferTooSmall;
  auto* const string = static_cast<unsigned char*>(destination);
  // A length byte cannot count beyond 255, however large the buffer is.
  const std::uint32_t room = std::min(destinationSize - 1, 255u);
  std::uint32_t length = 0;
  const OSErr error = writeCharacters(sourceType, sourceSize, source, string + 1, room, &length);
  string[0] = static_cast<unsigned char>(error == noErr ? length : 0);
  *actualSize = length + 1;
  // A core string that has room in the buffer, but not behind a length byte, cannot be converted.
  const bool isTooLong =
      error == bufferTooSmall && isCoreString(sourceType) &&
      static_cast<std::uint32_t>(MRStringGetLength(readValue<MRStringRef>(source))) < destinationSize;
  // A core string of 300 characters gives unsupportedConversion with a buffer of 512 bytes, as no
  // larger one would help; with 200 bytes the error stays bufferTooSmall.
  return isTooLong ? unsupportedConversion : error;
}

static OSErr newTextHandle(OSType type, std::uint32_t size, const void* source, Handle* text) {
  if (type == 'cbuf') return unsupportedConversion;
  if (type == 'text') {
    *text = readValue<Handle>(source);
    // QRMemHandToHand puts the copy in the place of the source's handle. After a failure the
    // result is cleared, so that the source's handle is not taken for a new one.
    const OSErr error = QRMemHandToHand(text);
    if (error != noErr) *text = nullptr;
    return error;
  }
  if (isCoreString(type)) {
    const MRIndex length = MRStringGetLength(readValue<MRStringRef>(source));
    OSErr error = noErr;
    // A text handle has neither length byte nor closing zero, so one byte for each unit is enough.
    // OwnedHandle frees the block if the conversion fails.
    OwnedHandle handle(QRMemNewHandle(length, &error));
    if (error != noErr) return error;
    std::uint32_t written = 0;
    error = writeCharacters(type, size, source, *handle, static_cast<std::uint32_t>(length), &written);
    if (error == noErr) *text = handle.release();
    return error;
  }
  if (isTextType(type)) {
    const SourceText characters(type, size, source, 0);
    return QRMemPtrToHand(characters.begin(), text, characters.length());
  }
  coercion::TextForm form;
  const OSErr error = form.write(type, source);
  return error != noErr ? error : QRMemPtrToHand(form.characters, text, form.length);
}

OSErr CoerceValue2TextHandle(OSType, std::uint32_t, void* destination, OSType sourceType,
                             std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  Handle text = nullptr;
  const OSErr error = newTextHandle(sourceType, sourceSize, source, &text);
  return error != noErr ? error : storeValue(destination, text, actualSize);
}

/*
 * Answers what the converters ask about a source: how large its type is, which group it belongs
 * to, and what whole number or which characters it holds. The two integer readers return an empty
 * optional for types that are not theirs, so that callers can try one after the other and then go
 * on to their own cases. SourceText brings six kinds of text to one form, a start and a length. It
 * points into the source where it can and copies only core strings that do not give their
 * characters away.
 */
#include "dataobjects/coercion/sources.h"

#include <algorithm>

#include "host/text.h"

std::uint32_t sizeOfValueType(OSType type) {
  switch (type) {
    case 'int8':
    case 'uin8':
    case 'bool':
      return 1;
    case 'shor':
    case 'ui16':
      return 2;
    case 'long':
    case 'ui32':
    case 'mobj':
    case 'tscl':
    case 'code':
    case 'vers':
    case 'fixd':
    case 'sing':
    case 'GVpt':
      return 4;
    case 'cRGB':
      return sizeof(RGBColor);
    case 'comp':
    case 'ui64':
    case 'doub':
    case 'mtme':
    case 'fpnt':
    case 'gvrt':
    case 'pvpt':
      return 8;
    case 'trcd':
      return sizeof(TimeRecord);
    case 'pvrt':
      return sizeof(PVRect);
    case 'matr':
      return sizeof(MatrixRecord);
  }
  // 'text' is a text and a handle at once and gets its size here. 'pstr', 'cstr' and 'cbuf' end up
  // with 0.
  if (isHandleType(type)) return sizeof(Handle);
  return isCoreObjectType(type) ? sizeof(MRTypeRef) : 0;
}

bool isTextType(OSType type) {
  return type == 'pstr' || type == 'cstr' || type == 'cbuf' || type == 'text' || type == 'mrst' ||
         type == 'mrms';
}

bool isHandleType(OSType type) {
  return type == 'hndl' || type == 'pict' || type == 'kmat' || type == 'text';
}

bool isCoreObjectType(OSType type) {
  switch (type) {
    case 'mrst':
    case 'mrms':
    case 'mrnm':
    case 'mrbo':
    case 'mrdt':
    case 'mrdr':
    case 'mrmd':
    case 'mrar':
    case 'mrty':
      return true;
  }
  return false;
}

std::optional<std::int64_t> readInteger(OSType type, const void* source) {
  switch (type) {
    case 'int8':
      return readValue<std::int8_t>(source);
    case 'uin8':
      return readValue<std::uint8_t>(source);
    case 'shor':
      return readValue<std::int16_t>(source);
    case 'ui16':
      return readValue<std::uint16_t>(source);
    case 'ui32':
      // Without sign, unlike the types below: the bytes of 0xFFFFFFFF are 4294967295 as 'ui32' and
      // -1 as 'code'.
      return readValue<std::uint32_t>(source);
    case 'long':
    case 'mobj':
    case 'tscl':
    case 'code':
    case 'vers':
      return readValue<std::int32_t>(source);
  }
  return std::nullopt;
}

std::optional<std::int64_t> readLongInteger(OSType type, const void* source) {
  switch (type) {
    case 'comp':
      return readValue<std::int64_t>(source);
    case 'ui64':
      // Limited before the cast, or values from 2^63 on would turn negative.
      return static_cast<std::int64_t>(std::min<std::uint64_t>(readValue<std::uint64_t>(source), INT64_MAX));
    case 'trcd':
      return readValue<TimeRecord>(source).value;
  }
  return std::nullopt;
}

SourceText::SourceText(OSType type, std::uint32_t size, const void* source, std::uint32_t room) {
  switch (type) {
    case 'pstr':
      if (size == 0) break;
      begin_ = static_cast<const char*>(source) + 1;
      // The length byte is not believed beyond the value: 10 in a value of 5 bytes gives 4
      // characters.
      length_ = std::min<std::uint32_t>(static_cast<unsigned char>(begin_[-1]), size - 1);
      break;
    case 'cstr':
      if (!source) break;
      begin_ = static_cast<const char*>(source);
      // Without a closing zero all `size` bytes count.
      length_ = static_cast<std::uint32_t>(strnlen(begin_, size));
      break;
    case 'cbuf':
      begin_ = static_cast<const char*>(source);
      length_ = size;
      break;
    case 'text': {
      const Handle text = readValue<Handle>(source);
      length_ = static_cast<std::uint32_t>(QRMemGetHandleSize(text, &error_));
      if (length_ == 0) break;
      // The lock comes before the pointer is taken and is kept as a member, because the contents
      // of a handle may move while it is unlocked.
      lock_.emplace(text);
      begin_ = *text;
      break;
    }
    // Whatever else comes is taken for a reference to a core string, so callers check isTextType
    // first.
    default: {
      const auto string = readValue<MRStringRef>(source);
      const char* characters = MRStringPeekCString(string, encodingRoman);
      if (!characters) {
        // A `room` of 80 means 79 characters and the zero. It limits only strings that must be
        // copied.
        if (!MRStringGetCString(string, copy_,
                                static_cast<MRIndex>(std::min<std::size_t>(room, sizeof copy_)),
                                encodingRoman)) {
          error_ = bufferTooSmall;
        }
        characters = copy_;
      }
      begin_ = characters;
      length_ = static_cast<std::uint32_t>(std::strlen(characters));
    }
  }
}

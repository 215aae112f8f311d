/*
 * Builds typed values for conversion tests, runs one conversion and turns its outcome into a short
 * string that a test can compare. The makers store either plain bytes or the bits of a handle or
 * reference, with an owner that frees the target when the last copy of the value goes. The
 * converting function checks the end of the buffer, then the error, then the length, and only then
 * lets the result be read according to its type. Showing a result that is a handle also disposes
 * of it, so it can be shown just once.
 */
#include "tests/dataobjects/values.h"

#include <cstring>
#include <sstream>

#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/errors.h"

std::string typeName(OSType type) {
  return {static_cast<char>(type >> 24), static_cast<char>(type >> 16), static_cast<char>(type >> 8),
          static_cast<char>(type)};
}

Value handleValue(OSType type, const std::string& contents) {
  Handle handle = nullptr;
  QRMemPtrToHand(contents.data(), &handle, static_cast<Size>(contents.size()));
  // The bytes of the value are the handle itself, not the text behind it, so the value must live
  // as long as anything uses these bytes.
  Value value = valueOf(type, handle);
  value.owner = std::shared_ptr<const void>(handle, [handle](const void*) { QRMemDisposeHandle(handle); });
  return value;
}

Value objectValue(OSType type, const void* object) {
  Value value = valueOf(type, object);
  value.owner = std::shared_ptr<const void>(object, [](const void* each) { MRRelease(each); });
  return value;
}

Value numberObject(double number) {
  return objectValue('mrnm', MRNumberCreate(nullptr, kMRNumberFloat64, &number));
}

Value textValue(OSType type, const std::string& text) {
  switch (type) {
    case 'pstr':
      // The length goes in front as one byte, so "abc" becomes 3, 'a', 'b', 'c'; the text may have
      // at most 255 bytes.
      return {type, static_cast<char>(text.size()) + text, nullptr};
    case 'cstr':
      return {type, text + '\0', nullptr};
    case 'text':
      return handleValue(type, text);
    case 'mrst':
    case 'mrms':
      return objectValue(type, MRStringCreateWithCString(nullptr, text.c_str(), encodingUTF8));
  }
  return {type, text, nullptr};
}

namespace {

template <typename T>
T read(const char* bytes) {
  // The bytes need not be aligned for T, so they are copied instead of cast; T must be trivially
  // copyable.
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

std::string contents(Handle handle) {
  std::string bytes(*handle, QRMemGetHandleSize(handle));
  QRMemDisposeHandle(handle);
  return bytes;
}

struct List {
  template <typename... T>
  explicit List(T... values) {
    // Ten digits keep 1234567.5 as it is, where the default of six would print 1.23457e+06. The
    // separator is empty for the first value only: 1 and 2 give "1,2".
    text.precision(10);
    const char* separator = "";
    ((text << separator << values, separator = ","), ...);
  }
  std::ostringstream text;
};

std::string show(MRTypeRef object, const std::string& source) {
  const Owned<MRTypeRef> owner(object);
  const MRTypeID type = MRGetTypeID(object);
  if (type == MRBooleanGetTypeID())
    return MRBooleanGetValue(static_cast<MRBooleanRef>(object)) ? "true" : "false";
  if (type == MRDictionaryGetTypeID()) return "dictionary";
  if (type == MRNumberGetTypeID()) {
    const auto number = static_cast<MRNumberRef>(object);
    double value = 0;
    MRNumberGetValue(number, kMRNumberFloat64, &value);
    std::ostringstream text;
    text << MRNumberGetType(number) << ":" << value;
    return text.str();
  }
  if (type == MRDataGetTypeID()) {
    const auto data = static_cast<MRDataRef>(object);
    const std::string bytes(reinterpret_cast<const char*>(MRDataGetBytes(data)), MRDataGetLength(data));
    // Comes before the look at the size, so that eight bytes equal to the source show as "=" and
    // not as a number.
    if (bytes == source) return "=";
    return bytes.size() == sizeof(double) ? List(read<double>(bytes.data())).text.str() : bytes;
  }
  // What is left is taken for a string, so another kind of object needs its own branch above.
  char text[600];
  MRStringGetCString(static_cast<MRStringRef>(object), text, sizeof text, encodingUTF8);
  return text;
}

std::string show(OSType type, const char* bytes, std::uint32_t size, const std::string& source) {
  switch (type) {
    case 'int8':
      // Widened to int, as a stream prints an eight-bit integer as a character: 65 would show as
      // "A".
      return List(int{read<std::int8_t>(bytes)}).text.str();
    case 'uin8':
    case 'bool':
      return List(int{read<std::uint8_t>(bytes)}).text.str();
    case 'shor':
      return List(read<std::int16_t>(bytes)).text.str();
    case 'ui16':
      return List(read<std::uint16_t>(bytes)).text.str();
    case 'long':
    case 'tscl':
      return List(read<std::int32_t>(bytes)).text.str();
    case 'ui32':
    case 'mobj':
    case 'code':
      return List(read<std::uint32_t>(bytes)).text.str();
    case 'comp':
      return List(read<std::int64_t>(bytes)).text.str();
    case 'ui64':
      return List(read<std::uint64_t>(bytes)).text.str();
    case 'fixd':
      // The low 16 bits are the fraction: 98304 shows as 1.5.
      return List(read<Fixed>(bytes) / 65536.0).text.str();
    case 'sing':
      return List(read<float>(bytes)).text.str();
    case 'doub':
    case 'mtme':
      return List(read<double>(bytes)).text.str();
    case 'fpnt': {
      const auto p = read<FixedPoint>(bytes);
      return List(p.x / 65536.0, p.y / 65536.0).text.str();
    }
    case 'GVpt': {
      const auto p = read<Point>(bytes);
      return List(p.v, p.h).text.str();
    }
    case 'gvrt': {
      const auto r = read<Rect>(bytes);
      return List(r.top, r.left, r.bottom, r.right).text.str();
    }
    case 'pvpt': {
      const auto p = read<PVPoint>(bytes);
      return List(p.x, p.y).text.str();
    }
    case 'pvrt': {
      const auto r = read<PVRect>(bytes);
      return List(r.origin.x, r.origin.y, r.width, r.height).text.str();
    }
    case 'cRGB': {
      const auto c = read<RGBColor>(bytes);
      return List(c.red, c.green, c.blue).text.str();
    }
    case 'matr':
      return read<MatrixRecord>(bytes) == identityMatrix ? "identity" : "another matrix";
    case 'cbuf':
      return {bytes, size};
    case 'cstr':
      // The size counts the terminator here and the length byte below. It is at least 1 for both,
      // since hasRightSize has matched it before.
      return {bytes, size - 1};
    case 'pstr':
      return {bytes + 1, size - 1};
    case 0x2A2A2A2A:  // '****'
      return std::string(bytes, size) == source ? "=" : "another value";
    case 'text':
      return contents(read<Handle>(bytes));
    case 'hndl':
    case 'pict':
    case 'kmat': {
      const std::string inHandle = contents(read<Handle>(bytes));
      return inHandle == source ? "=" : inHandle;
    }
  }
  // Types without a case end here and have their bytes read as a reference, so a new plain type
  // must get a case.
  return show(read<MRTypeRef>(bytes), source);
}

// What the text types say about their length beside `actualSize`.
bool hasRightSize(OSType type, const char* bytes, std::uint32_t size) {
  if (type == 'cstr') return std::strlen(bytes) + 1 == size;
  return type != 'pstr' || static_cast<unsigned char>(*bytes) + 1u == size;
}

}  // namespace

std::string converted(const Value& value, OSType to, std::uint32_t room) {
  // One byte more than the conversion is told of: with room for 4, the byte at index 4 must keep
  // its mark.
  std::string buffer(room + 1, '\x7F');
  // A value that no failure should leave behind: a conversion that fails without setting the size
  // to 0 is reported, even if the error itself was expected.
  std::uint32_t size = 12345;
  const OSErr error = ComponentMessageCoerceValueToType(to, room, buffer.data(), value.type,
                                                        static_cast<std::uint32_t>(value.bytes.size()),
                                                        value.bytes.data(), &size);
  if (buffer[room] != '\x7F') return "wrote beyond the end";
  if (error != noErr && size != 0) return "an error with a size";
  if (error == unsupportedConversion) return "-";
  if (error == bufferTooSmall) return "!";
  if (error != noErr) return std::to_string(error);
  if (!hasRightSize(to, buffer.data(), size)) return "wrong size";
  return show(to, buffer.data(), size, value.bytes);
}

#include "objectmodel/names.h"

#include "dataobjects/parameters.h"
#include "host/mirel/data.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "objectmodel/core_values.h"

namespace {

Owned<MRStringRef> stringIn(std::string_view bytes, TextEncoding encoding) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, bytes.data(), static_cast<MRIndex>(bytes.size()), encoding, false));
}

bool writeIn(MRStringRef name, TextEncoding encoding, std::string* bytes) {
  const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, name, encoding, 0));
  if (data) {
    bytes->assign(reinterpret_cast<const char*>(MRDataGetBytes(data)),
                  static_cast<std::size_t>(MRDataGetLength(data)));
  }
  return data != nullptr;
}

}  // namespace

Owned<MRStringRef> nameFromStored(std::string_view stored) {
  const Owned<MRStringRef> name = stringIn(stored, encodingUTF8);
  return name ? name : stringIn(stored, encodingRoman);
}

std::string storedFormOf(MRStringRef name) {
  std::string bytes;
  // Some names in Halden Roman would be read as UTF-8.
  const bool isRoman = writeIn(name, encodingRoman, &bytes) && isSameName(nameFromStored(bytes), name);
  if (!isRoman) writeIn(name, encodingUTF8, &bytes);
  return bytes;
}

bool isSameName(MRStringRef one, MRStringRef other) {
  return one && other && MRStringCompare(one, other, kMRCompareCaseInsensitive) == 0;
}

OSErr setNameResult(ComponentMessage message, OSType type, MRStringRef name) {
  std::string bytes;
  const bool isRoman = writeIn(name, encodingRoman, &bytes);
  if (isRoman && type == 'cstr') return setResult(message, bytes);
  if (isRoman && bytes.size() <= 255) {
    const PascalText text(bytes);
    return SetNamedComponentMessageParameter(message, 0, 'rslt', 'pstr', text.size(), text, replyParameter);
  }
  return setResult(message, 'mrst', Owned<MRStringRef>::retained(name));
}

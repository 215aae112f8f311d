#include "objectmodel/names.h"

#include "dataobjects/parameters.h"
#include "host/mirel/data.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "objectmodel/core_values.h"

Owned<MRStringRef> nameFromStored(std::string_view stored) {
  const Owned<MRStringRef> name = coreString(stored, encodingUTF8);
  return name ? name : coreString(stored, encodingRoman);
}

std::string storedFormOf(MRStringRef name) {
  const std::optional<std::string> roman = encode(name, encodingRoman);
  // Some names in Halden Roman would be read as UTF-8.
  if (roman && isSameName(nameFromStored(*roman), name)) return *roman;
  return encode(name, encodingUTF8).value_or("");
}

bool isSameName(MRStringRef one, MRStringRef other) {
  return one && other && MRStringCompare(one, other, kMRCompareCaseInsensitive) == 0;
}

OSErr setNameResult(ComponentMessage message, OSType type, MRStringRef name) {
  const std::optional<std::string> roman = encode(name, encodingRoman);
  if (roman && type == 'cstr') return setResult(message, *roman);
  if (roman && roman->size() <= 255) {
    const PascalText text(*roman);
    return SetNamedComponentMessageParameter(message, 0, 'rslt', 'pstr', text.size(), text, replyParameter);
  }
  return setResult(message, 'mrst', Owned<MRStringRef>::retained(name));
}

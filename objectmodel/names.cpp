#include "objectmodel/names.h"

#include "dataobjects/parameters.h"
#include "host/mirel/data.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "objectmodel/core_values.h"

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

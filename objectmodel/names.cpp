/*
 * Compares names, where NULL matches nothing, not even another NULL, and answers with a name or,
 * when there is none, memFullErr.
 */
#include "objectmodel/names.h"

#include "dataobjects/parameters.h"
#include "host/mirel/data.h"
#include "host/pascal_text.h"
#include "objectmodel/core_values.h"

bool isSameName(MRStringRef one, MRStringRef other) {
  return one && other && MRStringCompare(one, other, kMRCompareCaseInsensitive) == 0;
}

OSErr setNameResult(ComponentMessage message, const Owned<MRStringRef>& name) {
  return name ? setResult(message, 'mrst', name) : memFullErr;
}

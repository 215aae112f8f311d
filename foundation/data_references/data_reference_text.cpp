/*
 * Reads a URL reference as a string, exchanges the separators in a name and joins path parts. The
 * results are owned strings, empty when they could not be made.
 */
#include "foundation/data_references/data_reference_text.h"

#include <vector>

#include "foundation/data_references.h"
#include "foundation/text/string_handles.h"
#include "host/text.h"

Owned<MRStringRef> textOfURLReference(Handle dataRef) {
  return Owned<MRStringRef>(KMMRStringCreateWithCStringHandle(nullptr, dataRef, encodingASCII));
}

Owned<MRStringRef> exchangeColonsAndSlashes(MRStringRef text) {
  if (!text) return {};
  const MRIndex length = MRStringGetLength(text);
  std::vector<UniChar> units(static_cast<std::size_t>(length));
  MRStringGetCharacters(text, {0, length}, units.data());
  // Both exchanges happen in one step per unit, so nothing is changed back: "a:b/c" becomes
  // "a/b:c".
  for (UniChar& unit : units) unit = unit == ':' ? '/' : unit == '/' ? ':' : unit;
  return Owned<MRStringRef>(MRStringCreateWithCharacters(nullptr, units.data(), length));
}

Owned<MRStringRef> joinedPath(MRStringRef folder, char separator, MRStringRef rest) {
  const MRIndex length = MRStringGetLength(folder);
  // Only the end of the folder counts. An empty folder is not closed, so "" and "b" give "/b".
  const bool isClosed = length > 0 && MRStringGetCharacterAtIndex(folder, length - 1) == UniChar(separator);
  const Owned<MRMutableStringRef> path(MRStringCreateMutableCopy(nullptr, folder));
  if (!path) return {};
  const char text[] = {separator, '\0'};
  if (!isClosed) MRStringAppendCString(path, text, encodingASCII);
  MRStringAppend(path, rest);
  return Owned<MRStringRef>(MRStringCreateCopy(nullptr, path));
}

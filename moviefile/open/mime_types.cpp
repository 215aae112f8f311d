/*
 * Compares a MIME type with the numbered string lists in the resources of a classifier component,
 * one list for each selector.
 */
#include "moviefile/open/mime_types.h"

#include <string_view>

#include "host/components.h"
#include "host/pascal_text.h"
#include "kinemo/errors.h"

OSErr KMGetMIMETypeInfo_priv(const char* type, std::uint16_t length, OSType selector, void* info,
                             std::uint32_t* infoSize) {
  if (!type || length == 0 || !info || !infoSize || *infoSize != 1) return paramErr;
  if (selector != 'moov' && selector != 'dumb') return paramErr;
  bool& answer = *static_cast<bool*>(info);
  answer = false;
  const std::string_view wanted(type, length);
  const ComponentDescription classifier{'idlr', 'hmov', 0, 0, 0};
  const Component component = FindNextComponent(nullptr, &classifier);
  if (!component) {
    // Without the component one built-in type can still be recognised, so for 'moov' the answer is
    // set before the error is returned.
    if (selector == 'moov') answer = isSameText(wanted, "video/kinemo");
    return noHandlerFound;
  }
  const std::int16_t list = selector == 'moov' ? 10 : 11;
  for (std::int16_t index = 1; !answer; ++index) {
    Str255 known;
    const OSErr error = GetComponentIndString(component, known, list, index);
    // The list has no count: the first index that fails ends it. Failing at 1 means that no entry
    // could be read and is an error; failing later means no match.
    if (error != noErr) return index == 1 ? error : OSErr{noErr};
    answer = isSameText(wanted, charactersOf(known));
  }
  return noErr;
}

/*
 * Finds and opens components, turns component and codec codes into names, and keeps extra atoms at
 * the end of sample descriptions. The lookups go through FindSpecificComponent, and both name
 * functions fall back on the four characters of the code. The two atom functions share one layout:
 * a big-endian size that includes the head, a type, then the data.
 */
#include "streaming/components.h"

#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "kinemo/codecs.h"

namespace {

struct AtomHead {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

// Writes the code as a Pascal string. Big-endian order keeps the characters readable on any
// machine: 'abcd' becomes the length 4 followed by a, b, c, d.
void putCode(OSType code, Str255 name) {
  const Big<OSType> text = code;
  name[0] = sizeof text;
  std::memcpy(name + 1, &text, sizeof text);
}

}  // namespace

Component FindSpecificComponent(OSType type, OSType subtype, OSType manufacturer, std::uint32_t flags,
                                std::uint32_t flagsMask) {
  const ComponentDescription wanted{type, subtype, manufacturer, flags, flagsMask};
  return FindNextComponent(nullptr, &wanted);
}
OSErr OpenMoreSpecificComponent(OSType type, OSType subtype, OSType manufacturer,
                                ComponentInstance* instance) {
  constexpr OSErr thereIsNone = -3000;
  *instance = nullptr;
  const Component component = FindSpecificComponent(type, subtype, manufacturer, 0, 0);
  return component ? OpenAComponent(component, instance) : thereIsNone;
}
OSType GetComponentType(ComponentInstance instance, OSType* subtype) {
  ComponentDescription description{};
  // A failed call may have filled in part of the description, so it is cleared again and both
  // answers become 0.
  if (GetComponentInfo(instance, &description, nullptr) != noErr) description = {};
  if (subtype) *subtype = description.subtype;
  return description.type;
}

bool GetComponentName(OSType type, OSType subtype, Str255 name) {
  // 0 would match any component and give the name of an unrelated one.
  if (type == 0 || subtype == 0) return false;
  const Component component = FindSpecificComponent(type, subtype, 0, 0, 0);
  const OwnedHandle text(QRMemNewHandle(0));
  ComponentDescription description;
  if (component && GetComponentInfo(component, &description, text) == noErr && QRMemGetHandleSize(text) > 0) {
    // The length byte is copied along with the text. 256 is the full size of a Str255, so a longer
    // handle cannot run past name.
    std::memcpy(name, *Handle{text}, static_cast<std::size_t>(std::min<Size>(QRMemGetHandleSize(text), 256)));
    return true;
  }
  putCode(subtype, name);
  return false;
}

bool GetVideoCodecName(OSType codecType, Str255 name) {
  CodecNameSpecList* list = nullptr;
  // Put in first, so that name already holds the code if the list fails or lacks the codec.
  putCode(codecType, name);
  if (GetCodecNameList(&list, 0) != noErr) return false;
  bool isFound = false;
  for (int i = 0; !isFound && i < list->count; ++i) {
    const CodecNameSpec& spec = list->list[i];
    if (spec.type != codecType) continue;
    // The length byte counts only the characters, hence one more: a name of 5 letters takes 6
    // bytes.
    std::memcpy(name, spec.typeName, spec.typeName[0] + std::size_t{1});
    isFound = true;
  }
  // Only now, because spec refers into the list.
  DisposeCodecNameList(list);
  return isFound;
}

// Appends without looking for an atom of the same type; GetAtomInSampleDesc finds the first. The
// data must not lie in the description itself, since resizing can move its block.
OSErr AddAtomToSampleDesc(SampleDescriptionHandle description, OSType type, const void* data,
                          std::uint32_t size) {
  const Handle bytes = reinterpret_cast<Handle>(description);
  const Size before = QRMemGetHandleSize(bytes);
  // The stored size counts the head: 10 bytes of data make an atom of 18.
  const AtomHead head{static_cast<std::uint32_t>(sizeof(AtomHead)) + size, type};
  const OSErr error = QRMemSetHandleSize(bytes, before + Size{sizeof head} + static_cast<Size>(size));
  if (error != noErr) return error;
  // The handle is dereferenced only after the resize, when its address is settled.
  std::memcpy(*bytes + before, &head, sizeof head);
  std::memcpy(*bytes + before + sizeof head, data, size);
  (*description)->size = (*description)->size + static_cast<std::int32_t>(head.size);
  return noErr;
}

// The address returned lies inside the description and holds only until the handle is resized or
// disposed of.
OSErr GetAtomInSampleDesc(SampleDescriptionHandle description, OSType type, const void** data,
                          std::uint32_t* size) {
  constexpr OSErr notThere = -2106;
  // Atoms are looked for from this offset on, whatever kind of description it is.
  constexpr Size fields = 28;
  const Handle bytes = reinterpret_cast<Handle>(description);
  const Size end = QRMemGetHandleSize(bytes);
  AtomHead head;
  for (Size place = fields; end - place >= Size{sizeof head}; place += static_cast<Size>(head.size)) {
    std::memcpy(&head, *bytes + place, sizeof head);
    // A size of 0 would keep the loop in place for good, and one beyond the end would read outside
    // the handle. Either ends the search as not found.
    if (head.size < sizeof head || static_cast<Size>(head.size) > end - place) break;
    if (head.type != type) continue;
    *data = *bytes + place + sizeof head;
    *size = head.size - static_cast<std::uint32_t>(sizeof head);
    return noErr;
  }
  return notThere;
}

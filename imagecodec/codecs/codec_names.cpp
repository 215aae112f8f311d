// The list of compressors for menus.
#include <algorithm>
#include <cstring>
#include <vector>

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/errors.h"
#include "kinemo/memory.h"

namespace {

OSType typeOf(Component codec) {
  ComponentDescription description{};
  GetComponentInfo(codec, &description, nullptr);
  return description.subtype;
}

std::vector<CodecNameSpec> findCompressors(bool showsAll) {
  std::vector<CodecNameSpec> found;
  Component codec = nullptr;
  while ((codec = FindNextCodecComponent(codec, 0, true, installedCodecs))) {
    const OSType type = typeOf(codec);
    const auto hasType = [&](const CodecNameSpec& spec) { return spec.type == type; };
    // Without showsAll, the first compressor of a type in the registry's order stands for that
    // type, and later ones are left out.
    if (showsAll || std::none_of(found.begin(), found.end(), hasType))
      found.push_back({codec, type, {}, nullptr});
  }
  return found;
}

void setTypeName(CodecNameSpec& spec) {
  CodecInfo info;
  if (CachedGetCodecInfo(spec.codec, spec.type, true, &info) == noErr) {
    std::memcpy(spec.typeName, info.typeName, sizeof spec.typeName);
    // The first byte is the length of the text. If it were larger than the field allows, readers
    // would run on into the next field.
    spec.typeName[0] = std::min<std::uint8_t>(spec.typeName[0], sizeof spec.typeName - 1);
  } else {
    // Without a name the four characters of the type serve, after a length of 4. Big-endian order
    // puts them into memory in the order in which they are read.
    const Big<OSType> characters(spec.type);
    spec.typeName[0] = sizeof characters;
    std::memcpy(spec.typeName + 1, &characters, sizeof characters);
  }
}

// The caller owns the handle that is answered. NULL when memory is short or the component cannot
// be asked; a handle made until then is freed with its owner.
Handle copyName(Component codec) {
  OwnedHandle name(QRMemNewHandle(0));
  ComponentDescription ignored{};
  return name && GetComponentInfo(codec, &ignored, name) == noErr ? name.release() : nullptr;
}

// What the entry is listed under. A component without a name comes first.
ConstStr255Param sortName(const CodecNameSpec& spec, bool showsAll) {
  static constexpr unsigned char none[1] = {0};
  if (!showsAll) return spec.typeName;
  // An empty handle lacks even the length byte, so it must not be read as a string.
  const bool hasName = spec.name && QRMemGetHandleSize(spec.name) > 0;
  return hasName ? reinterpret_cast<ConstStr255Param>(*spec.name) : none;
}

}  // namespace

OSErr GetCodecNameList(CodecNameSpecList** list, std::int16_t showAll) {
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    if (!list) return paramErr;
    *list = nullptr;
    const bool showsAll = showAll != 0;
    std::vector<CodecNameSpec> found = findCompressors(showsAll);
    // The list counts in 16 bits with a sign, so entries beyond 32767 are dropped.
    const std::size_t count = std::min<std::size_t>(found.size(), INT16_MAX);
    found.resize(count);
    // The block is made before any name is copied, so a failure here leaves no handles behind. If
    // no compressor is found, the caller still gets a list, with a count of 0, and noErr.
    OSErr error = noErr;
    *list = reinterpret_cast<CodecNameSpecList*>(QRMemNewPtrClear(
        static_cast<Size>(offsetof(CodecNameSpecList, list) + count * sizeof(CodecNameSpec)), &error));
    if (!*list) return error;
    for (CodecNameSpec& spec : found) {
      setTypeName(spec);
      if (showsAll) {
        spec.name = copyName(spec.codec);
      } else {
        // Only after setTypeName, which still needs the codec to ask it. From here on the entry
        // stands for a type and not for one component.
        spec.codec = nullptr;
      }
    }
    // Sorting has to wait until all names are set. It is stable, so entries with equal names stay
    // in the registry's order.
    std::stable_sort(found.begin(), found.end(), [&](const CodecNameSpec& a, const CodecNameSpec& b) {
      return rRelStringFT(sortName(a, showsAll), sortName(b, showsAll)) < 0;
    });
    (*list)->count = static_cast<std::int16_t>(count);
    std::copy(found.begin(), found.end(), (*list)->list);
    return noErr;
  });
}

OSErr DisposeCodecNameList(CodecNameSpecList* list) {
  InitCodecManager();
  if (!list) return paramErr;
  // The names belong to the list and go first, since their handles are found only in the block
  // that is freed after them. Entries without a name have NULL there, as do all those of a list
  // made without showAll.
  for (int i = 0; i < list->count; ++i) {
    if (list->list[i].name) QRMemDisposeHandle(list->list[i].name);
  }
  return QRMemDisposePtr(list);
}

#include <algorithm>
#include <new>

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagesequence/chain/abilities.h"
#include "imagesequence/chain/classes.h"
#include "imagesequence/sequences.h"
#include "kinemo/own_plug_ins/codec_abilities.h"

namespace {

bool writes(const CodecAbilities& way, OSType format, bool scaling) {
  constexpr std::uint32_t scales = 0x300800;
  return std::find(way.formats.begin(), way.formats.end(), format) != way.formats.end() &&
         (!scaling || (way.matrices && *way.matrices & scales));
}

// The plain list of formats that some codecs have besides.
bool lists(Component codec, OSType format) {
  Handle resource = nullptr;
  if (GetComponentPublicResource(codec, codecFormats, 1, &resource) != noErr || !resource) return false;
  const OwnedHandle formats(resource);
  const auto* first = reinterpret_cast<const Big<OSType>*>(*resource);
  const auto* end = first + QRMemGetHandleSize(resource) / Size{sizeof *first};
  return std::find(first, end, format) != end;
}

}  // namespace

bool transferCodecAvailable(OSType source, OSType wanted, bool scaling) {
  return withoutExceptions([&]() -> bool {
    const auto all = startUsingCachedCodecCharacterizations();
    for (Component codec = FindNextCodecComponent(nullptr, source, false, installedCodecs); codec;
         codec = FindNextCodecComponent(codec, source, false, installedCodecs)) {
      const auto known = all->find(codec);
      if (known != all->end() && known->second) {
        for (const CodecAbilities& way : *known->second) {
          if (writes(way, wanted, scaling)) return true;
        }
      }
      if (!scaling && lists(codec, wanted)) return true;
    }
    return false;
  });
}

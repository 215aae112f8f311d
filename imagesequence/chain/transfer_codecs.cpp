/*
 * Tells whether an installed codec can turn pixels of one format into another, from the cached
 * descriptions of the codecs and, if nothing need be scaled, also from a codec's plain list of
 * formats.
 */
#include <algorithm>

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagesequence/chain/abilities.h"
#include "imagesequence/chain/classes.h"
#include "imagesequence/sequences.h"

namespace {

bool writes(const CodecAbilities& way, OSType format, bool scaling) {
  constexpr std::uint32_t scales = 0x300800;
  // One of these bits is enough. A way that says nothing of its matrices counts as unable to
  // scale.
  return std::find(way.formats.begin(), way.formats.end(), format) != way.formats.end() &&
         (!scaling || (way.matrices && *way.matrices & scales));
}

}  // namespace

bool transferCodecAvailable(OSType source, OSType wanted, bool scaling) {
  return withoutExceptions([&]() -> bool {
    const auto all = startUsingCachedCodecCharacterizations();
    for (Component codec = FindNextCodecComponent(nullptr, source, false, installedCodecs); codec;
         codec = FindNextCodecComponent(codec, source, false, installedCodecs)) {
      const auto known = all->find(codec);
      // A codec may be missing from the cache or stand there without a description; the search
      // then goes on.
      if (known != all->end() && known->second) {
        for (const CodecAbilities& way : *known->second) {
          if (writes(way, wanted, scaling)) return true;
        }
      }
      // Some codecs have a plain list besides.
      if (!scaling && listsFormat(codec, wanted)) return true;
    }
    return false;
  });
}

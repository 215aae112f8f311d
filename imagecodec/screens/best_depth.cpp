// Choosing the depth at which a codec works.
#include "imagecodec/codec_lookup.h"

namespace {

// In the order of their flags.
constexpr std::int16_t colorDepths[] = {1, 2, 4, 8, 16, 32, 24}, greyDepths[] = {33, 34, 36, 40};
constexpr int colorCount = 7, greyCount = 4;

// The depth that the codec has itself.
std::int16_t exactDepth(std::uint32_t depths, std::int16_t depth) {
  for (int i = 0; i < colorCount; ++i) {
    if (colorDepths[i] == depth) return depths >> i & 1 ? depth : 0;
  }
  for (int i = 0; i < greyCount; ++i) {
    if (greyDepths[i] == depth) return depths >> (colorCount + i) & 1 ? depth : 0;
  }
  return -1;  // no depth at all
}

// Takes the flag of a depth away when there is a higher one of its kind.
std::uint32_t withoutIfHigher(std::uint32_t flags, int i) {
  return flags >> (i + 1) ? flags & ~(1u << i) : flags;
}

}  // namespace

std::int16_t GetBestDepth(std::uint16_t depths, std::int16_t depth) {
  if (const std::int16_t exact = exactDepth(depths, depth); exact != 0) return exact > 0 ? exact : 0;
  std::uint32_t colors = depths & 0x7F, greys = depths >> colorCount & 0xF;
  const bool wantsGrey = depth > 32;
  const int bits = wantsGrey ? depth - 32 : depth;
  for (int i = 0; 1 << i < bits; ++i) {
    colors = withoutIfHigher(colors, i);
    if (i < greyCount) greys = withoutIfHigher(greys, i);
  }
  for (int i = 0; i < colorCount; ++i) {
    if (wantsGrey && i < greyCount && greys >> i & 1) return greyDepths[i];
    if (colors >> i & 1) return colorDepths[i];
  }
  for (int i = 0; i < greyCount; ++i) {
    if (greys >> i & 1) return greyDepths[i];
  }
  return 0;
}

std::int16_t GetBestCodecDepth(Component codec, OSType codecType, std::int16_t requestedDepth,
                               std::int16_t sourceDepth) {
  CodecInfo info;
  if (CachedGetCodecInfo(codec, codecType, true, &info) != noErr) return 0;
  return GetBestDepth(static_cast<std::uint16_t>(info.formatFlags),
                      requestedDepth ? requestedDepth : sourceDepth);
}

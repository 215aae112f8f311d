// Finding and opening codecs.
#pragma once

#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"

// Which codecs count: component flags under a mask.
struct CodecFlags {
  std::uint32_t flags = 0, mask = 0;
};
// Not those that only stand for a codec to download.
inline constexpr CodecFlags installedCodecs{0, componentIsMissingSoftware};

// The codec that one of the special values stands for; NULL when there is none, and for any other value.
Component FindCodecComponent(Component which, OSType codecType, bool isCompressor, CodecFlags flags = {});
// The next one in the registry's order; after NULL the first.
Component FindNextCodecComponent(Component previous, OSType codecType, bool isCompressor,
                                 CodecFlags flags = {});

[[nodiscard]] OSErr CachedGetCodecInfo(Component codec, OSType codecType, bool isCompressor, CodecInfo* info);

// An instance of the codec; when it does not open and was not named, of another one of the type. `opened`
// says whether the instance is new, and the caller closes it then: an instance that is given is answered as
// it is.
ComponentInstance OpenCodecComponent(Component codec, OSType codecType, bool isCompressor, CodecFlags flags,
                                     OSErr* error, bool* opened);

// The depth at which a codec with these depths, of CodecInfo::formatFlags, shall work when this one is
// wanted. 0: none.
std::int16_t GetBestDepth(std::uint16_t depths, std::int16_t depth);
std::int16_t GetBestCodecDepth(Component codec, OSType codecType, std::int16_t requestedDepth,
                               std::int16_t sourceDepth);

// Whether a compressor takes such pixels, or a decompressor makes them, as its list says (`codecFormats`).
bool listsFormat(Component codec, OSType format);

// Whether there is a decompressor for the image, or for one of the types that it names in its place.
bool isAnyDecompressorAvailable(ImageDescriptionHandle description);

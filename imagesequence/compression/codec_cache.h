// The compressors among which a compression sequence chooses, kept open from one frame to the next.
#pragma once

#include <memory>

#include "kinemo/codecs.h"

struct CachedCodec {
  Component component;
  ComponentInstance instance;  // NULL until it is used
  bool isOurs;                 // to close
  bool hasFailed;
  std::uint32_t flags;  // of the component
  CodecInfo info;

  std::uint16_t speed(bool isCompressor) const {
    return isCompressor ? info.compressionSpeed : info.decompressionSpeed;
  }
};
struct CodecCache {
  std::unique_ptr<CachedCodec[]> codecs;
  int count = 0;
  std::uint32_t seed = 0;  // of the registry, when the list was made

  CachedCodec* begin() const { return codecs.get(); }
  CachedCodec* end() const { return codecs.get() + count; }
};

// What the choice looks at. Without component flags any codec will do; of others one flag is enough.
struct CodecChoice {
  std::uint32_t componentFlags = 0;
  bool isCompressor = true;
  bool retriesFailed = false;
};
// The codec that this frame shall go through, open: the one that the client named, else the fastest, unless
// the client prefers others. NULL and an error when there is none.
CachedCodec* CacheChannelCodecs(ICMSequence sequence, const CodecChoice& choice, OSErr* error);

// Makes this codec the only choice.
[[nodiscard]] OSErr CacheCodec(ICMSequence sequence, Component codec);
// Forgets all codecs when one of them is no longer registered.
void ValidateCodecs(ICMSequence sequence);
void UncacheCodecs(ICMSequence sequence);

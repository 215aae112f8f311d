/*
 * Keeps the list of codecs that a sequence can choose from, with their open instances, and picks
 * one for each frame. CacheChannelCodecs first drops the list if a codec in it has vanished from
 * the registry, then builds it if there is none, and opens the named codec or the best of the
 * list. The caller takes part through hasFailed: it marks a codec that refused a frame, and the
 * choice passes over it from then on. Instances stay open until UncacheCodecs waits for
 * outstanding frames and closes those that were opened here.
 */
#include "imagesequence/compression/codec_cache.h"

#include <algorithm>
#include <new>

#include "host/handle_contents.h"
#include "imagecodec/codec_lookup.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// Zero and negative values are no components but leave the choice open, so they must not be
// opened.
bool isNamed(Component codec) { return Word(codec).to<std::intptr_t>() > 0; }

bool isRegistered(Component codec) {
  ComponentDescription description;
  return GetComponentInfo(codec, &description, nullptr) == noErr;
}

// The entry is cleared first. On failure it may be left half filled, which does no harm as fill
// does not count it and uses its place for the next codec.
bool read(Component component, OSType codecType, bool isCompressor, CachedCodec* codec) {
  ComponentDescription description;
  *codec = {};
  if (GetComponentInfo(component, &description, nullptr) != noErr ||
      CachedGetCodecInfo(component, codecType, isCompressor, &codec->info) != noErr) {
    return false;
  }
  codec->component = component;
  codec->flags = description.flags;
  return true;
}

OSErr fill(ICMSequence sequence, bool isCompressor) {
  const auto next = [&](Component codec) {
    return FindNextCodecComponent(codec, sequence->codecType, isCompressor);
  };
  // Counts first to know how much to allocate. The second pass is bounded by that number in case
  // the registry has grown in between. If one of 5 components cannot be read, the list has 4
  // entries in a row and one unused place behind them.
  int most = 0;
  for (Component codec = next(nullptr); codec; codec = next(codec)) ++most;
  if (most == 0) return noCodec;
  CodecCache& cache = sequence->codecCache;
  cache.codecs.reset(new (std::nothrow) CachedCodec[static_cast<std::size_t>(most)]);
  if (!cache.codecs) return memFullErr;
  for (Component codec = next(nullptr); codec && cache.count < most; codec = next(codec)) {
    if (read(codec, sequence->codecType, isCompressor, cache.end())) ++cache.count;
  }
  return cache.count > 0 ? noErr : noCodec;
}

CachedCodec* choose(ICMSequence sequence, const CodecChoice& choice) {
  const auto suits = [&](const CachedCodec& codec) {
    return !codec.hasFailed && (choice.componentFlags == 0 || codec.flags & choice.componentFlags);
  };
  CachedCodec* fastest = nullptr;
  for (CachedCodec& codec : sequence->codecCache) {
    if (choice.retriesFailed) codec.hasFailed = false;
    if (!suits(codec)) continue;
    // A smaller speed value means less time, so the smallest wins. Among equals the one registered
    // first stays.
    if (!fastest || codec.speed(choice.isCompressor) < fastest->speed(choice.isCompressor)) fastest = &codec;
  }
  Handle preferred = sequence->shared->preferredCodecs;
  if (!fastest || !preferred) return fastest;
  // The client's order decides here, not the speed. A preferred codec must still suit, so one that
  // has failed or lacks the flags is passed over, and the fastest remains if no preferred one is
  // left.
  for (const Component wanted : rowsIn<const Component>(preferred)) {
    for (CachedCodec& codec : sequence->codecCache) {
      if (codec.component == wanted && suits(codec)) return &codec;
    }
  }
  return fastest;
}

OSErr open(ICMSequence sequence, bool isCompressor, CachedCodec* codec) {
  if (codec->instance) return noErr;
  OSErr error;
  codec->instance =
      OpenCodecComponent(codec->component, sequence->codecType, isCompressor, {}, &error, &codec->isOurs);
  if (!codec->instance) return error;
  // Needed only for a new instance, since one that is already open returned above.
  if (sequence->timeBase) ImageCodecSetTimeBase(codec->instance, sequence->timeBase);
  return noErr;
}

// One that does not open leaves its place to the next best, and is tried again only when no other opens either.
CachedCodec* openBest(ICMSequence sequence, CodecChoice choice, OSErr* error) {
  OSErr refusal = noErr;
  while (CachedCodec* const codec = choose(sequence, choice)) {
    *error = open(sequence, choice.isCompressor, codec);
    if (*error == noErr) return codec;
    refusal = *error;
    codec->hasFailed = true;
    // Otherwise choose would clear the mark just made and offer the same codec again without end.
    choice.retriesFailed = false;
  }
  // A codec with an instance got its mark by refusing a frame and keeps it. One without an
  // instance merely did not open, so its mark is removed and the next frame may try it again.
  for (CachedCodec& codec : sequence->codecCache) codec.hasFailed = codec.hasFailed && codec.instance;
  *error = refusal == noErr ? OSErr{noCodec} : refusal;
  return nullptr;
}

}  // namespace

CachedCodec* CacheChannelCodecs(ICMSequence sequence, const CodecChoice& choice, OSErr* error) {
  *error = paramErr;
  if (sequence->kind == decompressionSequence) return nullptr;
  CodecCache& cache = sequence->codecCache;
  const std::uint32_t seed = GetComponentTypeModSeed(choice.isCompressor ? 'imco' : 'imdc');
  // The seed changes with the registry. The check only looks for codecs that are gone: while all
  // the listed ones are still registered, a new one is not taken up.
  if (cache.seed != seed) ValidateCodecs(sequence);
  // Stored after the check, because UncacheCodecs resets the whole cache and the seed with it.
  cache.seed = seed;
  *error = noErr;
  if (!cache.codecs) {
    *error = isNamed(sequence->wantedCodec) ? CacheCodec(sequence, sequence->wantedCodec)
                                            : fill(sequence, choice.isCompressor);
  }
  if (*error != noErr) return nullptr;
  // A named codec is the only entry and is opened without looking at hasFailed, so the caller has
  // to stop by itself when such a codec refuses.
  if (!isNamed(sequence->wantedCodec)) return openBest(sequence, choice, error);
  *error = open(sequence, choice.isCompressor, cache.begin());
  return *error == noErr ? cache.begin() : nullptr;
}

OSErr CacheCodec(ICMSequence sequence, Component codec) {
  if (sequence->kind == decompressionSequence) return paramErr;
  UncacheCodecs(sequence);
  CodecCache& cache = sequence->codecCache;
  cache.codecs.reset(new (std::nothrow) CachedCodec[1]{});
  if (!cache.codecs) return memFullErr;
  // Neither looked up nor opened here. Whether the component is usable shows when it is opened,
  // and its flags and info stay zero.
  cache.codecs[0].component = codec;
  cache.count = 1;
  return noErr;
}

void ValidateCodecs(ICMSequence sequence) {
  const CodecCache& cache = sequence->codecCache;
  if (!std::all_of(cache.begin(), cache.end(),
                   [](const CachedCodec& codec) { return isRegistered(codec.component); })) {
    UncacheCodecs(sequence);
  }
}

void UncacheCodecs(ICMSequence sequence) {
  for (const CachedCodec& codec : sequence->codecCache) {
    if (!codec.instance) continue;
    // A codec may still be reading pixels or writing data for a frame, so its instance must not be
    // closed before that is over.
    if (sequence->framesAreOutstanding) WaitSequenceDone(codec.instance, sequence, true);
    // The sequence would otherwise keep a pointer to a closed instance.
    if (sequence->codec == codec.instance) sequence->codec = nullptr;
    if (codec.isOurs) CloseComponent(codec.instance);
  }
  sequence->codecCache = {};
}

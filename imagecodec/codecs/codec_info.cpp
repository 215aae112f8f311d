// What codecs say about themselves, kept so that choosing one does not open them all each time.
#include <algorithm>
#include <array>

#include "foundation/mutexes.h"
#include "host/clock.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// An entry whose codec is NULL is free.
struct Entry {
  Component codec;
  std::uint32_t lastUse;  // in ticks
  CodecInfo info;
};

// Holds for as long as no codec comes or goes.
template <std::size_t size>
class InfoCache {
 public:
  explicit constexpr InfoCache(OSType componentType) : componentType_(componentType) {}

  // The answer points into the cache and holds only until the next call of find or add, which may
  // overwrite the entry. The codec must not be NULL, since that would match a free entry.
  const CodecInfo* find(Component codec) {
    const std::uint32_t seed = GetComponentTypeModSeed(componentType_);
    if (seed != seed_) entries_ = {};
    seed_ = seed;
    for (Entry& entry : entries_) {
      if (entry.codec != codec) continue;
      entry.lastUse = TickCount();
      return &entry.info;
    }
    return nullptr;
  }

  // In place of nothing, or of what was not used for the longest time.
  void add(Component codec, const CodecInfo& info) {
    const std::uint32_t now = TickCount();
    // Unsigned subtraction keeps the age right when the ticks wrap: a last use at 0xFFFFFFFB and a
    // present of 5 give 10. Free entries count as the oldest, so they are filled before a known
    // codec is pushed out.
    const auto age = [&](const Entry& entry) {
      return entry.codec ? std::int64_t{now - entry.lastUse} : std::int64_t{INT64_MAX};
    };
    *std::max_element(entries_.begin(), entries_.end(),
                      [&](const Entry& a, const Entry& b) { return age(a) < age(b); }) = {codec, now, info};
  }

 private:
  OSType componentType_;
  std::uint32_t seed_ = 0;
  std::array<Entry, size> entries_{};
};

// The codec manager's lock for them guards both.
constinit InfoCache<12> decompressors('imdc');
constinit InfoCache<3> compressors('imco');

// Special values must be resolved before this. OpenCodecComponent could otherwise open another
// codec of the type, whose answer would be kept under the wrong key. Failures are not kept, so the
// next call asks the codec again.
template <typename Cache>
OSErr getInfo(Cache& cache, Component codec, OSType codecType, bool isCompressor, CodecInfo* info) {
  if (const CodecInfo* known = cache.find(codec)) {
    *info = *known;
    return noErr;
  }
  bool isOpened;
  const ComponentInstance instance =
      OpenCodecComponent(codec, codecType, isCompressor, {}, nullptr, &isOpened);
  if (!instance) return noCodec;
  // Closes the instance on each way out, but only if it was opened here; an instance that was
  // passed in as the codec stays open.
  const OwnedInstance closed(isOpened ? instance : nullptr);
  // Filled apart from `info`, which so stays unchanged when the codec fails.
  CodecInfo answer{};
  const auto error = static_cast<OSErr>(ImageCodecGetCodecInfo(instance, &answer));
  if (error != noErr) return error;
  *info = answer;
  cache.add(codec, answer);
  return noErr;
}

}  // namespace

OSErr CachedGetCodecInfo(Component codec, OSType codecType, bool isCompressor, CodecInfo* info) {
  const MutexHold hold(InitCodecManager()->codecInfoLock);
  // For the best codec of a type, the search calls this function again for each candidate while
  // the lock is held, so the lock must admit the thread that already has it.
  if (Word(codec).to<std::intptr_t>() <= 0) codec = FindCodecComponent(codec, codecType, isCompressor);
  if (!codec) return noCodec;
  return isCompressor ? getInfo(compressors, codec, codecType, true, info)
                      : getInfo(decompressors, codec, codecType, false, info);
}

OSErr GetCodecInfo(CodecInfo* info, OSType codecType, Component codec) {
  InitCodecManager();
  if (!info) return paramErr;
  // Decompressors come first. If that fails, the answer is the one for compressors, with its
  // error.
  const OSErr error = CachedGetCodecInfo(codec, codecType, false, info);
  return error == noErr ? error : CachedGetCodecInfo(codec, codecType, true, info);
}

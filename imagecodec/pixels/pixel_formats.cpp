// The registry of pixel formats.
#include "imagecodec/pixel_formats.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>

#include "host/components.h"
#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/mutex.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"

namespace {

struct Registry {
  // Recursive: it is held while codecs open, which register their formats then.
  RecursiveMutex mutex;
  std::map<OSType, ICMPixelFormatInfo> formats GUARDED_BY(mutex);

  // What no codec has registered, since opening codecs can take long. Holds for as long as none comes or goes.
  std::set<OSType> unknown GUARDED_BY(mutex);
  std::uint32_t decompressorSeed GUARDED_BY(mutex) = 0, compressorSeed GUARDED_BY(mutex) = 0;
};

Registry& registry() {
  // Never destroyed: threads may still draw while the program ends.
  static auto* const registry = new Registry;
  return *registry;
}

// Compressed data and not pixels, whatever their codecs say.
bool isRefused(OSType format) {
  return format == 'dvhp' || format == 'dvhq' || format == 'dvh5' || format == 'dvh6';
}

// couldNotAsk keeps a codec that failed to open from being taken for one that does not know the
// format; such a result is not remembered, so the next call asks again.
enum class Answer { registered, unknown, couldNotAsk };

// Opens the codecs of a type until one of them has registered the format of that name.
Answer askCodecs(Registry& all, OSType type, OSType format) REQUIRES(all.mutex) {
  const ComponentDescription wanted{type, format, 0, 0, 0};
  auto answer = Answer::unknown;
  Component codec = nullptr;
  while ((codec = FindNextComponent(codec, &wanted))) {
    const ComponentInstance instance = OpenComponent(codec);
    // Nothing is asked of the instance. Opening alone makes a codec register its formats, so the
    // map is looked at right afterwards.
    CloseComponent(instance);
    if (all.formats.contains(format)) return Answer::registered;
    if (!instance) answer = Answer::couldNotAsk;
  }
  return answer;
}

bool isRegisteredByCodecs(Registry& all, OSType format) REQUIRES(all.mutex) {
  // Read before any codec opens, so a component that comes or goes during the search still shows
  // as a change at the next call.
  const std::uint32_t decompressors = GetComponentTypeModSeed('imdc');
  const std::uint32_t compressors = GetComponentTypeModSeed('imco');
  if (all.decompressorSeed != decompressors || all.compressorSeed != compressors) all.unknown.clear();
  all.decompressorSeed = decompressors;
  all.compressorSeed = compressors;
  if (all.unknown.contains(format)) return false;
  const Answer first = askCodecs(all, 'imdc', format);
  const Answer second = first == Answer::registered ? first : askCodecs(all, 'imco', format);
  if (first == Answer::unknown && second == Answer::unknown) all.unknown.insert(format);
  return second == Answer::registered;
}

ICMPixelFormatInfo infoOf(OSType format) {
  ICMPixelFormatInfo info{sizeof info};
  // A failed lookup gives zeros, and a size of 0 is how KMGetPixelFormatDepthForImageDescription
  // recognises it.
  if (ICMGetPixelFormatInfo(format, &info) != noErr) info = {};
  return info;
}

ICMPixelFormatInfo describeIndexed(OSType format) {
  ICMPixelFormatInfo info{sizeof info, pixelFormatIsIndexed | pixelFormatIsSupportedByGrevel};
  if (format == 1 || format > 32) info.flags |= pixelFormatIsMonochrome;
  info.bitsPerPixel[0] = static_cast<std::int16_t>(bitsOfDepth(format));
  return info;
}

ICMPixelFormatInfo describe(const PixelFormat& format) {
  ICMPixelFormatInfo info{sizeof info};
  if (format.code == 16 || format.code == 32) info.flags = pixelFormatIsSupportedByGrevel;
  if (format.hasAlpha()) info.flags |= pixelFormatHasAlphaChannel;
  if (format.kind == PixelKind::greys) info.flags |= pixelFormatIsMonochrome;
  if (format.kind == PixelKind::video) info.defaultGammaLevel = usualVideoGamma;
  const int planes = format.planeCount();
  // Rounds up: 6 pixels in 16 bytes make (128 + 5) / 6 = 22 bits, 2 pixels in 4 bytes make 33 / 2
  // = 16.
  info.bitsPerPixel[0] =
      static_cast<std::int16_t>((format.planes[0].bytes * 8 + format.pixels - 1) / format.pixels);
  if (planes == 1) return info;
  // The low bits of the flags hold the number of planes. A format with a single plane has returned
  // already, with its subsampling left at 0.
  info.flags |= static_cast<std::uint32_t>(planes);
  for (const PixelPart& part : format.parts) {
    if (part.bits == 0) continue;
    // Plane 0 keeps the rounded value from above. A part elsewhere that 2 pixels share, in a plane
    // whose rows are 2, gets its own bits and a subsampling of 2 both ways.
    if (part.plane != 0) info.bitsPerPixel[part.plane] = part.bits;
    info.horizontalSubsampling[part.plane] = part.plane == 0 ? 1 : part.sharedBy;
    info.verticalSubsampling[part.plane] = format.planes[part.plane].rows;
  }
  return info;
}

// False when it has no such row.
bool registerFromTable(OSType format) {
  const PixelFormat* const known = findPixelFormat(format);
  if (!known) return false;
  const ICMPixelFormatInfo info = describe(*known);
  return ICMSetPixelFormatInfo(format, &info) == noErr;
}

}  // namespace

void INIT_PixelFormatInfo() {
  // What is registered here is settled: a client that describes one of these formats later gets
  // paramErr.
  for (const OSType format : indexedFormats) {
    const ICMPixelFormatInfo info = describeIndexed(format);
    ICMSetPixelFormatInfo(format, &info);
  }
  // All others may be described by the codecs of a client, until somebody asks for them.
  for (const OSType format :
       {OSType{16}, OSType{24}, OSType{32}, OSType{'yuvs'}, OSType{'yuvu'}, OSType{'2vuy'}, OSType{'a2vy'}}) {
    registerFromTable(format);
  }
}

void TERM_PixelFormatInfo() {
  Registry& all = registry();
  const Lock lock(all.mutex);
  all.formats.clear();
}

OSErr ICMSetPixelFormatInfo(OSType format, const ICMPixelFormatInfo* info) {
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    // The size field itself has to be there, since it says how much of the record may be read.
    if (!info || info->size < Size{sizeof info->size} || isRefused(format)) return paramErr;
    Registry& all = registry();
    const Lock lock(all.mutex);
    const auto [place, isNew] = all.formats.try_emplace(format);
    if (!isNew) return paramErr;
    const std::int32_t size = std::min<std::int32_t>(info->size, sizeof *info);
    std::memcpy(&place->second, info, static_cast<std::size_t>(size));
    // The memcpy brought along the client's size, which may exceed this struct. A shorter record
    // leaves the rest of the new entry at 0.
    place->second.size = size;
    return noErr;
  });
}

OSErr ICMGetPixelFormatInfo(OSType format, ICMPixelFormatInfo* info) {
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    if (!info || info->size < Size{sizeof info->size}) return paramErr;
    if (format == 0) return depthErr;
    Registry& all = registry();
    const Lock lock(all.mutex);
    // Cheapest first: the registry, then the built-in table, then opening codecs. Each way that
    // succeeds leaves an entry in formats, on which at() below relies.
    if (!all.formats.contains(format) && !registerFromTable(format) && !isRegisteredByCodecs(all, format)) {
      return depthErr;
    }
    const ICMPixelFormatInfo& known = all.formats.at(format);
    // Kept aside because the memcpy overwrites info->size. With room for 12 bytes the caller gets
    // 12 and a size of 12; with more room than was registered, it gets the registered size.
    const std::int32_t room = info->size;
    std::memcpy(info, &known, std::min<std::size_t>(static_cast<std::size_t>(room), sizeof known));
    info->size = std::min(room, known.size);
    return noErr;
  });
}

std::int16_t KMGetPixelSize(OSType format) { return infoOf(format).bitsPerPixel[0]; }

Fixed KMGetPixelFormatGammaLevel(OSType format) { return infoOf(format).defaultGammaLevel; }

Fixed KMGetPixelFormatGammaLevelForDimensions(OSType format, std::int32_t width, std::int32_t height) {
  const Fixed gamma = KMGetPixelFormatGammaLevel(format);
  const bool isVideo = format == '2vuy' || format == 'r408' || format == 'v408' || format == 'a2vy';
  const bool isLarge = width > 839 && height > 647;
  // Both limits must be passed: 840 by 648 is large, 1920 by 540 is not. A format registered with
  // another gamma keeps it.
  return isVideo && isLarge && gamma == usualVideoGamma ? largeVideoGamma : gamma;
}

std::int16_t KMGetPixelFormatDepthForImageDescription(OSType format) {
  const ICMPixelFormatInfo info = infoOf(format);
  if (info.size == 0) return 24;
  // The order decides: alpha comes before greys, and a format up to 40 is its own depth even if
  // monochrome, so 1 stays 1. Only grey formats with higher codes become 40.
  if (info.flags & pixelFormatHasAlphaChannel) return 32;
  if (format <= 40) return static_cast<std::int16_t>(format);
  if (info.flags & pixelFormatIsMonochrome) return 40;
  return format == 'L555' || format == 'L565' || format == '5551' ? 16 : 24;
}

std::int16_t imageDepthOf(const PixMap& map) {
  const OSType format = formatOf(map);
  return isDepth(format) ? map.pixelSize : KMGetPixelFormatDepthForImageDescription(format);
}

// Writes one format at the cursor and moves the cursor past it, so the list needs room for one
// more. indexedFormat counts only at depth 8 and if it is not 0: depth 8 with 40 writes 40, depth
// 16 with 40 writes 16.
OSErr ICMListWantedPixelFormats(std::int16_t depth, Big<OSType>** cursor, OSType indexedFormat) {
  InitCodecManager();
  if (depth != 8 && depth != 16 && depth != 24 && depth != 32) return paramErr;
  *(*cursor)++ = depth == 8 && indexedFormat ? indexedFormat : static_cast<OSType>(depth);
  return noErr;
}

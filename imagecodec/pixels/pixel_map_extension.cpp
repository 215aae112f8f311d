// What a pixel map says in its extension: long rows and gammas.
#include <cstddef>

#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"

namespace {

constexpr std::uint16_t rowBytesMask = 0x7FFF;

PixMapExtension* extensionOf(const PixMap* map) {
  return map && map->extension ? reinterpret_cast<PixMapExtension*>(*map->extension) : nullptr;
}

OSErr makeExtension(PixMap* map) {
  // An extension that is there already may be a client's own block, so success here does not mean
  // that it can be written.
  if (map->extension) return noErr;
  OSErr error = noErr;
  map->extension = QRMemNewHandleClear(sizeof(PixMapExtension), &error);
  if (!map->extension) return error;
  PixMapExtension* extension = extensionOf(map);
  extension->size = static_cast<std::int32_t>(sizeof(PixMapExtension));
  extension->signature = 'pmEx';
  return noErr;
}

// Clients hang blocks of their own here, so nothing is written before it looks like one of these.
bool isSound(const PixMap* map) {
  const PixMapExtension* extension = extensionOf(map);
  if (!extension) return false;
  const Size size = QRMemGetHandleSize(map->extension);
  // The signature is read only if the whole record fits; a shorter block passes by its size field
  // alone, which is read only after the handle has been measured.
  const bool hasSignature = size >= Size{sizeof(PixMapExtension)};
  return size >= Size{offsetof(PixMapExtension, signature)} && extension->size == size &&
         (!hasSignature || extension->signature == 'pmEx');
}

using GammaField = Big<Fixed> PixMapExtension::*;

OSErr setGamma(PixMap* map, GammaField field, Fixed gamma) {
  InitCodecManager();
  if (!map) return paramErr;
  if (const OSErr error = makeExtension(map)) return error;
  if (!isSound(map)) return paramErr;
  extensionOf(map)->*field = gamma;
  return noErr;
}

// 0 stands for no gamma: there is no extension, or its own size ends before the field. The offset
// comes separately, as a member pointer does not tell it.
Fixed gammaOf(const PixMap* map, GammaField field, std::size_t offset) {
  InitCodecManager();
  const PixMapExtension* extension = extensionOf(map);
  return extension && extension->size > static_cast<std::int32_t>(offset) ? +(extension->*field) : 0;
}

// Turns a null handle into a null pointer, to which the Ptr setters answer with paramErr and the
// Ptr getters with 0.
PixMap* recordOf(PixMapHandle map) { return map ? *map : nullptr; }

}  // namespace

OSErr KMSetPixMapPtrRowBytes(PixMap* map, std::int32_t rowBytes) {
  InitCodecManager();
  if (!map || rowBytes <= 0) return paramErr;
  // A row of 16383 bytes still goes into the record, one of 16384 into the extension.
  constexpr std::int32_t longestInRecord = 0x3FFF;
  if (rowBytes <= longestInRecord) {
    map->rowBytes = static_cast<std::int16_t>(rowBytes | pixelMapMark);
    return noErr;
  }
  if (const OSErr error = makeExtension(map)) return error;
  if (!extensionOf(map) || QRMemGetHandleSize(map->extension) < Size{offsetof(PixMapExtension, signature)}) {
    return paramErr;
  }
  // The record gets its marker only after the extension holds the length, and a failure before
  // this leaves the row bytes of the record unchanged.
  extensionOf(map)->rowBytes = rowBytes;
  map->rowBytes = static_cast<std::int16_t>(rowBytesInExtension);
  return noErr;
}

std::int32_t KMGetPixMapPtrRowBytes(const PixMap* map) {
  InitCodecManager();
  if (!map) return 0;
  const auto field = static_cast<std::uint16_t>(map->rowBytes & rowBytesMask);
  // Any value but the marker is the length itself, even if an extension still holds one from
  // before.
  if (field != (rowBytesInExtension & rowBytesMask)) return field;
  const PixMapExtension* extension = extensionOf(map);
  constexpr std::int32_t offset = offsetof(PixMapExtension, rowBytes);
  return extension && extension->size > offset ? +extension->rowBytes : 0;
}

OSErr KMSetPixMapPtrGammaLevel(PixMap* map, Fixed gamma) {
  return setGamma(map, &PixMapExtension::gammaLevel, gamma);
}
OSErr KMSetPixMapPtrRequestedGammaLevel(PixMap* map, Fixed gamma) {
  return setGamma(map, &PixMapExtension::requestedGammaLevel, gamma);
}
Fixed KMGetPixMapPtrGammaLevel(const PixMap* map) {
  return gammaOf(map, &PixMapExtension::gammaLevel, offsetof(PixMapExtension, gammaLevel));
}
Fixed KMGetPixMapPtrRequestedGammaLevel(const PixMap* map) {
  return gammaOf(map, &PixMapExtension::requestedGammaLevel, offsetof(PixMapExtension, requestedGammaLevel));
}

OSErr KMSetPixMapHandleRowBytes(PixMapHandle map, std::int32_t rowBytes) {
  return KMSetPixMapPtrRowBytes(recordOf(map), rowBytes);
}
std::int32_t KMGetPixMapHandleRowBytes(PixMapHandle map) { return KMGetPixMapPtrRowBytes(recordOf(map)); }
OSErr KMSetPixMapHandleGammaLevel(PixMapHandle map, Fixed gamma) {
  return KMSetPixMapPtrGammaLevel(recordOf(map), gamma);
}
Fixed KMGetPixMapHandleGammaLevel(PixMapHandle map) { return KMGetPixMapPtrGammaLevel(recordOf(map)); }
OSErr KMSetPixMapHandleRequestedGammaLevel(PixMapHandle map, Fixed gamma) {
  return KMSetPixMapPtrRequestedGammaLevel(recordOf(map), gamma);
}
Fixed KMGetPixMapHandleRequestedGammaLevel(PixMapHandle map) {
  return KMGetPixMapPtrRequestedGammaLevel(recordOf(map));
}

// Fills copy with a record prepared for codecs and returns what DoSetPixelsState needs to undo the
// lock. For pixels in a handle, the address in the copy holds only while they stay locked, so the
// state goes back after the last use of the copy.
std::int32_t CleanUpPixMap(PixMap* copy, PixMapHandle map) {
  std::int32_t state = -1;
  if ((**map).version & pixelsInHandle) {
    // Read before LockPixels, so that pixels the caller had locked stay locked when the state is
    // put back.
    state = static_cast<std::int32_t>(GetPixelsState(map));
    LockPixels(map);
  }
  *copy = **map;
  copy->baseAddr = GetPixBaseAddr(map);
  if (static_cast<std::uint16_t>(copy->rowBytes) != rowBytesInExtension) copy->rowBytes &= rowBytesMask;
  constexpr std::int16_t preparedForCodecs = 4;
  copy->version = preparedForCodecs;
  if (copy->pixelFormat == Word()) copy->pixelFormat = copy->pixelSize;
  return state;
}

// -1 comes from pixels that were not in a handle, for which nothing was locked.
void DoSetPixelsState(PixMapHandle map, std::int32_t state) {
  if (map && state != -1) SetPixelsState(map, static_cast<std::uint32_t>(state));
}

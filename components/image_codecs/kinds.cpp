#include "kinds.h"

#include <algorithm>

#include "kinemo/offscreen_worlds.h"

Strip stripAt(const PixMap& map, const Rect& rect, int row, int rows) {
  if (!map.baseAddr) return {};
  const std::ptrdiff_t rowBytes = KMGetPixMapPtrRowBytes(&map);
  const std::ptrdiff_t down = rect.top + row - map.bounds.top, across = rect.left - map.bounds.left;
  return {reinterpret_cast<std::uint8_t*>(map.baseAddr) + down * rowBytes + across * map.pixelSize / 8,
          rowBytes, rect.right - rect.left, std::min<int>(rows, rect.bottom - rect.top - row), map.pixelSize};
}

bool isStopped(const ICMProgressProcRecord& progress, int row, int rows) {
  if (!progress.procedure || row % 64 != 0) return false;
  const auto done = static_cast<Fixed>((std::int64_t{row} << 16) / rows);
  return progress.procedure(1, done, progress.refCon) != noErr;
}

OSErr describeCodec(const ImageKind& kind, CodecInfo* info) {
  constexpr std::uint32_t lossless = 0x400;
  *info = {};
  info->typeName[0] = static_cast<std::uint8_t>(kind.name.size());
  std::copy(kind.name.begin(), kind.name.end(), info->typeName + 1);
  info->version = 1;
  info->vendor = 'vlmr';
  info->decompressFlags = info->compressFlags = kind.isLossless ? lossless : 0;
  info->formatFlags = kind.depths;
  info->compressionAccuracy = info->decompressionAccuracy = kind.isLossless ? 255 : 128;
  info->compressionSpeed = kind.compressionSpeed;
  info->decompressionSpeed = kind.decompressionSpeed;
  info->compressionLevel = kind.compressionLevel;
  info->minimumHeight = static_cast<std::int16_t>(kind.makeCoder(8, 0)->height());
  return noErr;
}

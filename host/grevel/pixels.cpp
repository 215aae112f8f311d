/*
 * Makes, copies and disposes of pixel map records, and reaches the pixels behind them. A record
 * owns its colour table and its extension, unless it describes a compressed image, but not its
 * pixels: these are neither copied nor freed here. The pixels lie at a plain address or, when the
 * version field says so, in a handle. pixelHandle() makes this distinction for the functions that
 * lock, query and address them.
 */
#include "host/grevel/pixels.h"

#include "host/grevel/colors/color_tables.h"
#include "host/grevel/devices.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/screens.h"
#include "host/grevel/thread_state.h"
#include "host/memory.h"

namespace {

// What belongs to the record and goes with it. In a record of a compressed image these fields are numbers.
void disposeParts(const PixMap& map) {
  if (map.packType == compressedPixels) return;
  if (map.colorTable) QRMemDisposeHandle(reinterpret_cast<Handle>(map.colorTable));
  if (map.extension) QRMemDisposeHandle(map.extension);
}

Handle pixelHandle(PixMapHandle map) {
  const bool inHandle = map && *map && (**map).version & pixelsInHandle;
  return inHandle ? reinterpret_cast<Handle>((**map).baseAddr) : nullptr;
}

}  // namespace

void setDepth(PixMap& map, int depth, CTabHandle colors) {
  map.pixelType = depth > 8 ? directColor : 0;
  map.pixelSize = static_cast<std::int16_t>(depth);
  // The upper half holds the number of channels, the lower half the bits of each: three of 8 or of
  // 5 bits, or a single one as deep as the pixel.
  map.components = depth == 32 ? 3 << 16 | 8 : depth == 16 ? 3 << 16 | 5 : 1 << 16 | depth;
  map.pixelFormat = 0;
  map.colorTable = colors;
}

OSErr setRowLength(PixMap& map, std::int32_t bytes) {
  // A row of 0x3FFC bytes still fits beside the mark; one of 0x4000 goes into the extension.
  if (bytes < 0x4000) {
    map.rowBytes = static_cast<std::int16_t>(bytes | pixelMapMark);
    return noErr;
  }
  if (!map.extension) {
    OSErr error;
    map.extension = QRMemNewHandleClear(sizeof(PixMapExtension), &error);
    // The record is still unchanged here, so it keeps its old row length.
    if (!map.extension) return error;
    auto* extension = reinterpret_cast<PixMapExtension*>(*map.extension);
    extension->size = static_cast<std::int32_t>(sizeof(PixMapExtension));
    extension->signature = 'pmEx';
  }
  // Clients hang blocks of their own here.
  if (QRMemGetHandleSize(map.extension) < Size{offsetof(PixMapExtension, signature)}) return paramErr;
  // An existing extension may be a client's block, hence the check that it reaches at least to the
  // end of the fields before the signature.
  reinterpret_cast<PixMapExtension*>(*map.extension)->rowBytes = bytes;
  map.rowBytes = static_cast<std::int16_t>(rowBytesInExtension);
  return noErr;
}

PixMapHandle newPixMap(int depth, const Rect& bounds, CTabHandle colors) {
  const CTabHandle table = newColorTable(colors, depth);
  const auto map = table ? reinterpret_cast<PixMapHandle>(QRMemNewHandleClear(sizeof(PixMap))) : nullptr;
  if (!map) {
    // The table may exist while the record does not, and nobody else would free it.
    QRMemDisposeHandle(reinterpret_cast<Handle>(table));
    return nullptr;
  }
  PixMap& record = **map;
  record.bounds = bounds;
  record.hRes = record.vRes = 72 << 16;
  // Only the mark, with a row length of 0. The cleared record has no pixel address either; the
  // caller supplies both.
  record.rowBytes = static_cast<std::int16_t>(pixelMapMark);
  setDepth(record, depth, table);
  return map;
}

PixMapHandle NewPixMap() {
  const PixMap& screen = **(**mainScreen()).pixMap;
  const PixMapHandle map = newPixMap(screen.pixelSize, {}, screen.colorTable);
  setDrawingError(map ? noErr : memFullErr);
  return map;
}

void CopyPixMap(PixMapHandle from, PixMapHandle to) {
  if (!from || !*from || !to || !*to) return;
  // Everything that can fail is done on this copy. The target loses its old parts only when the
  // new ones exist, so it survives a shortage of memory, and copying a record onto itself works.
  PixMap copy = **from;
  if (copy.packType != compressedPixels) {
    const CTabHandle colors = newColorTable(copy.colorTable, copy.pixelSize);
    Handle extension = copy.extension;
    if (!colors || (extension && QRMemHandToHand(&extension) != noErr)) {
      QRMemDisposeHandle(reinterpret_cast<Handle>(colors));
      setDrawingError(memFullErr);
      return;
    }
    // Without parts of its own the copy would share them with the source, and disposing of both
    // would free them twice. The pixel address stays shared.
    copy.colorTable = colors;
    copy.extension = extension;
  }
  disposeParts(**to);
  **to = copy;
  setDrawingError(noErr);
}

void DisposePixMap(PixMapHandle map) {
  if (!map || !*map) return;
  disposeParts(**map);
  QRMemDisposeHandle(reinterpret_cast<Handle>(map));
}

bool LockPixels(PixMapHandle map) {
  const Handle pixels = pixelHandle(map);
  // Pixels at a plain address need no lock; for them the answer just tells whether there are any.
  if (pixels) QRMemHSetState(pixels, QRMemHGetState(pixels) | lockedHandleState);
  return GetPixBaseAddr(map) != nullptr;
}

void UnlockPixels(PixMapHandle map) {
  if (const Handle pixels = pixelHandle(map)) {
    QRMemHSetState(pixels, static_cast<std::uint8_t>(QRMemHGetState(pixels) & ~lockedHandleState));
  }
}

std::uint32_t GetPixelsState(PixMapHandle map) {
  const Handle pixels = pixelHandle(map);
  // Pixels outside a handle have no state. Their 0 can be given to SetPixelsState(), which ignores
  // it for them.
  return pixels ? QRMemHGetState(pixels) : 0;
}

void SetPixelsState(PixMapHandle map, std::uint32_t state) {
  if (const Handle pixels = pixelHandle(map)) QRMemHSetState(pixels, static_cast<std::uint8_t>(state));
}

Ptr GetPixBaseAddr(PixMapHandle map) {
  // The address holds only until the handle's block moves, so lock the pixels before keeping it.
  if (const Handle pixels = pixelHandle(map)) return *pixels;
  return map && *map ? (**map).baseAddr : nullptr;
}

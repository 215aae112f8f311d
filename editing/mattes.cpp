/*
 * Copies, compares and disposes of mattes, which are pixel maps. A copy keeps its pixels in a
 * handle of its own, stored as the base address and marked by pixelsInHandle in the version.
 * DisposeMatte_priv goes by that mark to decide whether the pixels go with the map.
 */
#include "editing/mattes.h"

#include <cstring>

#include "host/memory.h"
#include "imagecodec/pixel_transfer.h"

// The caller owns the copy and gives it back through DisposeMatte_priv. After an error `copy` is
// NULL.
OSErr CopyMatte_priv(PixMapHandle matte, PixMapHandle* copy) {
  *copy = nullptr;
  const Ptr from = GetPixBaseAddr(matte);
  if (!from) return paramErr;
  const Rect bounds = (*matte)->bounds;
  const Size size = Size{KMGetPixMapHandleRowBytes(matte)} * (bounds.bottom - bounds.top);
  // Negative when the bounds have their bottom above their top.
  if (size < 0) return paramErr;
  OwnedHandle pixels(QRMemNewHandle(size));
  if (!pixels) return memFullErr;
  const PixMapHandle made = NewPixMap();
  if (made) CopyPixMap(matte, made);
  // CopyPixMap returns no error, so the base address shows whether it has worked.
  const bool isCopied = made && (*made)->baseAddr == (*matte)->baseAddr;
  if (!isCopied) {
    DisposePixMap(made);
    return memFullErr;
  }
  std::memcpy(*Handle{pixels}, from, static_cast<std::size_t>(size));
  (*made)->baseAddr = reinterpret_cast<Ptr>(pixels.release());
  (*made)->version = pixelsInHandle;
  *copy = made;
  return noErr;
}

// Two missing mattes are equal, a missing one and a real one are not.
bool EqualMatte(PixMapHandle a, PixMapHandle b) {
  if (!a || !b) return a == b;
  const PixMap &first = **a, &second = **b;
  if (first.rowBytes != second.rowBytes || first.pixelType != second.pixelType ||
      first.pixelSize != second.pixelSize || first.pixelFormat != second.pixelFormat ||
      std::memcmp(&first.bounds, &second.bounds, sizeof first.bounds) != 0) {
    return false;
  }
  const ColorTable &colors = **first.colorTable, &others = **second.colorTable;
  // `last` is an index, so 255 means 256 colors.
  const auto count = static_cast<std::size_t>(colors.last + 1);
  // Holds for both, as their bounds and row bytes are equal by now. Bytes that fill up a row are
  // compared too.
  const Size size = Size{KMGetPixMapHandleRowBytes(a)} * (first.bounds.bottom - first.bounds.top);
  return colors.last == others.last &&
         std::memcmp(colors.entries, others.entries, count * sizeof(ColorSpec)) == 0 &&
         std::memcmp(GetPixBaseAddr(a), GetPixBaseAddr(b), static_cast<std::size_t>(size)) == 0;
}

void DisposeMatte_priv(PixMapHandle matte) {
  if (!matte || !*matte) return;
  // Must come before the map is disposed of, which holds both the mark and the handle.
  if ((*matte)->version & pixelsInHandle) QRMemDisposeHandle(reinterpret_cast<Handle>((*matte)->baseAddr));
  DisposePixMap(matte);
}

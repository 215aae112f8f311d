#include "editing/mattes.h"

#include <cstring>

#include "host/memory.h"
#include "imagecodec/pixel_transfer.h"

OSErr CopyMatte_priv(PixMapHandle matte, PixMapHandle* copy) {
  *copy = nullptr;
  const Ptr from = GetPixBaseAddr(matte);
  if (!from) return paramErr;
  const Rect bounds = (*matte)->bounds;
  const Size size = Size{KMGetPixMapHandleRowBytes(matte)} * (bounds.bottom - bounds.top);
  if (size < 0) return paramErr;
  OwnedHandle pixels(QRMemNewHandle(size));
  if (!pixels) return memFullErr;
  const PixMapHandle made = NewPixMap();
  if (made) CopyPixMap(matte, made);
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

void DisposeMatte_priv(PixMapHandle matte) {
  if (!matte || !*matte) return;
  if ((*matte)->version & pixelsInHandle) QRMemDisposeHandle(reinterpret_cast<Handle>((*matte)->baseAddr));
  DisposePixMap(matte);
}

/*
 * Completes bitmaps to pixel maps of depth 1, so that other code has one kind of record to handle.
 * Pixel maps are copied as they are. Either way the base address still points at the source's
 * pixels, which must outlive the record.
 */
#include "imagecodec/picture_opcodes/pixel_drawing.h"

OwnedHandle colorsOfPort() {
  OwnedHandle colors(reinterpret_cast<Handle>(GetCTable(1)));
  if (!colors) return colors;
  RGBColor zero, one;
  GetBackColor(&zero);
  GetForeColor(&one);
  auto& table = *reinterpret_cast<ColorTable*>(*colors);
  table.seed = GetCTSeed();
  // Bits of 0 show the background colour, bits of 1 the foreground.
  table.entries[0] = {0, zero.red, zero.green, zero.blue};
  table.entries[1] = {1, one.red, one.green, one.blue};
  return colors;
}

WholeRecord::WholeRecord(const BitMap& source, BitmapColors colors)
    : handle_(QRMemNewHandleClear(sizeof(PixMap))) {
  if (!handle_) return;
  PixMap& record = **this;
  if (source.rowBytes & pixelMapMark) {
    record = static_cast<const PixMap&>(source);
    return;
  }
  static_cast<BitMap&>(record) = source;
  record.rowBytes = static_cast<std::int16_t>(record.rowBytes | pixelMapMark);
  record.hRes = record.vRes = 72 << 16;
  record.pixelSize = 1;
  record.components = 1 << 16 | 1;
  colors_ = colors == ofPort ? colorsOfPort() : OwnedHandle(reinterpret_cast<Handle>(GetCTable(1)));
  record.colorTable = reinterpret_cast<CTabHandle>(static_cast<Handle>(colors_));
  // A record without its colours is dropped, which operator bool then reports.
  if (!colors_) handle_.reset();
}

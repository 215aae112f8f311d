// The opcodes that hold pixels.
#include <algorithm>
#include <vector>

#include "host/grevel/colors/color_tables.h"
#include "host/grevel/copying/copy.h"
#include "host/grevel/pictures/packed_rows.h"
#include "host/grevel/pictures/picture_player.h"
#include "host/grevel/pictures/picture_stream.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screens.h"
#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "host/rastra.h"

namespace {

// The lowest bit of an opcode tells whether a mask follows: 0x0099 is 0x0098 with one.
enum : std::uint16_t { bitsOpcode = 0x0098, directBitsOpcode = 0x009A, withMask = 1 };

// The seed of every table that is no standard one. Its number means nothing elsewhere, and whoever reads the
// picture gives such a table a fresh one.
constexpr std::uint32_t foreignSeed = 256;

// Copies pixels from a column on to the beginning of a row. What lies behind them in the last byte becomes 0.
void cutRow(const Surface& surface, int v, int left, int right, std::uint8_t* row) {
  const std::size_t firstBit = std::size_t(left - surface.bounds.left) * surface.depth;
  const std::size_t bits = std::size_t(right - left) * surface.depth;
  const std::uint8_t* from = surface.row(v) + firstBit / 8;
  // `there` counts the source bytes that the pixels touch, which may be one more than they fill: 4
  // bits from bit 6 on fill one byte but lie in two. The byte behind the last one touched is not
  // read, since it may lie outside the surface.
  const std::size_t bytes = (bits + 7) / 8, there = (firstBit % 8 + bits + 7) / 8;
  if (const int shift = firstBit % 8; shift == 0) {
    std::copy(from, from + bytes, row);
  } else {
    for (std::size_t i = 0; i < bytes; ++i) {
      row[i] = static_cast<std::uint8_t>(from[i] << shift | (i + 1 < there ? from[i + 1] >> (8 - shift) : 0));
    }
  }
  // With 10 bits, two are in use in the last byte: 0xFF00 >> 2 ends in 0xC0, which keeps the upper
  // two.
  if (bits % 8) row[bytes - 1] &= 0xFF00 >> (bits % 8);
}

void writeColors(OpcodeWriter& out, std::span<const ColorSpec> colors, CTabHandle table) {
  // Seeds below 256 are written as they are and others become 256, which makes readColors ask for
  // a fresh one. No table counts as a foreign one.
  out.put(std::min(table ? +(**table).seed : foreignSeed, foreignSeed));
  out.put(std::uint16_t{0});  // flags
  out.put(static_cast<std::int16_t>(colors.size() - 1));
  out.bytes(colors.data(), colors.size_bytes());
}

// One opcode, with the pixels between two columns.
void recordStrip(const Surface& surface, const BitMap* source, const Rect& area, const Rect& from,
                 const Rect& to, std::int16_t mode, RgnHandle mask) {
  const int unit = packingUnit(surface.depth);
  const bool direct = surface.depth >= 16;
  const int pixelBytes = ((area.right - area.left) * surface.depth + 7) / 8;
  // Rows take an even number of bytes: 17 pixels of 1 bit fill 3 and are given 4.
  const int rowBytes = (pixelBytes + 1) & ~1;

  OpcodeWriter out((direct ? directBitsOpcode : bitsOpcode) | (mask ? withMask : 0));
  if (direct) out.put(std::uint32_t{0});
  // Rows have at most longestRow bytes, which leaves the two upper bits free. By these playBits
  // tells whether the fields of a pixel map follow.
  out.put(static_cast<std::uint16_t>(rowBytes | (surface.isPixelMap ? pixelMapMark : 0)));
  out.put(area);
  if (surface.isPixelMap) {
    const PixMap& map = *static_cast<const PixMap*>(source);
    const bool alpha = map.components.to<std::int32_t>() >> 16 == 4;
    out.put(std::int16_t{0});  // version
    out.put(std::int16_t{0});  // packType
    out.put(std::int32_t{0});  // packSize
    out.put(map.hRes.to<Fixed>());
    out.put(map.vRes.to<Fixed>());
    out.put(direct ? directColor : std::int16_t{0});
    out.put(static_cast<std::int16_t>(surface.depth));
    out.put(static_cast<std::int16_t>(!direct ? 1 : alpha ? 4 : 3));
    out.put(static_cast<std::int16_t>(!direct ? surface.depth : surface.depth == 16 ? 5 : 8));
    for (int i = 0; i < 3; ++i) out.put(std::int32_t{0});  // pixelFormat, colorTable, extension
    if (!direct) writeColors(out, surface.colors, map.colorTable);
  }
  out.put(from);
  out.put(to);
  out.put(mode);
  if (mask) {
    SpanList shape;
    readRegion(mask, shape);
    out.put(shape);
  }
  std::array<std::uint8_t, longestRow + 1> row;
  std::array<std::uint8_t, packedRoom(longestRow)> packed;
  // cutRow writes pixelBytes bytes. Where that number is odd, the byte that makes the row even
  // would otherwise be packed without having been set.
  row[rowBytes - 1] = 0;
  for (int v = area.top; v < area.bottom; ++v) {
    cutRow(surface, v, area.left, area.right, row.data());
    const std::size_t count = packRow(row.data(), rowBytes, unit, packed.data());
    out.put(static_cast<std::uint16_t>(count));
    out.bytes(packed.data(), count);
  }
}

struct RowFormat {
  int bytes, unit;
};

RowFormat rowFormatOf(const PixMap& record) {
  const bool bitmap = !(record.rowBytes & 0xC000);
  // A bitmap is packed by bytes, whatever its pixelSize says. The bit 0x4000 stays in the number
  // of bytes and makes it larger than longestRow, so playBits refuses such a row.
  return {record.rowBytes & 0x7FFF, bitmap ? 1 : packingUnit(record.pixelSize)};
}

bool readRow(const RowFormat& format, std::uint8_t* row) {
  std::uint16_t count;
  if (!readField(count)) return false;
  if (count > packedRoom(format.bytes)) return failPicture(pictureDamagedErr);
  // The count was compared with the room for this row, and a row has at most 0x7FFF bytes, so the
  // packed bytes fit. GetPixMapData sets no lower limit of its own.
  std::array<std::uint8_t, packedRoom(0x7FFF)> packed;
  if (!readBytes(packed.data(), count)) return false;
  return unpackRow(packed.data(), count, format.unit, row, format.bytes) || failPicture(pictureDamagedErr);
}

// Reads all rows. The memory grows with what really comes, because the bounds may be anything.
bool readRows(const RowFormat& format, int rows, Handle pixels) {
  constexpr Size firstStep = 1 << 20;
  const Size all = Size{rows} * format.bytes;
  Size room = 0;
  for (int i = 0; i < rows; ++i) {
    const Size at = Size{i} * format.bytes;
    if (at + format.bytes > room) {
      // The room begins with 1048576 bytes and doubles up to what all rows need: 4000 rows of 1000
      // bytes get 1048576, then 2097152, then 4000000. A picture that ends early fails in readRow
      // before the rest is asked for.
      room = std::min(all, std::max({firstStep, 2 * room, at + format.bytes}));
      if (QRMemSetHandleSize(pixels, room) != noErr) return failPicture(memFullErr);
    }
    // The handle is followed anew for each row, because a new size may have moved the bytes.
    if (!readRow(format, reinterpret_cast<std::uint8_t*>(*pixels) + at)) return false;
  }
  return true;
}

bool readRecord(PixMap& map) {
  std::int32_t packSize, hRes, vRes, pixelFormat, colorTable, extension;
  std::int16_t count, size;
  if (!readFields(map.version, map.packType, packSize, hRes, vRes, map.pixelType, map.pixelSize, count, size,
                  pixelFormat, colorTable, extension)) {
    return false;
  }
  // Only what describes the pixels is taken over: the rest would be followed as addresses.
  map.version = map.packType = 0;
  map.hRes = hRes;
  map.vRes = vRes;
  // The mask keeps the sign of a negative size out of the upper half. Three components of 8 bits
  // give 0x00030008.
  map.components = count << 16 | (size & 0xFFFF);
  const int depth = map.pixelSize;
  const bool known = depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16 || depth == 32;
  return known || failPicture(pictureDamagedErr);
}

OwnedHandle readColors() {
  ColorTable head;
  // The head is read by itself because `last` in it tells how many entries follow, from 1 to 256.
  if (!readBytes(&head, offsetof(ColorTable, entries))) return {};
  if (head.last < 0 || head.last > 255) {
    failPicture(pictureDamagedErr);
    return {};
  }
  const Size size = offsetof(ColorTable, entries) + sizeof(ColorSpec) * (head.last + 1);
  OwnedHandle colors(QRMemNewHandle(size));
  if (!colors) {
    failPicture(memFullErr);
    return {};
  }
  if (head.seed >= foreignSeed) head.seed = GetCTSeed();
  std::memcpy(*colors, &head, offsetof(ColorTable, entries));
  if (!readBytes(*colors + offsetof(ColorTable, entries), size - offsetof(ColorTable, entries))) return {};
  return colors;
}

// The pixels of a picture that is drawn in another size, in colours that lie between theirs. Only what the port
// shows is made. At its own size a picture shows what was copied when it was recorded, to the pixel.
class ScaledBits {
 public:
  ScaledBits(const PicturePlayer& player, const PixMap& map, const Rect& from, const Rect& to,
             std::int16_t mode) {
    // Whenever the constructor returns early, pixels_ stays empty, and playBits then draws the
    // pixels as they were read.
    if (sideOf(player.frame.left, player.frame.right) == sideOf(player.to.left, player.to.right) &&
        sideOf(player.frame.top, player.frame.bottom) == sideOf(player.to.top, player.to.bottom)) {
      return;
    }
    const GrevelPort& port = *currentPort();
    mode &= ~ditherMode;
    constexpr int leastDepth = 16;
    // Pixels are scaled here for 32-bit sources that are copied or blended onto a port with at
    // least 16 bits. A port that is itself recording gets them unscaled.
    const bool isSmooth = map.pixelSize == 32 && (mode == copyMode || mode == blendMode) && !port.picture &&
                          port.pixMap && (**port.pixMap).pixelSize >= leastDepth;
    const std::uint32_t width = sideOf(to.left, to.right), height = sideOf(to.top, to.bottom);
    const std::uint32_t oldWidth = sideOf(from.left, from.right), oldHeight = sideOf(from.top, from.bottom);
    Rect all;
    // `from` must lie wholly within the pixels, because the address of the first one is worked out
    // from its corner. bounds_ becomes the part of `to` that lies in the port.
    if (!isSmooth || (width == oldWidth && height == oldHeight) || !SectRect(&from, &map.bounds, &all) ||
        all != from || !SectRect(&to, &port.bounds, &bounds_)) {
      return;
    }
    const std::size_t rowBytes = std::size_t{4} * sideOf(bounds_.left, bounds_.right);
    // replace puts this number beside the mark in rowBytes: 4095 pixels take 16380 bytes and fit,
    // 4096 would take 16384 and reach into the upper two bits.
    if (rowBytes > longestRow) return;
    pixels_.resize(rowBytes * sideOf(bounds_.top, bounds_.bottom));
    const std::size_t oldRowBytes = map.rowBytes & 0x3FFF;
    char* const first = map.baseAddr +
                        (from.top - map.bounds.top) * static_cast<std::ptrdiff_t>(oldRowBytes) +
                        4 * (from.left - map.bounds.left);
    const RastraBuffer source{first, oldHeight, oldWidth, oldRowBytes};
    const RastraBuffer part{pixels_.data(), sideOf(bounds_.top, bounds_.bottom),
                            sideOf(bounds_.left, bounds_.right), rowBytes};
    // The size is that of the whole `to`, and the distances tell where the part lies in it: with
    // `to` from 100 and the port from 150 on, 50 columns are left out.
    if (RastraScalePart_ARGB8888(&source, width, height, sideOf(to.left, bounds_.left),
                                 sideOf(to.top, bounds_.top), &part) != noErr) {
      pixels_.clear();
    }
  }
  explicit operator bool() const { return !pixels_.empty(); }
  // Goes on with them in place of the others.
  void replace(PixMap* map, Rect* from, Rect* to) {
    // The map borrows the memory of pixels_, so this object must live until the drawing is done.
    // As `from`, `to` and the bounds become the same, nothing is scaled a second time.
    map->baseAddr = pixels_.data();
    map->rowBytes = static_cast<std::int16_t>(4 * (bounds_.right - bounds_.left) | pixelMapMark);
    map->bounds = *from = *to = bounds_;
  }

 private:
  static std::uint32_t sideOf(int first, int end) { return static_cast<std::uint32_t>(end - first); }

  Rect bounds_{};
  std::vector<char> pixels_;
};

}  // namespace

// What screens show may lie on several of them, in different forms, and pictures have none but Grevel's: it is
// copied aside.
static void recordCopy(GrevelPort& port, const BitMap* source, const Rect& from, const Rect& to,
                       std::int16_t mode, RgnHandle mask) {
  SpanList shown;
  pixelArea(source, shown);
  combine(shown, SpanList(from), SetOperation::intersect, shown);
  const Rect area = shown.bounds();
  GWorldPtr aside;
  // The world has the area as its bounds, so the copy keeps its coordinates and `from` still fits
  // when recordBits is called again. If the world cannot be made, nothing is recorded.
  if (shown.empty() || NewGWorld(&aside, 32, &area, nullptr, nullptr, noNewDevice) != noErr) return;
  copyIntoPixels(port, {source, area, area, copyMode}, *aside->pixMap);
  recordBits(port, *aside->pixMap, from, to, mode, mask);
  DisposeGWorld(aside);
}

void recordBits(GrevelPort& port, const BitMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                RgnHandle mask) {
  Rect area;
  const Surface surface(source);
  if (screenOf(source) || (!surface && PlainPart(source, from).surface))
    return recordCopy(port, source, from, to, mode, mask);
  if (!surface || !SectRect(&from, &surface.bounds, &area)) return;
  if (!std::exchange(port.picture->bitsFollow, false)) recordState(port);
  // A row must not exceed longestRow, so wide areas are cut into strips: at 32 bits, 5000 columns
  // give 4095 and 905. Each strip is recorded with the whole `from` and `to`, which scales them
  // alike.
  const int columns = longestRow * 8 / surface.depth;
  for (int left = area.left; left < area.right; left += columns) {
    Rect strip = area;
    strip.left = static_cast<std::int16_t>(left);
    strip.right = static_cast<std::int16_t>(std::min<int>(area.right, left + columns));
    recordStrip(surface, source, strip, from, to, mode, mask);
  }
}

void playBits(PicturePlayer& player, std::uint16_t code) {
  std::int32_t address;
  if (code >= directBitsOpcode && !readField(address)) return;
  PixMap map{};
  if (!readFields(map.rowBytes, map.bounds)) return;
  const bool isPixelMap = map.rowBytes & 0xC000;
  OwnedHandle colors;
  if (isPixelMap) {
    if (!readRecord(map)) return;
    // Direct pixels bring no colours along, so a table is made for them. `colors` owns either
    // table until the end, and the map just refers to it.
    if (code < directBitsOpcode) {
      colors = readColors();
      if (!colors) return;
    } else {
      colors.reset(reinterpret_cast<Handle>(newColorTable(nullptr, map.pixelSize)));
      if (!colors) return void(failPicture(memFullErr));
    }
    map.colorTable = reinterpret_cast<CTabHandle>(static_cast<Handle>(colors));
  }
  Rect from, to;
  std::int16_t mode;
  SpanList mask;
  if (!readFields(from, to, mode)) return;
  if (code & withMask && !readField(mask)) return;

  const RowFormat format = rowFormatOf(map);
  const int rows = map.bounds.bottom - map.bounds.top, columns = map.bounds.right - map.bounds.left;
  const int depth = isPixelMap ? map.pixelSize : 1;
  // Rows are read by their bytes but drawn by columns and depth, so the bytes must suffice for the
  // columns: 100 pixels of 8 bits need at least 100.
  if (rows < 0 || columns < 0 || format.bytes > longestRow ||
      std::int64_t{columns} * depth > std::int64_t{format.bytes} * 8) {
    return void(failPicture(pictureDamagedErr));
  }
  const OwnedHandle pixels(QRMemNewHandle(0));
  if (!pixels) return void(failPicture(memFullErr));
  // Without columns the rows are still read, which brings the stream behind this opcode.
  if (!readRows(format, rows, pixels) || rows == 0 || columns == 0) return;

  map.baseAddr = *pixels;
  to = player.mapped(to);
  ScaledBits scaled(player, map, from, to, mode);
  if (scaled) scaled.replace(&map, &from, &to);
  if (!(code & withMask)) {
    callProcedure<&GVProcs::bits>(&map, &from, &to, mode, nullptr);
    return;
  }
  ::map(mask, player.frame, player.to);
  // The mask has been mapped in the same way as `to`. Without a region nothing is drawn, because
  // null would mean that there is no mask.
  if (const TemporaryRegion region(mask); region)
    callProcedure<&GVProcs::bits>(&map, &from, &to, mode, region);
}

// The record gives the length and number of the rows, and `rows` must have room for all of them. A
// row that cannot be read ends the loop, and those behind it stay untouched.
OSErr GetPixMapData(const PixMap* record, void* rows) {
  const RowFormat format = rowFormatOf(*record);
  auto* row = static_cast<std::uint8_t*>(rows);
  for (int v = record->bounds.top; v < record->bounds.bottom; ++v, row += format.bytes) {
    if (!readRow(format, row)) break;
  }
  return GVError();
}

/*
 * Reads the pixel images of picture opcodes: head, optional colours and mask, then the rows.
 * readHead must come first, because it checks the bounds and row length on which the row functions
 * rely. From then on nextRow_ marks the place in the picture, and rows can only be taken in order,
 * by readRow, readRows or skipRows. readRows may stop early when memory is short, and the bounds
 * of the record then tell which rows it holds.
 */
#include "imagecodec/picture_opcodes/picture_pixels.h"

#include <algorithm>
#include <cstring>

#include "host/grevel/pictures.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "kinemo/handles.h"

namespace {

// readHead refuses longer rows, so skipRows can keep one on the stack.
constexpr int longestRow = 0x3FFE;  // bytes

// As they lie in the picture. What would be an address there is never followed.
struct StoredRecord {
  Big<std::int16_t> version, packType;
  Big<std::int32_t> packSize, hRes, vRes;
  Big<std::int16_t> pixelType, pixelSize, componentCount, componentSize;
  Big<std::int32_t> pixelFormat, colorTable, extension;
};
static_assert(sizeof(StoredRecord) == 36);

struct StoredPlace {
  BigRect from, to;
  Big<std::int16_t> mode;
};

bool isDirect(std::uint16_t opcode) { return opcode >= 0x009A; }
// Odd opcodes, such as 0x0091, 0x0099 and 0x009B, carry a mask region behind the place.
bool hasMask(std::uint16_t opcode) { return opcode & 1; }

}  // namespace

bool PicturePixels::isIn(std::uint16_t opcode) {
  return opcode == 0x0090 || opcode == 0x0091 || (opcode >= 0x0098 && opcode <= 0x009B);
}

OSErr PicturePixels::readHead(std::uint16_t opcode) {
  // Four bytes precede the row length only in the direct opcodes. An error here shows in the next
  // read, which looks at earlier errors too.
  if (isDirect(opcode)) skipPicData(4);
  Big<std::uint16_t> rowBytes;
  BigRect bounds;
  if (!readPicData(rowBytes) || !readPicData(bounds)) return GVError();
  record_.rowBytes = static_cast<std::int16_t>(rowBytes | pixelMapMark);
  record_.bounds = bounds;
  bottom_ = record_.bounds.bottom;
  nextRow_ = record_.bounds.top;
  // Either of the two high bits says that a full record follows. Otherwise it is a bitmap, which
  // gets 72 dpi, one bit per pixel and the colours of the port.
  if (rowBytes & 0xC000) {
    if (const OSErr error = readRecord(!isDirect(opcode))) return error;
  } else {
    record_.hRes = record_.vRes = 72 << 16;
    record_.pixelSize = 1;
    record_.components = 1 << 16 | 1;
    colors_ = colorsOfPort();
  }
  record_.colorTable = reinterpret_cast<CTabHandle>(static_cast<Handle>(colors_));
  const Rect& r = record_.bounds;
  // A row must hold its whole width: 100 pixels of 8 bits need 800 bits, so 98 bytes with 784 are
  // refused. Empty bounds pass.
  const std::int64_t bits = std::int64_t{r.right - r.left} * record_.pixelSize;
  if (r.bottom < r.top || r.right < r.left || rowLength() > longestRow ||
      bits > std::int64_t{rowLength()} * 8) {
    return pictureDamagedErr;
  }

  StoredPlace place;
  if (!readPicData(place)) return GVError();
  from_ = place.from;
  mode_ = place.mode;
  return hasMask(opcode) ? readMask() : OSErr{noErr};
}

OSErr PicturePixels::readRecord(bool hasColors) {
  StoredRecord stored;
  if (!readPicData(stored)) return GVError();
  record_.hRes = stored.hRes;
  record_.vRes = stored.vRes;
  record_.pixelType = stored.pixelType;
  record_.pixelSize = stored.pixelSize;
  // The count goes into the high word and the size into the low one: three components of 8 bits
  // make 0x00030008.
  record_.components = stored.componentCount << 16 | (stored.componentSize & 0xFFFF);
  const int depth = stored.pixelSize;
  // Only powers of two pass: 24 & 23 is 16, so a depth of 24 is refused.
  const bool isKnown = depth >= 1 && depth <= 32 && (depth & (depth - 1)) == 0;
  const bool isSound = stored.componentCount >= 1 && stored.componentCount <= 4 &&
                       stored.componentSize >= 1 && stored.componentSize <= 24;
  if (!isKnown || !isSound) return pictureDamagedErr;
  return hasColors ? readColors(stored.colorTable == 0) : OSErr{noErr};
}

// Without memory for them the pixels have the usual colours.
OSErr PicturePixels::readColors(bool mayBeNone) {
  ColorTable head;
  constexpr Size headSize = offsetof(ColorTable, entries);
  if (!rGetPicData(&head, headSize)) return GVError();
  if (head.last < 0 || head.last > 255) return pictureDamagedErr;
  constexpr std::uint32_t firstForeignSeed = 256;
  // Equal seeds stand for equal colours, so a seed from elsewhere could match a different table
  // here. A new one prevents that.
  if (head.seed >= firstForeignSeed) head.seed = GetCTSeed();
  const Size size = Size{sizeof(ColorSpec)} * (head.last + 1);
  colors_.reset(QRMemNewHandle(headSize + size));
  if (!colors_) {
    // The entries must still be passed over, or the place would be read from the middle of the
    // table.
    skipPicData(size);
    return GVError();
  }
  std::memcpy(*colors_, &head, headSize);
  if (!rGetPicData(*colors_ + headSize, size)) return GVError();
  constexpr std::uint16_t noColorsMark = 0x4B4F;
  // The mark counts only where the stored table address was 0. The entries lie in the picture even
  // then, so they are read before the table is dropped.
  if (mayBeNone && reinterpret_cast<ColorTable*>(*colors_)->entries[0].value == noColorsMark) colors_.reset();
  return noErr;
}

// The size counts its own two bytes. They are read first and put back at the head of the storage,
// so only size - 2 bytes follow.
OSErr PicturePixels::readMask() {
  Big<std::uint16_t> size;
  if (!readPicData(size)) return GVError();
  if (size < sizeof(RegionRecord) || size > 0x7FFF) return pictureDamagedErr;
  const OwnedHandle storage(QRMemNewHandle(size));
  if (!storage) {
    skipPicData(size - Size{sizeof size});
    return GVError() == noErr ? OSErr{memFullErr} : GVError();
  }
  std::memcpy(*storage, &size, sizeof size);
  if (!rGetPicData(*storage + sizeof size, size - Size{sizeof size})) return GVError();
  mask_.reset(KMNewRegionFromStorage(storage));
  return mask_ ? noErr : memFullErr;
}

// A copy of the record that is one row high makes GetPixMapData deliver just the next row. The row
// counts as taken even when this fails.
OSErr PicturePixels::readRow(void* row) {
  PixMap one = record_;
  one.bounds.top = 0;
  one.bounds.bottom = 1;
  ++nextRow_;
  return GetPixMapData(&one, row);
}

// Begins at the next unread row, so a further call fetches the following band into the same
// handle.
OSErr PicturePixels::readRows() {
  if (!pixels_) pixels_.reset(QRMemNewHandle(0));
  if (!pixels_) return memFullErr;
  record_.bounds.top = static_cast<std::int16_t>(nextRow_);
  // As many rows as fit in 1 MB: with 1024 bytes each, room is made for 1024 rows, then 2048, then
  // 4096.
  const int most = bottom_ - nextRow_, step = std::max((1 << 20) / std::max(rowLength(), 1), 1);
  // The memory grows with what really comes, because the bounds may be anything.
  int room = 0;
  for (int i = 0; i < most; ++i) {
    if (i == room) {
      room = std::min(most, std::max(2 * i, step));
      while (room > i && QRMemSetHandleSize(pixels_, Size{room} * rowLength()) != noErr) {
        // If 1024 rows do not fit at the start, 512 are tried, then halves down to 8, then 7, 6
        // and so on.
        room = room <= 8 ? room - 1 : room / 2;
      }
      // No more room: the rows read so far stay and make up this band.
      if (room <= i) break;
    }
    if (const OSErr error = readRow(*pixels_ + Size{i} * rowLength())) return error;
  }
  record_.bounds.bottom = static_cast<std::int16_t>(nextRow_);
  // The address is the handle itself, not the pixels, which the version tells whoever uses the
  // record.
  record_.baseAddr = reinterpret_cast<Ptr>(static_cast<Handle>(pixels_));
  record_.version = pixelsInHandle;
  // A shorter band is still a success; only not a single row where some were due is memFullErr.
  return nextRow_ > record_.bounds.top || most == 0 ? noErr : memFullErr;
}

void PicturePixels::skipRows() {
  char row[longestRow];
  while (!isAtEnd() && readRow(row) == noErr) {
  }
}

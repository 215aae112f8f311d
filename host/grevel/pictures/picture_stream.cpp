/*
 * Carries picture data between typed fields and the port's putPic and getPic procedures. When
 * writing, an OpcodeWriter gathers one opcode in a small buffer and hands it over when it is
 * destroyed. When reading, the fields go through readBytes(), which finds the player in the
 * thread's state and moves its position on. Failures are kept as the drawing error, where the
 * first one stays and stops further reading.
 */
#include "host/grevel/pictures/picture_stream.h"

#include <algorithm>

#include "host/grevel/pictures/picture_player.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/region_storage.h"
#include "host/memory.h"

// What the procedures take at once.
constexpr std::size_t longestPiece = 0x7FFF;

TemporaryRegion::TemporaryRegion(const SpanList& shape) : region_(NewRgn()) {
  const OSErr error = region_ ? writeRegion(shape, region_) : OSErr{memFullErr};
  if (error == noErr) return;
  failPicture(error);
  DisposeRgn(std::exchange(region_, nullptr));
}

// --- Writing

OpcodeWriter::~OpcodeWriter() {
  // The position in the picture must be even before the next opcode; play() skips this byte again.
  if (odd_) put(std::uint8_t{0});
  flush();
}

void OpcodeWriter::put(const SpanList& shape) {
  const TemporaryRegion region(shape);
  // Without memory for the region, a minimal record with its size and zeros takes its place, so
  // the opcode still has data of a valid length.
  if (!region)
    return bytes(std::array<char, sizeof(RegionRecord)>{0, sizeof(RegionRecord)}.data(),
                 sizeof(RegionRecord));
  bytes(*region, QRMemGetHandleSize(reinterpret_cast<Handle>(static_cast<RgnHandle>(region))));
}

void OpcodeWriter::bytes(const void* from, std::size_t count) {
  odd_ ^= count % 2;
  // Buffered bytes go out first, or a large block would overtake them.
  if (used_ + count > buffer_.size()) flush();
  auto* next = static_cast<const char*>(from);
  while (count > buffer_.size()) {
    // The procedures take a signed 16-bit count. 70000 bytes go as 32767, 32767 and 4466; a rest
    // of up to 512 would stay in the buffer.
    const std::size_t piece = std::min(count, longestPiece);
    callProcedure<&GVProcs::putPic>(next, static_cast<std::int16_t>(piece));
    next += piece;
    count -= piece;
  }
  std::memcpy(buffer_.data() + used_, next, count);
  used_ += count;
}

void OpcodeWriter::flush() {
  if (used_ > 0) callProcedure<&GVProcs::putPic>(buffer_.data(), static_cast<std::int16_t>(used_));
  used_ = 0;
}

// --- Reading

bool failPicture(OSErr error) {
  if (GVError() == noErr) LMSetGVErr(error);
  return false;
}

bool readBytes(void* to, std::size_t count) {
  PicturePlayer* player = threadState().player;
  if (!player) return failPicture(pictureDamagedErr);
  auto* next = static_cast<char*>(to);
  while (count > 0 && GVError() == noErr) {
    const auto piece = static_cast<std::int16_t>(std::min(count, longestPiece));
    callProcedure<&GVProcs::getPic>(next, piece);
    // The position moves here and not in the getPic procedure, so a replacement for that need not
    // know about it.
    player->index += piece;
    next += piece;
    count -= piece;
  }
  return GVError() == noErr;
}

bool skipBytes(std::size_t count) {
  std::array<char, 2048> dropped;
  while (count > 0) {
    const std::size_t piece = std::min(count, dropped.size());
    if (!readBytes(dropped.data(), piece)) return false;
    count -= piece;
  }
  return true;
}

bool readField(SpanList& shape) {
  std::uint16_t size;
  if (!readField(size)) return false;
  // The size counts its own two bytes, which have been read already; hence the shorter read below.
  if (size < sizeof(RegionRecord) || size > 0x7FFF) return failPicture(pictureDamagedErr);
  const OwnedHandle region(QRMemNewHandle(size));
  if (!region) return failPicture(memFullErr);
  reinterpret_cast<RegionRecord*>(*region)->size = static_cast<std::int16_t>(size);
  if (!readBytes(*region + sizeof size, size - sizeof size)) return false;
  readRegion(reinterpret_cast<RgnHandle>(static_cast<Handle>(region)), shape);
  return true;
}

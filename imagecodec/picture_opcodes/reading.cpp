/*
 * Takes apart what stands behind the head of an opcode, and keeps count of what is left.
 * Descriptions and mattes are read through OpcodeData, which refuses parts larger than the
 * remainder, so that a damaged size cannot lead into the next opcode. Callers finish with skip(),
 * which uses the same count to reach the end of the data.
 */
#include "imagecodec/picture_opcodes/reading.h"

#include <algorithm>
#include <iterator>

#include "imagecodec/picture_opcodes/picture_data.h"

OSErr OpcodeData::read(Handle to, std::int64_t count) {
  if (count > left_) return tooShort_;
  left_ -= count;
  return readIntoHandle(to, count);
}

OSErr OpcodeData::readDescription(OwnedHandle* description) {
  description->reset(QRMemNewHandle(0));
  if (!*description) return memFullErr;
  Big<std::int32_t> size;
  if (const OSErr error = read(*description, sizeof size)) return error;
  size = *reinterpret_cast<Big<std::int32_t>*>(**description);
  if (size < std::int32_t{sizeof(ImageDescription)}) return badDescription;
  // The size counts itself: for 100, 4 bytes have been read and 96 are still to come.
  if (const OSErr error = read(*description, size - std::int64_t{sizeof size})) return error;
  const std::int16_t depth = reinterpret_cast<const ImageDescription*>(**description)->depth;
  // Those of the pixel formats. A damaged one could ask for any amount of memory.
  constexpr std::int16_t depths[] = {0, 1, 2, 4, 8, 16, 24, 32, 33, 34, 36, 40, 48, 64, 128};
  const bool isSound = std::find(std::begin(depths), std::end(depths), depth) != std::end(depths);
  return isSound ? OSErr{noErr} : OSErr{badDescription};
}

// An earlier error is set aside while skipping and put back afterwards. A second call passes over
// nothing, as the count is then 0.
void OpcodeData::skip() {
  const OSErr error = GVError();
  LMSetGVErr(noErr);
  skipPicData(std::exchange(left_, 0));
  if (error != noErr) LMSetGVErr(error);
}

OSErr StoredMatte::read(const MatteHead& head, OpcodeData& data) {
  if (head.matteSize == 0) return noErr;
  if (const OSErr error = data.readDescription(&description_)) return error;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(static_cast<Handle>(description_));
  const std::int32_t size = (**description).dataSize;
  constexpr OSErr negativeSize = -3954;
  if (size < 0) return negativeSize;
  OwnedHandle bytes(QRMemNewHandle(0));
  if (!bytes) return memFullErr;
  if (const OSErr error = data.read(bytes, size)) return error;
  if (size == 0) return noErr;
  // get() goes by data_, which is therefore set only when there are bytes. A matte of size 0
  // counts as none.
  data_ = std::move(bytes);
  return SetCompressedPixMapInfo(&record_, description, *data_, size, nullptr, nullptr);
}

OSErr mapMask(RgnHandle mask, const Rect& frame, const Rect& to) {
  if (!mask) return noErr;
  MapRgn(mask, &frame, &to);
  return GVError();
}

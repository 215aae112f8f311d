/*
 * Draws through a decompression sequence whose frames are either a port's raw pixels or a single
 * colour, limited by a mask of marked tiles. begin describes the source port as an image for the
 * tile codec, opens the sequence and then attaches its extra data sources. draw and fill differ
 * only in the data they supply; both end in drawFrame, which reports the mask as changed before it
 * asks for the frame. A successful begin must therefore precede them.
 */
#include "output/sprites/tile_sequence.h"

#include "host/grevel/transfer.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/own_plug_ins/tile_images.h"
#include "kinemo/sequence_parameters.h"

namespace {

template <typename Record>
OSErr put(const Record& record, OwnedHandle* handle) {
  return QRMemPtrToHand(&record, handle->out(), sizeof record);
}

// The port's pixels, as an image that the tile codec draws.
OSErr describe(CGrafPtr port, OwnedHandle* out) {
  ImageDescriptionHandle description = nullptr;
  OSErr error = MakeImageDescriptionForPixMap(GetPortPixMap(port), &description);
  // Ownership passes before the error check, so each return below leaves the handle with the
  // caller's OwnedHandle.
  out->reset(reinterpret_cast<Handle>(description));
  if (error != noErr) return error;
  OwnedHandle pixels;
  // The extension keeps the codec value and depth of the plain pixels. It has to be filled in
  // here, because codec is overwritten with tileCodec further down.
  const TilePixels form{+(*description)->codec, static_cast<std::uint32_t>((*description)->depth)};
  error = put(form, &pixels);
  if (error == noErr) error = AddImageDescriptionExtension(description, pixels, tilePixels);
  if (error != noErr) return error;
  // The size is that of the port, not of its pixel map; draw starts at the same corner and counts
  // the same rows.
  Rect bounds;
  GetPortBounds(port, &bounds);
  (*description)->codec = tileCodec;
  (*description)->width = static_cast<std::int16_t>(bounds.right - bounds.left);
  (*description)->height = static_cast<std::int16_t>(bounds.bottom - bounds.top);
  return noErr;
}

}  // namespace

OSErr TileSequence::begin(CGrafPtr from, CGrafPtr to, const TileMap& tiles) {
  OwnedHandle description;
  OSErr error = describe(from, &description);
  if (error != noErr) return error;
  Rect place;
  GetPortBounds(to, &place);
  MatrixRecord matrix = identityMatrix;
  // Matrix offsets are 16.16 fixed-point numbers, so a left edge of 10 becomes 0xA0000.
  TranslateMatrix(&matrix, place.left * 0x10000, place.top * 0x10000);
  constexpr std::uint32_t usualAccuracy = 0x200;
  error =
      DecompressSequenceBegin(&sequence_, reinterpret_cast<ImageDescriptionHandle>(Handle{description}), to,
                              nullptr, nullptr, &matrix, ditherMode, nullptr, 0, usualAccuracy, anyCodec);
  if (error == noErr) error = SetDSequenceFlags(sequence_, sequenceFlushesWindow, sequenceFlushesWindow);
  return error == noErr ? addSources(tiles) : error;
}

OSErr TileSequence::addSources(const TileMap& tiles) {
  const auto add = [this](OSType type, std::int32_t number, Handle form, ImageSequenceDataSource** source) {
    return CDSequenceNewDataSource(sequence_, source, type, number,
                                   reinterpret_cast<ImageDescriptionHandle>(form), nullptr, Word());
  };
  // Both forms are kept in members: the destructor ends the sequence in its body, before the
  // members are destroyed.
  const TileRows rows{static_cast<std::uint32_t>(tiles.side()), static_cast<std::uint32_t>(tiles.rows())};
  OSErr error = put(rows, &tileForm_);
  if (error == noErr) error = add(tileMarks, 2, tileForm_, &mask_);
  // The marks are handed over only this once, all 32 words of them. Later frames merely announce
  // that they changed.
  if (error == noErr) error = CDSequenceSetSourceData(mask_, &tiles.marks(), sizeof(TileMap::Marks));
  ImageSequenceDataSource* alpha = nullptr;
  const Big<std::uint32_t> alphaForm[] = {2, 0};
  if (error == noErr) error = put(alphaForm, &alphaForm_);
  return error == noErr ? add('alfc', 1, alphaForm_, &alpha) : error;
}

OSErr TileSequence::draw(CGrafPtr from, std::uint16_t flags, std::uint16_t* answers) {
  const PixMapHandle map = GetPortPixMap(from);
  // The base address must not move while the frame is drawn. The error is kept in a variable so
  // that the pixels are unlocked either way.
  LockPixels(map);
  const Rect pixels = (*map)->bounds;
  Rect bounds;
  GetPortBounds(from, &bounds);
  const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  // Offset of the port's corner within the pixel map: 2 rows down and 3 pixels in, at 256 bytes a
  // row and 32 bits a pixel, gives 512 + 12 = 524.
  const std::ptrdiff_t start = std::ptrdiff_t{bounds.top - pixels.top} * rowBytes +
                               std::ptrdiff_t{bounds.left - pixels.left} * (*map)->pixelSize / 8;
  const OSErr error =
      drawFrame(GetPixBaseAddr(map) + start, rowBytes * (bounds.bottom - bounds.top), flags, answers);
  UnlockPixels(map);
  return error;
}

OSErr TileSequence::fill(const RGBColor& color, std::uint16_t* answers) {
  // Three big-endian components, six bytes in all, take the place of the pixels.
  const Big<std::uint16_t> data[] = {color.red, color.green, color.blue};
  return drawFrame(data, sizeof data, tilesAsUsual, answers);
}

OSErr TileSequence::drawFrame(const void* data, std::int32_t size, std::uint16_t flags,
                              std::uint16_t* answers) {
  CDSequenceChangedSourceData(mask_);
  return DecompressSequenceFrameS(sequence_, data, size, flags, answers, nullptr);
}

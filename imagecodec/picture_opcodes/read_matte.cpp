// Reading a matte and a matrix, and the pixels that they are for.
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/picture_opcodes/picture_pixels.h"
#include "imagecodec/picture_opcodes/reading.h"
#include "kinemo/matrices.h"

namespace {

// Draws the pixels, in parts where there is no memory for all of them. What the parts have in common tells
// where each belongs.
OSErr drawRows(PicturePixels& pixels, const MatrixRecord& matrix, const StoredMatte& matte,
               const Rect& matteRect) {
  while (!pixels.isAtEnd()) {
    if (const OSErr error = pixels.readRows()) return error;
    pixelProcedureOfPort()(&pixels.record(), &pixels.from(), &matrix, pixels.mode(), pixels.mask(),
                           matte.get(), matte.get() ? &matteRect : nullptr, drawsThroughPortsBits);
    if (const OSErr error = GVError()) return error;
  }
  return noErr;
}

OSErr draw(const MatteHead& head, const StoredMatte& matte, const Rect& frame, const Rect& to) {
  Big<std::uint16_t> opcode;
  if (!readPicData(opcode)) return GVError();
  if (!PicturePixels::isIn(opcode)) return pictureDamagedErr;
  PicturePixels pixels;
  OSErr error = pixels.readHead(opcode);
  if (error == noErr) error = mapMask(pixels.mask(), frame, to);
  if (error == noErr) {
    MatrixRecord matrix = head.matrix;
    MapMatrix(&matrix, &frame, &to);
    error = drawRows(pixels, matrix, matte, head.matteRect);
  }
  // The picture goes on behind the rows.
  if (error == memFullErr) pixels.skipRows();
  return error;
}

}  // namespace

void MatteOpcode(const Rect* frame, const Rect* to) {
  Big<std::uint32_t> length;
  MatteHead head;
  if (!readPicData(length)) return;
  if (length < sizeof head || length > INT32_MAX) return failDrawing(pictureDamagedErr);
  if (!readPicData(head)) return;
  OpcodeData data(std::int64_t{length} - std::int64_t{sizeof head}, pictureDamagedErr);
  // Of a later version nothing is known, so that Grevel draws the pixels as they are.
  if (head.version > 0) return data.skip();
  StoredMatte matte;
  const OSErr error = matte.read(head, data);
  data.skip();
  failDrawing(error == noErr ? draw(head, matte, *frame, *to) : error);
}

#include <algorithm>
#include <string_view>

#include "host/grevel/errors.h"
#include "host/grevel/ports.h"
#include "host/grevel/transfer.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/matrices.h"
#include "picture_file.h"
#include "referenced_data.h"

namespace {

struct Importer {
  DataPlace place;
  std::int64_t offset = 0, limit = INT64_MAX;
  CGrafPtr port = nullptr;  // NULL: the one that is current when the picture is drawn
  GDHandle device = nullptr;
  bool hasBounds = false;
  Rect bounds{};  // where it is drawn
};

OSErr openInstance(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Importer);
  return noErr;
}
OSErr closeInstance(Importer* self, ComponentInstance) {
  delete self;
  return noErr;
}

// --- The data

void beginAnew(Importer& self) {
  self.offset = 0;
  self.limit = INT64_MAX;
  self.hasBounds = false;
}
OSErr setDataReference(Importer* self, Handle reference, OSType type) {
  const OSErr error = copyPlace(reference, type, &self->place);
  if (error == noErr) beginAnew(*self);
  return error;
}
OSErr getDataReference(Importer* self, Handle* reference, OSType* type) {
  DataPlace copy;
  if (const OSErr error = copyPlace(self->place.reference, self->place.type, &copy)) return error;
  if (type) *type = copy.type;
  if (reference) *reference = copy.reference.release();
  return noErr;
}
OSErr setDataHandle(Importer* self, Handle data) {
  const OSErr error = placeOfHandle(data, &self->place);
  if (error == noErr) beginAnew(*self);
  return error;
}
OSErr setOffsetAndLimit(Importer* self, const std::int64_t* offset, const std::int64_t* limit) {
  if ((offset && *offset < 0) || (limit && *limit < 0)) return paramErr;
  self->offset = offset ? *offset : 0;
  self->limit = limit ? *limit : INT64_MAX;
  return noErr;
}

// Finds the picture behind its file's head.
struct FoundPicture {
  DataReader reader;
  std::int64_t start, size;
  PictureHead head;
};
OSErr find(const Importer& self, FoundPicture* found) {
  if (const OSErr error = found->reader.open(self.place)) return error;
  const std::int64_t end = std::min(self.limit, found->reader.size());
  if (end - self.offset < fileHeadSize + std::int64_t{sizeof found->head}) return pictureDamagedErr;
  found->start = self.offset + fileHeadSize;
  found->size = end - found->start;
  const OSErr error = found->reader.read(found->start, &found->head, sizeof found->head);
  return error == noErr && !isPicture(found->head) ? OSErr{pictureDamagedErr} : error;
}

OSErr read(const Importer& self, OwnedHandle* picture) {
  FoundPicture found;
  if (const OSErr error = find(self, &found)) return error;
  if (found.size > INT32_MAX) return memFullErr;
  picture->reset(QRMemNewHandle(static_cast<Size>(found.size)));
  if (!Handle{*picture}) return memFullErr;
  const HandleLock lock(*picture);
  return found.reader.read(found.start, *Handle{*picture}, found.size);
}

OSErr validate(Importer* self, std::uint8_t* isValid) {
  FoundPicture found;
  const OSErr error = find(*self, &found);
  *isValid = error == noErr;
  return noErr;
}

// --- Its place

OSErr getNaturalBounds(Importer* self, Rect* bounds) {
  FoundPicture found;
  if (const OSErr error = find(*self, &found)) return error;
  *bounds = frameOf(found.head.picture);
  OffsetRect(bounds, static_cast<std::int16_t>(-bounds->left), static_cast<std::int16_t>(-bounds->top));
  return noErr;
}
OSErr setBoundsRect(Importer* self, const Rect* bounds) {
  if (!bounds) return paramErr;
  self->bounds = *bounds;
  self->hasBounds = true;
  return noErr;
}
OSErr getBoundsRect(Importer* self, Rect* bounds) {
  if (!self->hasBounds) return getNaturalBounds(self, bounds);
  *bounds = self->bounds;
  return noErr;
}
// A picture cannot be turned.
OSErr setMatrix(Importer* self, const MatrixRecord* matrix) {
  Rect bounds;
  if (const OSErr error = getNaturalBounds(self, &bounds)) return error;
  if (matrix && !TransformRect(matrix, &bounds, nullptr)) return paramErr;
  return setBoundsRect(self, &bounds);
}
OSErr getMatrix(Importer* self, MatrixRecord* matrix) {
  Rect natural, bounds;
  OSErr error = getNaturalBounds(self, &natural);
  if (error == noErr) error = getBoundsRect(self, &bounds);
  if (error == noErr) RectMatrix(matrix, &natural, &bounds);
  return error;
}

OSErr setWorld(Importer* self, CGrafPtr port, GDHandle device) {
  self->port = port;
  self->device = device;
  return noErr;
}
OSErr getWorld(Importer* self, CGrafPtr* port, GDHandle* device) {
  if (port) *port = self->port;
  if (device) *device = self->device;
  return noErr;
}
// What is in the picture has modes of its own.
OSErr setGraphicsMode(Importer*, std::int32_t mode, const RGBColor*) {
  return mode == copyMode || mode == ditherMode ? noErr : paramErr;
}

// --- The picture

OSErr draw(Importer* self) {
  Rect to;
  OwnedHandle picture;
  OSErr error = getBoundsRect(self, &to);
  if (error == noErr) error = read(*self, &picture);
  if (error != noErr) return error;
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  if (self->port) SetGWorld(self->port, self->device);
  LMSetGVErr(noErr);
  DrawPicture(reinterpret_cast<PicHandle>(Handle{picture}), &to);
  error = GVError();
  SetGWorld(port, device);
  return error;
}
OSErr getAsPicture(Importer* self, PicHandle* out) {
  OwnedHandle picture;
  *out = nullptr;
  const OSErr error = read(*self, &picture);
  if (error == noErr) *out = reinterpret_cast<PicHandle>(picture.release());
  return error;
}
OSErr getImageCount(Importer*, std::uint32_t* count) {
  *count = 1;
  return noErr;
}
OSErr setImageIndex(Importer*, std::uint32_t index) { return index == 1 ? noErr : paramErr; }
OSErr getImageIndex(Importer*, std::uint32_t* index) { return getImageCount(nullptr, index); }
OSErr getTypes(Importer*, KMAtomContainer* list) { return declareTypes(list); }

}  // namespace

OSErr declareTypes(KMAtomContainer* list) {
  constexpr struct {
    OSType kind;
    std::string_view text;
  } all[] = {{'mime', "image/x-pict"}, {'mime', "image/pict"}, {'ext ', "pict,pct,pic"}, {'desc', "Picture"}};
  OSErr error = KMNewAtomContainer(list);
  for (const auto& [kind, text] : all) {
    if (error != noErr) break;
    error = KMInsertChild(*list, rootAtom, kind, 0, 0, static_cast<std::int32_t>(text.size()), text.data(),
                          nullptr);
  }
  if (error != noErr && *list) {
    KMDisposeAtomContainer(*list);
    *list = nullptr;
  }
  return error;
}

std::span<const ComponentOperation> importerOperations() {
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<openInstance>},
      {closeComponentSelector, receiveCall<closeInstance>},
      {GraphicsImportSetDataReferenceSelector, receiveCall<setDataReference>},
      {GraphicsImportGetDataReferenceSelector, receiveCall<getDataReference>},
      {GraphicsImportSetDataHandleSelector, receiveCall<setDataHandle>},
      {GraphicsImportSetDataReferenceOffsetAndLimit64Selector, receiveCall<setOffsetAndLimit>},
      {GraphicsImportValidateSelector, receiveCall<validate>},
      {GraphicsImportGetMIMETypeListSelector, receiveCall<getTypes>},
      {GraphicsImportGetNaturalBoundsSelector, receiveCall<getNaturalBounds>},
      {GraphicsImportSetBoundsRectSelector, receiveCall<setBoundsRect>},
      {GraphicsImportGetBoundsRectSelector, receiveCall<getBoundsRect>},
      {GraphicsImportSetMatrixSelector, receiveCall<setMatrix>},
      {GraphicsImportGetMatrixSelector, receiveCall<getMatrix>},
      {GraphicsImportSetGWorldSelector, receiveCall<setWorld>},
      {GraphicsImportGetGWorldSelector, receiveCall<getWorld>},
      {GraphicsImportSetGraphicsModeSelector, receiveCall<setGraphicsMode>},
      {GraphicsImportDrawSelector, receiveCall<draw>},
      {GraphicsImportGetAsPictureSelector, receiveCall<getAsPicture>},
      {GraphicsImportGetImageCountSelector, receiveCall<getImageCount>},
      {GraphicsImportSetImageIndexSelector, receiveCall<setImageIndex>},
      {GraphicsImportGetImageIndexSelector, receiveCall<getImageIndex>},
  };
  return operations;
}

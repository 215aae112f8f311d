/*
 * Measures, draws and converts the one picture in some referenced data, and leaves what depends on
 * the kind of file to the PictureFormat that the instance was opened with. The data has to be set
 * first; doing so resets the offset, the limit and the bounds. Nothing read is kept: each call
 * that needs the file opens it again through withFile, which hands the format the chosen part. A
 * format gives a recorded picture or pixels, and read turns pixels into a picture for clients and
 * for the exporter, while draw uses them directly when their size stays the same.
 */
#include <algorithm>

#include "host/grevel/errors.h"
#include "host/grevel/ports.h"
#include "host/grevel/transfer.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/matrices.h"
#include "kinemo/picture_files.h"
#include "picture_file.h"
#include "referenced_data.h"
#include "save_panel.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

struct Importer {
  explicit Importer(const PictureFormat& reads) : format(reads) {}

  // A reference, so the format must outlive the instance.
  const PictureFormat& format;
  DataPlace place;
  // Positions in the data: limit is where the file ends, not how long it is.
  std::int64_t offset = 0, limit = INT64_MAX;
  CGrafPtr port = nullptr;  // NULL: the one that is current when the picture is drawn
  GDHandle device = nullptr;
  bool hasBounds = false;
  Rect bounds{};  // where it is drawn
  std::int16_t dithering = ditherAsRecorded;
  OwnedHandle exportSettings;  // an atom container
};

// --- The data

void beginAnew(Importer& self) {
  // The port, the dithering and the export settings outlast a change of data. Callers come here
  // only once the new place is set, so a failed change leaves everything as it was.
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
  // The client gets a copy to own. If it asks for the type alone, the copy goes with this
  // function.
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
  // Both are checked before either is stored. A limit below the offset passes here and is reported
  // by withFile.
  if ((offset && *offset < 0) || (limit && *limit < 0)) return paramErr;
  self->offset = offset ? *offset : 0;
  self->limit = limit ? *limit : INT64_MAX;
  return noErr;
}

// Looks at the data, or reads it, as the format does.
template <typename Read>
OSErr withFile(const Importer& self, Read read) {
  DataReader reader;
  if (const OSErr error = reader.open(self.place)) return error;
  // With offset 100, limit 600 and 1000 bytes of data, the format sees bytes 100 to 599 as a file
  // of 500. A limit that was not set gives way to the size of the data.
  const std::int64_t end = std::min(self.limit, reader.size());
  return end < self.offset ? OSErr{pictureDamagedErr} : read(FilePart{reader, self.offset, end});
}

OSErr getFrame(const Importer& self, Rect* frame) {
  return withFile(self, [&](const FilePart& file) { return self.format.getFrame(file, frame); });
}
// The world goes with its owner, also when reading ended with an error.
struct OwnedPixels {
  OwnedPixels() = default;
  ~OwnedPixels() {
    if (world) DisposeGWorld(world);
  }
  OwnedPixels(const OwnedPixels&) = delete;
  OwnedPixels& operator=(const OwnedPixels&) = delete;

  GWorldPtr world = nullptr;
};
OSErr readPixels(const Importer& self, OwnedPixels* pixels) {
  return withFile(self, [&](const FilePart& file) { return self.format.readPixels(file, &pixels->world); });
}

// The current port is another one while this one records its own pixels.
OSErr recordPicture(GWorldPtr world, OwnedHandle* picture) {
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  const Rect frame = (*GetPortPixMap(world))->bounds;
  picture->reset(reinterpret_cast<Handle>(OpenPicture(&frame)));
  if (Handle{*picture}) {
    const PixMap* pixels = *GetPortPixMap(world);
    // Copying the pixels onto themselves changes nothing in the world, but it is recorded in the
    // open picture.
    CopyBits(pixels, pixels, &frame, &frame, copyMode, nullptr);
  }
  // Asked before closing as well, so that an error from the drawing is not lost; the first error
  // is the one returned.
  OSErr error = GVError();
  ClosePicture();
  if (error == noErr) error = GVError();
  SetGWorld(port, device);
  return error;
}

OSErr read(const Importer& self, OwnedHandle* picture) {
  // A recorded picture is preferred here, whereas draw prefers pixels; a format needs just one of
  // the two.
  if (self.format.readPicture)
    return withFile(self, [&](const FilePart& file) { return self.format.readPicture(file, picture); });
  OwnedPixels pixels;
  const OSErr error = readPixels(self, &pixels);
  return error == noErr ? recordPicture(pixels.world, picture) : error;
}

// What is wrong with the data goes into isValid, not into the result. Only the frame is asked for,
// so a file can pass and still fail to be read.
OSErr validate(Importer* self, std::uint8_t* isValid) {
  Rect frame;
  *isValid = getFrame(*self, &frame) == noErr;
  return noErr;
}

// --- Its place

OSErr getNaturalBounds(Importer* self, Rect* bounds) {
  if (const OSErr error = getFrame(*self, bounds)) return error;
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
  // Starts from the natural bounds each time, so matrices do not add up. Only the resulting
  // rectangle is kept: for 200 by 100, doubling and then moving by 5 gives left 5, top 5, right
  // 405, bottom 205, and NULL gives the natural bounds back.
  if (const OSErr error = getNaturalBounds(self, &bounds)) return error;
  if (matrix && !TransformRect(matrix, &bounds, nullptr)) return paramErr;
  return setBoundsRect(self, &bounds);
}
OSErr getMatrix(Importer* self, MatrixRecord* matrix) {
  Rect natural, bounds;
  OSErr error = getNaturalBounds(self, &natural);
  if (error == noErr) error = getBoundsRect(self, &bounds);
  // Worked out from the two rectangles, since no matrix is stored; bounds that came from
  // setBoundsRect give one as well.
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
// What is in the picture has modes of its own, and only says how colours are matched.
OSErr setGraphicsMode(Importer* self, std::int32_t mode, const RGBColor*) {
  constexpr std::int32_t ditherCopy = 0x100;
  if (mode != copyMode && mode != ditherMode && mode != ditherCopy) return paramErr;
  self->dithering = mode == copyMode ? ditherAsRecorded : ditherEverything;
  return noErr;
}

// --- The picture

// In the current port. Pixels that keep their size need not be recorded; pictures become smaller and larger smoothly.
OSErr drawPixels(const Importer& self, GWorldPtr from, const Rect& to) {
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  const PixMap* const pixels = *GetPortPixMap(from);
  const std::int16_t mode = self.dithering == ditherEverything ? ditherMode : copyMode;
  CopyBits(pixels, *GetPortPixMap(port), &pixels->bounds, &to, mode, nullptr);
  return GVError();
}

OSErr draw(Importer* self) {
  Rect to;
  OwnedHandle picture;
  OwnedPixels pixels;
  OSErr error = getBoundsRect(self, &to);
  if (error == noErr) error = self->format.readPixels ? readPixels(*self, &pixels) : read(*self, &picture);
  if (error != noErr) return error;
  if (pixels.world) {
    const Rect size = (*GetPortPixMap(pixels.world))->bounds;
    // size.right and size.bottom serve as width and height, so readPixels must give a world whose
    // bounds begin at 0, 0. An image of 200 by 100 drawn at that size is copied directly; drawn at
    // 100 by 50 it is recorded first.
    const bool isScaled = to.right - to.left != size.right || to.bottom - to.top != size.bottom;
    if (isScaled) error = recordPicture(pixels.world, &picture);
    if (error != noErr) return error;
  }
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  // From here on there is no early return, so the port and device that were current come back
  // after an error too. If no port was set, the picture goes into the current one.
  if (self->port) SetGWorld(self->port, self->device);
  const auto recorded = reinterpret_cast<PicHandle>(Handle{picture});
  error = recorded ? kmDoDrawPictureFile(recorded, 0, &to, self->dithering, nullptr, nullptr)
                   : drawPixels(*self, pixels.world, to);
  SetGWorld(port, device);
  return error;
}
OSErr getAsPicture(Importer* self, PicHandle* out) {
  OwnedHandle picture;
  *out = nullptr;
  const OSErr error = read(*self, &picture);
  // Released to the client, who then owns it; after an error *out stays NULL.
  if (error == noErr) *out = reinterpret_cast<PicHandle>(picture.release());
  return error;
}
// --- Exporting it

OSErr setExportSettings(Importer* self, KMAtomContainer settings) {
  // The settings are copied, so the client keeps its container. NULL is refused, and the earlier
  // settings stay.
  Handle copy = settings;
  const OSErr error = settings ? QRMemHandToHand(&copy) : OSErr{paramErr};
  if (error == noErr) self->exportSettings.reset(copy);
  return error;
}

OSErr exportWithDialog(Importer* self, Handle reference, OSType type, Word, Word, Word, Word, Word) {
  OwnedHandle picture;
  DataPlace place;
  OwnedInstance exporter;
  // The picture is read first, so nobody is asked where to save something that cannot be read. The
  // exporter keeps the handle rather than a copy, so picture has to be declared before exporter:
  // locals go in reverse order.
  OSErr error = read(*self, &picture);
  if (error == noErr) error = askWhereToSave(reference, type, &place);
  if (error == noErr) error = OpenADefaultComponent('grex', 'PICT', exporter.out());
  if (error != noErr) return error;
  const KMAtomContainer settings = self->exportSettings;
  ComponentResult result = settings ? GraphicsExportSetSettingsFromAtomContainer(exporter, settings) : noErr;
  if (result == noErr)
    result = GraphicsExportSetInputPicture(exporter, reinterpret_cast<PicHandle>(Handle{picture}));
  if (result == noErr)
    result = GraphicsExportSetOutputDataReference(exporter, Handle{place.reference}, place.type);
  return static_cast<OSErr>(result == noErr ? GraphicsExportDoExport(exporter, nullptr) : result);
}

OSErr getImageCount(Importer*, std::uint32_t* count) {
  *count = 1;
  return noErr;
}
OSErr setImageIndex(Importer*, std::uint32_t index) { return index == 1 ? noErr : paramErr; }
// The one image is number 1, so the count serves as the index; getImageCount does not use its
// first argument.
OSErr getImageIndex(Importer*, std::uint32_t* index) { return getImageCount(nullptr, index); }
OSErr getReadTypes(Importer* self, KMAtomContainer* list) { return declareTypes(self->format.types, list); }

// Opening is left out because it differs by format; importerOperations adds it.
constexpr ComponentOperation allButOpening[] = {
    {closeComponentSelector, receiveCall<deleteStorage<Importer>>},
    {GraphicsImportSetDataReferenceSelector, receiveCall<setDataReference>},
    {GraphicsImportGetDataReferenceSelector, receiveCall<getDataReference>},
    {GraphicsImportSetDataHandleSelector, receiveCall<setDataHandle>},
    {GraphicsImportSetDataReferenceOffsetAndLimit64Selector, receiveCall<setOffsetAndLimit>},
    {GraphicsImportValidateSelector, receiveWhole<validate>},
    {GraphicsImportGetMIMETypeListSelector, receiveWhole<getReadTypes>},
    {GraphicsImportGetNaturalBoundsSelector, receiveWhole<getNaturalBounds>},
    {GraphicsImportSetBoundsRectSelector, receiveCall<setBoundsRect>},
    {GraphicsImportGetBoundsRectSelector, receiveWhole<getBoundsRect>},
    {GraphicsImportSetMatrixSelector, receiveCall<setMatrix>},
    {GraphicsImportGetMatrixSelector, receiveCall<getMatrix>},
    {GraphicsImportSetGWorldSelector, receiveCall<setWorld>},
    {GraphicsImportGetGWorldSelector, receiveCall<getWorld>},
    {GraphicsImportSetGraphicsModeSelector, receiveCall<setGraphicsMode>},
    {GraphicsImportDrawSelector, receiveCall<draw>},
    {GraphicsImportGetAsPictureSelector, receiveWhole<getAsPicture>},
    {GraphicsImportSetExportSettingsFromAtomContainerSelector, receiveCall<setExportSettings>},
    {GraphicsImportDoExportImageFileToDataRefDialogSelector, receiveCall<exportWithDialog>},
    {GraphicsImportGetImageCountSelector, receiveWhole<getImageCount>},
    {GraphicsImportSetImageIndexSelector, receiveCall<setImageIndex>},
    {GraphicsImportGetImageIndexSelector, receiveWhole<getImageIndex>},
};

}  // namespace

OSErr openImporter(ComponentInstance instance, const PictureFormat& format) {
  SetComponentInstanceStorage(instance, new Importer(format));
  return noErr;
}

std::vector<ComponentOperation> importerOperations(ComponentOperation opening) {
  std::vector<ComponentOperation> all(std::begin(allButOpening), std::end(allButOpening));
  all.push_back(opening);
  return all;
}

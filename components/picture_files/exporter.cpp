/*
 * Writes a picture as a file: a head of fileHeadSize zero bytes, then the picture's own bytes. The
 * setters leave what they are given in the Exporter that belongs to the instance, and doExport
 * uses it, so a picture and an output must be set before it; progress is optional. The two output
 * setters fill the same place, and the later one wins. Settings are accepted and given back empty,
 * because nothing here depends on them.
 */
#include "host/fixed.h"
#include "kinemo/calls/graphics_exporter.h"
#include "kinemo/codecs.h"
#include "kinemo/sequence_parameters.h"
#include "picture_file.h"
#include "referenced_data.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

struct Exporter : KeptRecord {
  PicHandle picture = nullptr;  // the client's
  DataPlace place;
  ICMProgressProcRecord progress{};
};

OSErr setPicture(Exporter* self, PicHandle picture) {
  if (!picture) return paramErr;
  // The handle itself is kept, not a copy, so the client must leave it alone until doExport has
  // run.
  self->picture = picture;
  return noErr;
}
OSErr setOutputDataReference(Exporter* self, Handle reference, OSType type) {
  return copyPlace(reference, type, &self->place);
}
OSErr setHandle(Exporter* self, Handle data) { return placeOfHandle(data, &self->place); }

// It does not take long enough for a window of its own.
OSErr setProgress(Exporter* self, const ICMProgressProcRecord* progress) {
  // NULL and defaultProgress both leave an empty record, for which tell answers noErr without
  // calling anything.
  self->progress = progress && progress != defaultProgress ? *progress : ICMProgressProcRecord{};
  return noErr;
}
OSErr tell(const Exporter& self, std::int16_t message, Fixed done) {
  const ICMProgressProcRecord& progress = self.progress;
  return progress.procedure ? static_cast<OSErr>(progress.procedure(message, done, progress.refCon)) : noErr;
}

OSErr doExport(Exporter* self, std::uint32_t* size) {
  // These go to the client's procedure as 0, 1 and 2, so their order is fixed.
  enum Message : std::int16_t { begins, goesOn, ends };
  if (size) *size = 0;
  const Kept<Exporter> held(self);
  const auto picture = reinterpret_cast<Handle>(self->picture);
  if (!picture) return paramErr;
  OSErr error = tell(*self, begins, 0);
  // With an error from the first call the client refuses, and nothing is written. Later answers
  // are ignored, as the writing is already over, and the last message is sent after a failure too.
  if (error == noErr) error = writeAll(self->place, 'PICT', fileHeadSize, picture);
  if (error == noErr) tell(*self, goesOn, fixedOne);
  tell(*self, ends, fixedOne);
  // For a picture of 1000 bytes this is 1512.
  if (error == noErr && size) *size = static_cast<std::uint32_t>(fileHeadSize + QRMemGetHandleSize(picture));
  return error;
}

OSErr getTypeAndCreator(Exporter*, OSType* type, OSType* creator) {
  if (type) *type = 'PICT';
  if (creator) *creator = 0;
  return noErr;
}
OSErr getExtension(Exporter*, OSType* extension) {
  *extension = 'pict';
  return noErr;
}
OSErr getWrittenTypes(Exporter*, KMAtomContainer* list) { return declareTypes(pictureFiles.types, list); }

// There is nothing to choose.
OSErr requestSettings(Exporter*, Word, Word) { return noErr; }
OSErr setSettings(Exporter*, KMAtomContainer settings) { return settings ? noErr : paramErr; }
OSErr getSettings(Exporter*, KMAtomContainer* settings) { return KMNewAtomContainer(settings); }

}  // namespace

std::span<const ComponentOperation> exporterOperations() {
  static constexpr ComponentOperation operations[] = {
      {openComponentSelector, receiveCall<makeKeptStorage<Exporter>>},
      {closeComponentSelector, receiveCall<letGoOfStorage<Exporter>>},
      {GraphicsExportSetInputPictureSelector, receiveCall<setPicture>},
      {GraphicsExportSetOutputDataReferenceSelector, receiveCall<setOutputDataReference>},
      {GraphicsExportSetOutputHandleSelector, receiveCall<setHandle>},
      {GraphicsExportSetProgressProcSelector, receiveCall<setProgress>},
      {GraphicsExportDoExportSelector, receiveCall<doExport>},
      {GraphicsExportGetDefaultFileTypeAndCreatorSelector, receiveCall<getTypeAndCreator>},
      {GraphicsExportGetDefaultFileNameExtensionSelector, receiveWhole<getExtension>},
      {GraphicsExportGetMIMETypeListSelector, receiveWhole<getWrittenTypes>},
      {GraphicsExportRequestSettingsSelector, receiveCall<requestSettings>},
      {GraphicsExportSetSettingsFromAtomContainerSelector, receiveCall<setSettings>},
      {GraphicsExportGetSettingsAsAtomContainerSelector, receiveCall<getSettings>},
  };
  return operations;
}

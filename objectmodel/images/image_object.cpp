/*
 * Keeps a graphics importer behind an image object and answers properties and commands from it. A
 * data handle or data reference first gets an importer opened for it; both ways then end in
 * SetImportComponent, which checks the component and swaps it in. A local owner holds a newly
 * opened importer until the object has accepted it, so a failure on the way closes it and leaves
 * the previous image in place.
 */
#include "objectmodel/images/image_object.h"

#include "host/drop_error.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "kinemo/calls/graphics_importer.h"
#include "kinemo/graphics_importers.h"
#include "kinemo/object_messages.h"

namespace {

using Entry = InterfaceEntry;
constexpr InterfaceParameter exporterParameters[] = {
    {"IncludeComponent", 'comp', 'bool', InterfaceParameter::optional}};
constexpr Entry properties[] = {
    {"Name", 'nrml', 'name', 'mrst', Entry::isReadOnly},
    {"Type", 'nrml', 'type', 'code', Entry::isReadOnly},
    {"UniqueID", 'nrml', 'ID  ', 'ui32', Entry::isReadOnly},
    {"Exporters", 'expt', 'exps', 'mrdr', Entry::isReadOnly, exporterParameters},
};
constexpr KMNotificationDescription notifications[] = {interfaceChanged};
constexpr Entry messages[] = {{"Draw", 'cmd ', 'draw'}, {"ShowThumbnail", 'cmd ', 'thmb'}};

}  // namespace

// Both checks come before any change, so an error leaves the object as it was.
OSErr KMOImageObject::SetImportComponent(ComponentInstance importer, bool isOwned) {
  ComponentDescription description{};
  const OSErr error = GetComponentInfo(importer, &description, nullptr);
  if (error != noErr) return error;
  if (description.type != 'grip') return noSuchObject;
  if (importer != importer_) {
    // The old importer is closed before its data is freed, because it may read that data until
    // then. Setting the same importer again skips this and keeps both.
    owned_.reset();
    data_.reset();
  }
  // The test of owned_ keeps an importer that is already owned from being taken twice. Passing it
  // again with isOwned false does not give up ownership either.
  if (isOwned && !owned_) owned_.reset(importer);
  importer_ = importer;
  description_ = description;
  // Comes last, when component() already returns the new importer.
  componentChanged();
  return noErr;
}

OSErr KMOImageObject::SetDataHandle(Handle data, OSType subtype) {
  OwnedInstance importer;
  OSErr error = OpenADefaultComponent('grip', subtype, importer.out());
  if (error == noErr) error = static_cast<OSErr>(GraphicsImportSetDataHandle(importer, data));
  if (error == noErr) error = SetImportComponent(importer, true);
  if (error != noErr) return error;
  // The object owns the importer now; without the release it would be closed at the end of this
  // method.
  importer.release();
  // Must follow SetImportComponent, which empties data_ when the importer changes and would free
  // the new handle. Until this line the handle is still the caller's.
  data_.reset(data);
  return noErr;
}

OSErr KMOImageObject::SetDataRefAndOffset(Handle dataRef, OSType type, const std::int64_t* offset,
                                          const std::int64_t* limit) {
  OwnedInstance importer;
  OSErr error = GetGraphicsImporterForDataRefWithFlags(dataRef, type, importer.out(), 0);
  // With neither bound the importer is left to read the whole data.
  if (error == noErr && (offset || limit)) {
    error = static_cast<OSErr>(GraphicsImportSetDataReferenceOffsetAndLimit64(importer, offset, limit));
  }
  if (error == noErr) error = SetImportComponent(importer, true);
  if (error == noErr) importer.release();
  return error;
}

std::string KMOImageObject::name() const {
  if (!importer_) return {};
  const OwnedHandle name(QRMemNewEmptyHandle());
  ComponentDescription description{};
  // An unnamed component leaves the handle empty, without even the length byte that stringOf would
  // read.
  if (GetComponentInfo(importer_, &description, name) != noErr || QRMemGetHandleSize(name) == 0) return {};
  return stringOf(reinterpret_cast<ConstStr255Param>(*name));
}

OSErr KMOImageObject::getOwnProperty(OSType property, ComponentMessage message) {
  switch (property) {
    case 'exps': {
      // Stays false when the parameter is absent, and the list then holds only image exporters.
      bool complete = false;
      dropError("it may be left out", getParameter(message, 'comp', 'bool', &complete));
      Owned<MRDictionaryRef> list;
      const OSErr error = KMBuildListOfExportComponents(
          nullptr, nullptr, 0, complete ? listsComponents : listsOnlyImageExporters, list.out());
      return error != noErr ? error : setResult(message, 'mrdr', list);
    }
    case 'ID  ':
      // Derived from the instance itself, so it changes when another importer is set.
      return setResult(message, 'ui32', Word(importer_).to<std::uint32_t>());
    case 'nam1': {
      const Owned<MRStringRef> text(MRStringCreateWithPString(nullptr, PascalText(name()), encodingRoman));
      return text ? setResult(message, 'mrst', text) : memFullErr;
    }
    case 'type':
      // Taken from the stored description, and therefore 0 until an importer has been set.
      return setResult(message, 'code', description_.subtype);
    default:
      return noSuchProperty;
  }
}

OSErr KMOImageObject::carryOut(OSType command, ComponentMessage) {
  switch (command) {
    case 'draw':
      return static_cast<OSErr>(GraphicsImportDraw(importer_));
    case 'thmb':
      // Only selects the thumbnail as the current image; a later 'draw' is what shows it.
      return static_cast<OSErr>(GraphicsImportSetImageIndexToThumbnail(importer_));
    default:
      return unknownCommand;
  }
}

const InterfaceDescription& KMOImageObject::description() const {
  // Made on first use and never destroyed, so references to it stay valid even during program
  // exit.
  static const auto& description = *new InterfaceDescription({properties}, notifications, {messages});
  return description;
}

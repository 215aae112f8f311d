// A still image as an object: a graphics importer.
#pragma once

#include "host/memory.h"
#include "kinemo/data_objects.h"
#include "objectmodel/tree/component_backed_object.h"

class KMOImageObject : public KMOComponentBackedObject {
 public:
  KMOImageObject() : KMOComponentBackedObject('imag', rootObject) {}

  // noSuchObject for any other component. Without `isOwned` the importer stays whose it is.
  [[nodiscard]] OSErr SetImportComponent(ComponentInstance importer, bool isOwned);
  // Opens the importer for this file type; the data becomes the object's when there is no error.
  [[nodiscard]] OSErr SetDataHandle(Handle data, OSType subtype);
  // Only the part between the two places, which may be NULL.
  [[nodiscard]] OSErr SetDataRefAndOffset(Handle dataRef, OSType type, const std::int64_t* offset,
                                          const std::int64_t* limit);

  ComponentInstance importer() const { return importer_; }
  std::string name() const;

 protected:
  ComponentInstance component() override { return importer_; }
  [[nodiscard]] OSErr getOwnProperty(OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr setOwnProperty(OSType, ComponentMessage) override { return noSuchProperty; }
  [[nodiscard]] OSErr carryOut(OSType command, ComponentMessage message) override;
  const InterfaceDescription& description() const override;

 private:
  OwnedHandle data_;  // the importer reads it until it is closed
  OwnedInstance owned_;
  ComponentInstance importer_ = nullptr;
  ComponentDescription description_{};
};

// Makes one. `value` is the address of what `kind` says:
struct ImageFromDataRef {  // 'dref'
  Handle dataRef;
  OSType type;
  const std::int64_t *offset, *limit;
};
struct ImageFromData {  // 'data': the handle becomes the object's
  Handle data;
  OSType subtype;
};
struct ImageFromImporter {  // 'grip'
  ComponentInstance importer;
  bool isOwned;
};
std::int32_t KMImageObjectCreate(KMDataObject* object, MRAllocatorRef allocator, OSType kind,
                                 const void* value);

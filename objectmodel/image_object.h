// A still image as an object: a graphics importer.
#pragma once

#include "objectmodel/component_backed_object.h"

// Gives a still image the property and command interface of the base class on top of a graphics
// importer it was handed.
class KMOImageObject : public KMOComponentBackedObject {
 public:
  // The importer stays whose it is.
  explicit KMOImageObject(ComponentInstance importer);

  ComponentInstance importer() const { return importer_; }
  std::string name() const;

 protected:
  ComponentInstance component() override { return importer_; }
  OSErr getOwnProperty(OSType property, ComponentMessage message) override;
  // The object has no settable properties, so each attempt ends in noSuchProperty.
  OSErr setOwnProperty(OSType, ComponentMessage) override { return noSuchProperty; }
  OSErr carryOut(OSType command, ComponentMessage message) override;
  std::vector<ComponentPropertyInfo> ownProperties() const override;
  Owned<ComponentInterfaceDictionary> ownInterface() const override;

 private:
  // Both importer() and component() hand this out, so it has to stay open while the object is in
  // use.
  ComponentInstance importer_;
  ComponentDescription description_{};
};

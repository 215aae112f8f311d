// The user's playback preferences as an object.
#pragma once

#include "objectmodel/tree/generic_object.h"

class KMOSettingsObject : public KMOGenericObject {
 public:
  KMOSettingsObject() : KMOGenericObject('pref', rootObject) {}

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SendCommand(OSType command, ComponentMessage message) override;

 protected:
  const InterfaceDescription& description() const override;
};

// An object with a component behind it, which answers for what the object does not know itself.
#pragma once

#include "host/components.h"
#include "objectmodel/tree/generic_object.h"

// What such an object tells when it can do other things than before.
inline constexpr KMNotificationDescription interfaceChanged{
    "InterfaceChanged", 'intf', 'chng', messageBubbles, {}};

class KMOComponentBackedObject : public KMOGenericObject {
 public:
  using KMOGenericObject::KMOGenericObject;

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) final;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) final;
  [[nodiscard]] OSErr SendCommand(OSType command, ComponentMessage message) final;

 protected:
  // The instance, which may be opened for this; NULL when there is none.
  virtual ComponentInstance component() = 0;
  // What the object knows itself; noSuchProperty and unknownCommand for anything else.
  [[nodiscard]] virtual OSErr getOwnProperty(OSType property, ComponentMessage message) = 0;
  [[nodiscard]] virtual OSErr setOwnProperty(OSType property, ComponentMessage message) = 0;
  [[nodiscard]] virtual OSErr carryOut(OSType command, ComponentMessage message) = 0;

  // For whoever has set another component: tells the handlers that the object can do other things now.
  void componentChanged();

  // The component's own and the object's together.
  std::vector<ComponentPropertyInfo> GetPropertiesArray() const final;
  Owned<ComponentInterfaceDictionary> GetInterfacePListDict() const final;
  std::uint32_t InterfaceVersion() const final { return 0x04000000 | changes_; }

 private:
  std::uint32_t changes_ = 0;
};

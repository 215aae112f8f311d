#include "objectmodel/tree/component_backed_object.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"

namespace {

OSErr passOn(ComponentInstance component, ComponentMessage message) {
  return static_cast<OSErr>(SendComponentMessage(component, message, 0, nullptr, 0));
}

std::vector<ComponentPropertyInfo> listProperties(ComponentInstance component) {
  Handle handle = nullptr;
  const std::int32_t error = GetComponentPropertyAsType(component, 0, 'pnfo', 'list', 'hndl', sizeof handle,
                                                        &handle, nullptr, nullptr, 0);
  const OwnedHandle list(error == noErr ? handle : nullptr);
  const auto all = rowsIn<const ComponentPropertyInfo>(list);
  return {all.begin(), all.end()};
}

}  // namespace

OSErr KMOComponentBackedObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = getOwnProperty(property, message);
  if (error == noSuchProperty) error = KMOGenericObject::GetProperty(propertyClass, property, message);
  if (error != noSuchProperty) return error;
  ComponentInstance instance = component();
  return instance ? passOn(instance, message) : error;
}

OSErr KMOComponentBackedObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = setOwnProperty(property, message);
  if (error == noSuchProperty) error = KMOGenericObject::SetProperty(propertyClass, property, message);
  if (error != noSuchProperty) return error;
  ComponentInstance instance = component();
  return instance ? passOn(instance, message) : error;
}

OSErr KMOComponentBackedObject::SendCommand(OSType command, ComponentMessage message) {
  const OSErr error = carryOut(command, message);
  if (error != unknownCommand) return error;
  ComponentInstance instance = component();
  return instance ? passOn(instance, message) : error;
}

void KMOComponentBackedObject::componentChanged() {
  ++changes_;
  dropError("it has happened", SendNotification(interfaceChanged));
}

std::vector<ComponentPropertyInfo> KMOComponentBackedObject::GetPropertiesArray() const {
  ComponentInstance instance = const_cast<KMOComponentBackedObject*>(this)->component();
  std::vector<ComponentPropertyInfo> all;
  if (instance) all = listProperties(instance);
  for (const ComponentPropertyInfo& own : KMOGenericObject::GetPropertiesArray()) {
    std::erase_if(all, [&](const ComponentPropertyInfo& other) {
      return other.propertyClass == own.propertyClass && other.property == own.property;
    });
    all.push_back(own);
  }
  return all;
}

Owned<ComponentInterfaceDictionary> KMOComponentBackedObject::GetInterfacePListDict() const {
  Owned<ComponentInterfaceDictionary> own = KMOGenericObject::GetInterfacePListDict();
  ComponentInstance instance = const_cast<KMOComponentBackedObject*>(this)->component();
  OwnedHandle description;
  if (!own || !instance || GetComponentPublicResource(instance, 'tmet', 1, description.out()) != noErr)
    return own;
  const HandleLock lock(description);
  const Owned<MRDataRef> xml(MRDataCreateWithBytesNoCopy(
      nullptr, *description, static_cast<MRIndex>(QRMemGetHandleSize(description)), kMRAllocatorNull));
  Owned<ComponentInterfaceDictionary> its, both;
  if (!xml || CreateComponentInterfaceDictionaryFromXMLData(its.out(), nullptr, xml, nullptr, 0) != noErr)
    return own;
  MergeComponentInterfaceDictionaries(both.out(), nullptr, its, own, 0);
  return both ? both : own;
}

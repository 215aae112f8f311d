/*
 * Publishes properties that belong to the process, so no movie or track is passed. A property is
 * named by its class and its own code together, and both go through enter to the private operation
 * with the rest of the arguments.
 */
#include "movie/process_properties.h"

#include "entry/enter.h"

OSErr KMGetProcessPropertyInfo(OSType propertyClass, OSType property, OSType* type, std::uint32_t* size,
                               std::uint32_t* flags) {
  return enter(KMGetProcessPropertyInfo_priv, propertyClass, property, type, size, flags);
}
// The value is untyped, so size is the only thing that tells the operation how much room there is.
// KMGetProcessPropertyInfo reports a size to allocate by.
OSErr KMGetProcessProperty(OSType propertyClass, OSType property, std::uint32_t size, void* value,
                           std::uint32_t* sizeUsed) {
  return enter(KMGetProcessProperty_priv, propertyClass, property, size, value, sizeUsed);
}
OSErr KMSetProcessProperty(OSType propertyClass, OSType property, std::uint32_t size, const void* value) {
  return enter(KMSetProcessProperty_priv, propertyClass, property, size, value);
}
OSErr KMAddProcessPropertyListener(OSType propertyClass, OSType property,
                                   KMProcessPropertyListenerUPP listener, Word refCon) {
  return enter(KMAddProcessPropertyListener_priv, propertyClass, property, listener, refCon);
}
// Takes the same four arguments as adding, so the caller must keep the refCon too.
OSErr KMRemoveProcessPropertyListener(OSType propertyClass, OSType property,
                                      KMProcessPropertyListenerUPP listener, Word refCon) {
  return enter(KMRemoveProcessPropertyListener_priv, propertyClass, property, listener, refCon);
}

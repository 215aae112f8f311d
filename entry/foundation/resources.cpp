#include "kinemo/resources.h"

#include "entry/enter.h"
#include "foundation/resource_file.h"

Handle KMGetDorvikResource(OSType type, std::int16_t id, std::int32_t reserved, OSErr* error) {
  return enter(KMGetDorvikResource_priv, type, id, reserved, error);
}
Handle KMGetDorvikIndResource(OSType type, std::int16_t index, std::int32_t reserved, OSErr* error) {
  return enter(KMGetDorvikIndResource_priv, type, index, reserved, error);
}
std::int16_t KMCountDorvikResources(OSType type, std::int32_t reserved, OSErr* error) {
  return enter(KMCountDorvikResources_priv, type, reserved, error);
}
OSErr KMGetDorvikIndString(std::int16_t id, std::int16_t index, std::int32_t reserved, Str255 text) {
  return enter(KMGetDorvikIndString_priv, id, index, reserved, text);
}
OSErr StartUsingDorvikResFile(std::int16_t* reference) {
  return enter(StartUsingDorvikResFile_priv, reference);
}
void StopUsingDorvikResFile(std::int16_t reference) { enter(StopUsingDorvikResFile_priv, reference); }

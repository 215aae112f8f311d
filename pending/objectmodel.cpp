/*
 * Turns down metadata properties, metadata commands and the export list with an error. The list is
 * set to null first, so the caller can test it after the failure.
 */
#include "objectmodel/object_messages.h"

OSErr KMGetMetaDataPropertyWithMessage(OSType, OSType, ComponentMessage, KMMetaDataContext) {
  return noSuchProperty;
}
OSErr KMSetMetaDataPropertyWithMessage(OSType, OSType, ComponentMessage, KMMetaDataContext) {
  return noSuchProperty;
}
OSErr KMDoMetaDataCommandWithMessage(OSType, ComponentMessage, KMMetaDataContext) { return unknownCommand; }
OSErr KMBuildListOfExportComponents(Movie, Track, OSType, bool, MRDictionaryRef* list) {
  *list = nullptr;
  return noSuchProperty;
}

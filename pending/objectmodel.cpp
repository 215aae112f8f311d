#include "objectmodel/object_messages.h"

// Movies have no objects of their own yet: their tracks are objects below the root.
OSErr KMGetMovieObjectToken(KMObjectToken* token, Movie) {
  *token = rootObject;
  return noErr;
}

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

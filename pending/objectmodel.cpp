#include "objectmodel/object_tokens.h"

#include "objectmodel/object_messages.h"

// Objects have names, but nobody can reach them yet.
OSErr KMGetMovieObjectToken(std::uint32_t* token, Movie) {
  *token = 1;
  return 0;
}
OSErr KMAllocateObjectToken(std::uint32_t* token, KMObjectToken*, std::uint32_t, std::uint32_t,
                            KMMessageDispatchUPP, Word) {
  static std::uint32_t next = 100;
  *token = next++;
  return 0;
}
OSErr KMDisposeObjectToken(KMObjectToken) { return 0; }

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

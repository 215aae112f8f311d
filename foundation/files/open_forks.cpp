/*
 * Turns an open fork's reference number into an FSSpec or FSRef through GetOpenFileInfo, with null
 * for the outputs not wanted.
 */
#include "foundation/open_forks.h"

OSErr PiltFSSpecFromOpenFile_priv(std::int16_t reference, FSSpec* file) {
  return GetOpenFileInfo(reference, file, nullptr, nullptr);
}
OSErr PiltFSRefFromOpenFile_priv(std::int16_t reference, FSRef* file) {
  return GetOpenFileInfo(reference, nullptr, file, nullptr);
}

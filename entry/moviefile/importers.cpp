/*
 * Public entry points that ask what can be opened, which importer fits and what a file extension
 * or MIME type maps to. Answers are written through pointers, while the return value carries the
 * error code.
 */
#include "kinemo/importers.h"
#include "entry/enter.h"
#include "moviefile/open/can_open.h"
#include "moviefile/open/importer_choice.h"
#include "moviefile/open/mime_types.h"

OSErr CanKinemoOpenFile(const FSSpec* file, OSType fileType, OSType extension, bool* asImage, bool* asMovie,
                        bool* betterAsImage, std::uint32_t flags) {
  return enter(CanKinemoOpenFile_priv, file, fileType, extension, asImage, asMovie, betterAsImage, flags);
}
OSErr CanKinemoOpenDataRef(Handle dataRef, OSType dataRefType, bool* asImage, bool* asMovie,
                           bool* betterAsImage, std::uint32_t flags) {
  return enter(CanKinemoOpenDataRef_priv, dataRef, dataRefType, asImage, asMovie, betterAsImage, flags);
}
// Takes the type first and the reference second, the opposite of CanKinemoOpenDataRef just above.
OSErr GetMovieImporterForDataRef(OSType dataRefType, Handle dataRef, std::uint32_t flags,
                                 Component* importer) {
  return enter(GetMovieImporterForDataRef_priv, dataRefType, dataRef, flags, importer);
}
OSErr KMFileExtensionToFileType(OSType extension, OSType* fileType, OSType* creator) {
  return enter(KMFileExtensionToFileType_priv, extension, fileType, creator);
}
// The length goes along with the text and is not measured here. The info pointer is untyped, so
// its buffer must suit the selector.
OSErr KMGetMIMETypeInfo(const char* type, std::uint16_t length, OSType selector, void* info,
                        std::uint32_t* infoSize) {
  return enter(KMGetMIMETypeInfo_priv, type, length, selector, info, infoSize);
}

// What can be opened, and by which plug-in.
//
// Movies of other formats are read by movie importers, still images by graphics importers.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/types.h"

// What the questions below may do and count.
enum CanOpenFlags : std::uint32_t {
  canOpenWithoutReading = 0x1,  // judges by type and name
  canOpenStopsAtImage = 0x2,    // a still image need not be a movie as well
  canOpenImageAsMovie = 0x4,    // a still image counts as a movie
  canOpenMayMakeFiles = 0x8,    // also importers that write a new file
  canOpenByAggressiveImporters = 0x10,
};

// --- What an importer says of itself, in the flags of its description (host/components.h)
//
// A movie importer is a component of type 'eat '. Its subtype is the type of the files that it reads, or the
// extension of their names in capitals, filled up with blanks: 'WAV '. Files of other programs have no type,
// so most importers are there under both. It needs MovieImportDataRef (kinemo/calls/movie_importer.h) and the
// flags importsFiles, importsDataRefs and importsInPlace; without an operation to validate data it gets all
// that is named so.
//
// The movie's default data reference is the imported data, into which nothing can be written. Samples that
// lie there are added by reference (AddMediaSampleReferences64); new ones need a media with a data reference
// of its own, which can be memory: type 'hndl', the address of a handle.
//
// Graphics importers ('grip') have of these flags those for extensions and MIME types, importsAggressively,
// and validatesFiles when they can tell by the data alone.
enum ImporterFlags : std::uint32_t {
  importsHandles = 0x1,         // from the clipboard, for example: needs MovieImportHandle
  importsFiles = 0x2,           // needs MovieImportDataRef or MovieImportFile
  importsFirst = 0x8,           // is asked before the library looks for a movie itself
  importsAlwaysIdled = 0x10,    // with importsWhileIdled: also for clients that have not asked for it
  importsXML = 0x20,            // of the MIME types that it declares
  importsAggressively = 0x40,   // takes data that others would read better
  importsOnlyWhenNamed = 0x80,  // a client has to open it
  validatesFiles = 0x200,       // needs MovieImportValidate
  importsInPlace = 0x800,       // makes no new file. Without this only converting finds it
  subtypeIsExtension = 0x1000,
  declaresMIMETypes = 0x4000,  // in its resource 'mime' 1
  importsWithoutBlocking =
      0x8000,                    // needs MovieImportSetDontBlock; dataStillArriving while data is on its way
  declaresBrands = 0x20000,      // of atoms 'ftyp', in its resource 'ftyp' 1
  importsDataRefs = 0x40000,     // needs MovieImportDataRef
  importsWhileIdled = 0x100000,  // bit by bit while the movie plays: needs MovieImportIdle
  validatesDataRefs = 0x200000,  // needs MovieImportValidateDataRef
};

extern "C" {

// Whether a file, or what a data reference names, is a still image, a movie, and, if it is both, better shown
// as an image. Each address may be NULL; an answer that is not wanted saves time. A file type or extension of
// 0 is found out. A file needs none to exist when both are given. What a plug-in claims by type or extension
// counts, whatever the data is.
OSErr CanKinemoOpenFile(const FSSpec* file, OSType fileType, OSType extension, bool* asImage, bool* asMovie,
                        bool* betterAsImage, std::uint32_t flags);
OSErr CanKinemoOpenDataRef(Handle dataRef, OSType dataRefType, bool* asImage, bool* asMovie,
                           bool* betterAsImage, std::uint32_t flags);

// The importer that would make a movie of the data. noHandlerFound when there is none.
OSErr GetMovieImporterForDataRef(OSType dataRefType, Handle dataRef, std::uint32_t flags,
                                 Component* importer);

// The extension of a file's name in capitals, filled up with blanks: 'MOV '. 0 for a name without one, for a
// longer one, and for a file whose type tells what it is. What follows a ";" is a version and does not count.
OSErr KMGetFileNameExtension(ConstStr255Param name, OSType fileType, OSType* extension);
// Type and creator of files with this extension; userDataNotFound when it is not known.
OSErr KMFileExtensionToFileType(OSType extension, OSType* fileType, OSType* creator);

// What a MIME type says: with the selector 'moov' whether it is that of movies, with 'dumb' whether it tells
// nothing about the data. The answer is a bool, and `infoSize` must be 1. noHandlerFound without the
// component that knows the types; then only 'moov' has an answer.
OSErr KMGetMIMETypeInfo(const char* type, std::uint16_t length, OSType selector, void* info,
                        std::uint32_t* infoSize);

}  // extern "C"

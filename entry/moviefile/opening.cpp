/*
 * Public entry points that make a movie from a data reference, an open file, a handle, a data
 * fork, a caller's procedure or a data handler, plus access to a movie's file type information. In
 * the creating calls the new movie comes back through the first pointer, and the return value is
 * the error code. Each forwards its arguments in order through enter to its _priv counterpart.
 */
#include "kinemo/opening.h"
#include "entry/enter.h"
#include "moviefile/movie_references.h"
#include "moviefile/open/from_bytes.h"
#include "moviefile/open/from_file.h"
#include "moviefile/opening.h"

// Has an id pointer but no changed result, and flags comes earlier than in NewMovieFromFile, so
// the two argument lists are easy to mix up.
OSErr NewMovieFromDataRef(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                          OSType dataRefType) {
  return enter(NewMovieFromDataRef_priv, movie, flags, id, dataRef, dataRefType);
}
// The name is a writable byte pointer, not the const string that AddMovieResource takes, so a
// string constant must not be passed.
OSErr NewMovieFromFile(Movie* movie, std::int16_t reference, std::int16_t* id, unsigned char* name,
                       std::uint32_t flags, bool* changed) {
  return enter(NewMovieFromFile_priv, movie, reference, id, name, flags, changed);
}
OSErr NewMovieFromHandle(Movie* movie, Handle stored, std::uint32_t flags, bool* changed) {
  return enter(NewMovieFromHandle_priv, movie, stored, flags, changed);
}
// Adds a data reference to the arguments of NewMovieFromHandle, placed after changed.
OSErr NewMovieForDataRefFromHandle(Movie* movie, Handle stored, std::uint32_t flags, bool* changed,
                                   Handle dataRef, OSType dataRefType) {
  return enter(NewMovieForDataRefFromHandle_priv, movie, stored, flags, changed, dataRef, dataRefType);
}
// The offset is signed and 32 bits wide, so the last position it can name is 2,147,483,647; later
// ones need the 64-bit form below.
OSErr NewMovieFromDataFork(Movie* movie, std::int16_t fork, std::int32_t offset, std::uint32_t flags,
                           bool* changed) {
  return enter(NewMovieFromDataFork_priv, movie, fork, offset, flags, changed);
}
OSErr NewMovieFromDataFork64(Movie* movie, std::int16_t fork, std::int64_t offset, std::uint32_t flags,
                             bool* changed) {
  return enter(NewMovieFromDataFork64_priv, movie, fork, offset, flags, changed);
}
// The refCon follows getData directly, and the data reference comes after both, with its type
// last.
OSErr NewMovieFromUserProc(Movie* movie, std::uint32_t flags, bool* changed, GetMovieUPP getData, Word refCon,
                           Handle dataRef, OSType dataRefType) {
  return enter(NewMovieFromUserProc_priv, movie, flags, changed, getData, refCon, dataRef, dataRefType);
}
OSErr NewMovieFromStorage(Movie* movie, std::uint32_t flags, ComponentInstance dataHandler) {
  return enter(NewMovieFromStorage_priv, movie, flags, dataHandler);
}
// Unlike NewMovieFromStorage this names a position, takes the data handler before flags and can
// report a change.
OSErr NewMovieFromStorageOffset(Movie* movie, ComponentInstance dataHandler, std::int64_t offset,
                                std::uint32_t flags, bool* changed) {
  return enter(NewMovieFromStorageOffset_priv, movie, dataHandler, offset, flags, changed);
}
// The atom comes back through a Handle pointer here, while the setting call below takes the Handle
// itself.
OSErr KMGetMovieFileTypePublicHandle(Movie movie, Handle* atom) {
  return enter(KMGetMovieFileTypePublicHandle_priv, movie, atom);
}
OSErr KMSetMovieFileTypePublicHandle(Movie movie, Handle atom) {
  return enter(KMSetMovieFileTypePublicHandle_priv, movie, atom);
}
OSErr KMIsMovieFileTypeInfoEnabled(Movie movie, bool* enabled) {
  return enter(KMIsMovieFileTypeInfoEnabled_priv, movie, enabled);
}
OSErr KMEnableMovieFileTypeInfo(Movie movie, bool enabled) {
  return enter(KMEnableMovieFileTypeInfo_priv, movie, enabled);
}

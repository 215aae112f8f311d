/*
 * Public entry points for creating, opening and deleting movie files and for storing a movie in
 * them. Two parallel families run through it: one works with a 16-bit file reference, the other
 * with a data handler instance, and a value from one family does not fit the other. An opening or
 * creating call supplies the reference or instance, the add, update, remove and put calls use it,
 * and the matching close call takes it last. Each function forwards through enter to its _priv
 * counterpart.
 */
#include "kinemo/movie_files.h"
#include "entry/enter.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"

OSErr CreateMovieFile(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                      std::int16_t* reference, Movie* movie) {
  return enter(CreateMovieFile_priv, file, creator, script, flags, reference, movie);
}
OSErr PrivateCreateMovieAlias(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                              Movie* movie) {
  return enter(PrivateCreateMovieAlias_priv, alias, creator, flags, reference, movie);
}
// The name is counted, not terminated: length is the number of UniChar units, so a five-letter
// ASCII name passes 5 and not 10 bytes.
OSErr CreateMovieFileUnicode(const FSRef* folder, std::size_t length, const UniChar* name, OSType creator,
                             TextEncoding hint, std::uint32_t flags, std::int16_t* reference, Movie* movie) {
  return enter(CreateMovieFileUnicode_priv, folder, length, name, creator, hint, flags, reference, movie);
}
OSErr CreateMovieStorage(Handle dataRef, OSType dataRefType, OSType creator, std::int16_t script,
                         std::uint32_t flags, ComponentInstance* dataHandler, Movie* movie) {
  return enter(CreateMovieStorage_priv, dataRef, dataRefType, creator, script, flags, dataHandler, movie);
}
// Hands back neither a reference nor a movie, so there is nothing from this call for the caller to
// close.
OSErr CreateShortcutMovieFile(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                              Handle target, OSType targetType) {
  return enter(CreateShortcutMovieFile_priv, file, creator, script, flags, target, targetType);
}
OSErr OpenMovieFile(const FSSpec* file, std::int16_t* reference, std::int8_t permission) {
  return enter(OpenMovieFile_priv, file, reference, permission);
}
OSErr OpenMovieFileUnicode(const FSRef* file, std::int16_t* reference, std::int8_t permission) {
  return enter(OpenMovieFileUnicode_priv, file, reference, permission);
}
// Takes only a number from the file family; an instance from OpenMovieStorage goes to
// CloseMovieStorage instead.
OSErr CloseMovieFile(std::int16_t reference) { return enter(CloseMovieFile_priv, reference); }
OSErr OpenMovieStorage(Handle dataRef, OSType dataRefType, std::uint32_t flags,
                       ComponentInstance* dataHandler) {
  return enter(OpenMovieStorage_priv, dataRef, dataRefType, flags, dataHandler);
}
OSErr CloseMovieStorage(ComponentInstance dataHandler) { return enter(CloseMovieStorage_priv, dataHandler); }
OSErr DeleteMovieFile(const FSSpec* file) { return enter(DeleteMovieFile_priv, file); }
OSErr DeleteMovieFileUnicode(const FSRef* file) { return enter(DeleteMovieFileUnicode_priv, file); }
OSErr DeleteMovieStorage(Handle dataRef, OSType dataRefType) {
  return enter(DeleteMovieStorage_priv, dataRef, dataRefType);
}
// The id is a pointer, so the call can report which id was used. UpdateMovieResource and
// RemoveMovieResource take the id by value, so the caller has to keep it to address the same
// resource later.
OSErr AddMovieResource(Movie movie, std::int16_t reference, std::int16_t* id, ConstStr255Param name) {
  return enter(AddMovieResource_priv, movie, reference, id, name);
}
OSErr UpdateMovieResource(Movie movie, std::int16_t reference, std::int16_t id, ConstStr255Param name) {
  return enter(UpdateMovieResource_priv, movie, reference, id, name);
}
OSErr RemoveMovieResource(std::int16_t reference, std::int16_t id) {
  return enter(RemoveMovieResource_priv, reference, id);
}
// The storage form has no id or name, and the same holds for updating and removing, so the data
// handler alone selects what is acted on.
OSErr AddMovieToStorage(Movie movie, ComponentInstance dataHandler) {
  return enter(AddMovieToStorage_priv, movie, dataHandler);
}
OSErr UpdateMovieInStorage(Movie movie, ComponentInstance dataHandler) {
  return enter(UpdateMovieInStorage_priv, movie, dataHandler);
}
OSErr RemoveMovieFromStorage(ComponentInstance dataHandler) {
  return enter(RemoveMovieFromStorage_priv, dataHandler);
}
// The Handle is passed by value, so the caller must supply one beforehand; the call has no way to
// return a different Handle.
OSErr PutMovieIntoHandle(Movie movie, Handle stored) { return enter(PutMovieIntoHandle_priv, movie, stored); }
OSErr PutMovieForDataRefIntoHandle(Movie movie, Handle dataRef, OSType dataRefType, Handle stored) {
  return enter(PutMovieForDataRefIntoHandle_priv, movie, dataRef, dataRefType, stored);
}
// The offset is an unsigned 32-bit value, while NewMovieFromDataFork reads with a signed one. A
// movie put at 3,000,000,000 fits here but lies beyond the 2,147,483,647 that call can express, so
// read it back with NewMovieFromDataFork64.
OSErr PutMovieIntoDataFork(Movie movie, std::int16_t fork, std::uint32_t offset, std::uint32_t size) {
  return enter(PutMovieIntoDataFork_priv, movie, fork, offset, size);
}
OSErr PutMovieIntoDataFork64(Movie movie, std::int16_t fork, std::int64_t offset, std::uint32_t size) {
  return enter(PutMovieIntoDataFork64_priv, movie, fork, offset, size);
}
// Only the offset is 64 bits wide; the size stays at 32 bits, as in both data fork forms.
OSErr PutMovieIntoStorage(Movie movie, ComponentInstance dataHandler, std::int64_t offset,
                          std::uint32_t size) {
  return enter(PutMovieIntoStorage_priv, movie, dataHandler, offset, size);
}
OSErr SetMovieDefaultDataRef(Movie movie, Handle dataRef, OSType type) {
  return enter(SetMovieDefaultDataRef_priv, movie, dataRef, type);
}
OSErr GetMovieDefaultDataRef(Movie movie, Handle* dataRef, OSType* type) {
  return enter(GetMovieDefaultDataRef_priv, movie, dataRef, type);
}
OSErr SetMovieAnchorDataRef(Movie movie, Handle dataRef, OSType type) {
  return enter(SetMovieAnchorDataRef_priv, movie, dataRef, type);
}
// Has an extra flags result that GetMovieDefaultDataRef lacks, though the other three parameters
// match.
OSErr GetMovieAnchorDataRef(Movie movie, Handle* dataRef, OSType* type, std::uint32_t* flags) {
  return enter(GetMovieAnchorDataRef_priv, movie, dataRef, type, flags);
}

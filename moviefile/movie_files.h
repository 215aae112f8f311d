// Movie files inside the library. The calls that clients have too are described in kinemo/movie_files.h.
#pragma once

#include "kinemo/movie_files.h"

// The movie and the reference come back through pointers, while the OSErr is the result. It is
// marked nodiscard, as a movie or reference may be used only after the error was looked at. The
// reference is what CloseMovieFile_priv and the calls for movie resources take later.
[[nodiscard]] OSErr CreateMovieFile_priv(const FSSpec* file, OSType creator, std::int16_t script,
                                         std::uint32_t flags, std::int16_t* reference, Movie* movie);
[[nodiscard]] OSErr PrivateCreateMovieAlias_priv(Handle alias, OSType creator, std::uint32_t flags,
                                                 std::int16_t* reference, Movie* movie);
// Folder and name come apart because an FSRef can stand only for something that exists already,
// and this file may still have to be made. OpenMovieFileUnicode_priv can therefore do with one
// FSRef.
[[nodiscard]] OSErr CreateMovieFileUnicode_priv(const FSRef* folder, std::size_t length, const UniChar* name,
                                                OSType creator, TextEncoding hint, std::uint32_t flags,
                                                std::int16_t* reference, Movie* movie);
// Storage is known by its data handler instead of a 16-bit reference. The instance that comes back
// here is what the calls for storage below take, and CloseMovieStorage_priv is its counterpart to
// CloseMovieFile_priv.
[[nodiscard]] OSErr CreateMovieStorage_priv(Handle dataRef, OSType dataRefType, OSType creator,
                                            std::int16_t script, std::uint32_t flags,
                                            ComponentInstance* dataHandler, Movie* movie);
[[nodiscard]] OSErr CreateShortcutMovieFile_priv(const FSSpec* file, OSType creator, std::int16_t script,
                                                 std::uint32_t flags, Handle target, OSType targetType);
[[nodiscard]] OSErr OpenMovieFile_priv(const FSSpec* file, std::int16_t* reference, std::int8_t permission);
[[nodiscard]] OSErr OpenMovieFileUnicode_priv(const FSRef* file, std::int16_t* reference,
                                              std::int8_t permission);
[[nodiscard]] OSErr CloseMovieFile_priv(std::int16_t reference);
[[nodiscard]] OSErr OpenMovieStorage_priv(Handle dataRef, OSType dataRefType, std::uint32_t flags,
                                          ComponentInstance* dataHandler);
[[nodiscard]] OSErr CloseMovieStorage_priv(ComponentInstance dataHandler);
[[nodiscard]] OSErr DeleteMovieFile_priv(const FSSpec* file);
[[nodiscard]] OSErr DeleteMovieFileUnicode_priv(const FSRef* file);
[[nodiscard]] OSErr DeleteMovieStorage_priv(Handle dataRef, OSType dataRefType);
// The id is a pointer here, but a plain value for updating and removing, which must be told which
// resource they mean. The name is a Pascal string: a length byte, then at most 255 characters.
[[nodiscard]] OSErr AddMovieResource_priv(Movie movie, std::int16_t reference, std::int16_t* id,
                                          ConstStr255Param name);
[[nodiscard]] OSErr UpdateMovieResource_priv(Movie movie, std::int16_t reference, std::int16_t id,
                                             ConstStr255Param name);
[[nodiscard]] OSErr RemoveMovieResource_priv(std::int16_t reference, std::int16_t id);
[[nodiscard]] OSErr AddMovieToStorage_priv(Movie movie, ComponentInstance dataHandler);
[[nodiscard]] OSErr UpdateMovieInStorage_priv(Movie movie, ComponentInstance dataHandler);
[[nodiscard]] OSErr RemoveMovieFromStorage_priv(ComponentInstance dataHandler);
[[nodiscard]] OSErr PutMovieIntoHandle_priv(Movie movie, Handle stored);
[[nodiscard]] OSErr PutMovieForDataRefIntoHandle_priv(Movie movie, Handle dataRef, OSType dataRefType,
                                                      Handle stored);
// An unsigned offset of 32 bits reaches up to 4,294,967,295. Whatever begins at 4 GB or behind
// needs the next call.
[[nodiscard]] OSErr PutMovieIntoDataFork_priv(Movie movie, std::int16_t fork, std::uint32_t offset,
                                              std::uint32_t size);
// Only the offset is wider here. The size keeps its 32 bits, so the room for the movie itself is
// bounded as before.
[[nodiscard]] OSErr PutMovieIntoDataFork64_priv(Movie movie, std::int16_t fork, std::int64_t offset,
                                                std::uint32_t size);
// Takes the same 64-bit offset and 32-bit size, but a data handler in place of a fork.
[[nodiscard]] OSErr PutMovieIntoStorage_priv(Movie movie, ComponentInstance dataHandler, std::int64_t offset,
                                             std::uint32_t size);

// The same without leaving a movies error.
[[nodiscard]] OSErr PrivateDeleteMovieStorage_priv(Handle dataRef, OSType dataRefType);
// Tells as well what the write state says of a journal; `journal` may be NULL.
[[nodiscard]] OSErr PutMovieForDataRefIntoHandleWithJournal(Movie movie, Handle dataRef, OSType dataRefType,
                                                            Handle stored, bool* journal);

// What kind of fork a reference stands for; false when it is none.
bool IsWriteResPath_priv(std::int16_t reference);
bool IsDataFile_priv(std::int16_t reference);

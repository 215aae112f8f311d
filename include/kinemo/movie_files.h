// Movie files: making, opening and deleting them, and saving movies in them.
//
// A movie file has its movie in the data fork, behind the media data, or as a resource 'moov' in its resource
// fork. The calls answer an error, which is the movies error too; every address of an answer may be NULL
// unless a line says otherwise.
//
// A storage is the same for anything that a data handler can write; the file of an alias is one too.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/types.h"

// How a file is made; the flags of NewMovie may be added.
inline constexpr std::uint32_t createMovieFileDeleteCurFile = 0x80000000;
inline constexpr std::uint32_t createMovieFileDontCreateMovie = 0x40000000;
inline constexpr std::uint32_t createMovieFileDontOpenFile = 0x20000000;
inline constexpr std::uint32_t createMovieFileDontCreateResFile = 0x10000000;

// The movie that lies in the data fork, where a call takes the ID of a resource.
inline constexpr std::int16_t movieInDataForkResID = -1;

extern "C" {

// --- Making. A file that is there already is kept, unless it is to be deleted. The new movie's media data
// goes into the file, which is open for writing afterwards.
//
// With createMovieFileDeleteCurFile an older film is gone as soon as the call has succeeded, long before the
// new one is saved. To keep it until then, record under another name, save, close the file, and exchange the
// two (FSExchangeObjects). A movie that plays parts of the older film is flattened in its place instead.
// Where the name is a symbolic link, all this is about the film behind it; a link to anything else is replaced itself.
OSErr CreateMovieFile(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                      std::int16_t* reference, Movie* movie);
// The alias may lead to a file that does not exist yet.
OSErr PrivateCreateMovieAlias(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                              Movie* movie);
// Makes no resource fork.
OSErr CreateMovieFileUnicode(const FSRef* folder, std::size_t length, const UniChar* name, OSType creator,
                             TextEncoding hint, std::uint32_t flags, std::int16_t* reference, Movie* movie);
OSErr CreateMovieStorage(Handle dataRef, OSType dataRefType, OSType creator, std::int16_t script,
                         std::uint32_t flags, ComponentInstance* dataHandler, Movie* movie);
// A small file that stands for a movie elsewhere.
OSErr CreateShortcutMovieFile(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                              Handle target, OSType targetType);

// --- Opening. The reference, which is needed, is that of the resource fork, or of the data fork without one.
// For a storage the flags say what it is opened for: 1 reading, 8 writing.
OSErr OpenMovieFile(const FSSpec* file, std::int16_t* reference, std::int8_t permission);
OSErr OpenMovieFileUnicode(const FSRef* file, std::int16_t* reference, std::int8_t permission);
OSErr CloseMovieFile(std::int16_t reference);
OSErr OpenMovieStorage(Handle dataRef, OSType dataRefType, std::uint32_t flags,
                       ComponentInstance* dataHandler);
OSErr CloseMovieStorage(ComponentInstance dataHandler);

OSErr DeleteMovieFile(const FSSpec* file);
OSErr DeleteMovieFileUnicode(const FSRef* file);
OSErr DeleteMovieStorage(Handle dataRef, OSType dataRefType);

// --- Saving. Only the movie is written. Under another name it goes on using what was added to it, such as titles, from
// its old file: FlattenMovieDataToDataRef (kinemo/flattening.h) takes all data along.
//
// The ID: that of the resource, where 0 chooses one and tells it, or movieInDataForkResID. NULL
// takes whichever fork is open. A movie that is added once more takes its own place; dupFNErr for the ID of
// another one. Of several movies in a data fork only the first one opens: to replace it, make the file anew
// (createMovieFileDeleteCurFile) or update it. resNotFound for a file that only an importer can read.
OSErr AddMovieResource(Movie movie, std::int16_t reference, std::int16_t* id, ConstStr255Param name);
OSErr UpdateMovieResource(Movie movie, std::int16_t reference, std::int16_t id, ConstStr255Param name);
OSErr RemoveMovieResource(std::int16_t reference, std::int16_t id);
OSErr AddMovieToStorage(Movie movie, ComponentInstance dataHandler);
OSErr UpdateMovieInStorage(Movie movie, ComponentInstance dataHandler);
// Always paramErr: a storage has one movie.
OSErr RemoveMovieFromStorage(ComponentInstance dataHandler);

// The movie's bytes in place of what the handle has. fnfErr when media data lies in a file that was deleted or replaced
// since: only saving copies it. With a data reference, media data that lies there is the movie's own.
OSErr PutMovieIntoHandle(Movie movie, Handle stored);
OSErr PutMovieForDataRefIntoHandle(Movie movie, Handle dataRef, OSType dataRefType, Handle stored);
// At a place of a fork or storage, and not more bytes than `size`; 0 is no limit. dskFulErr when they do not
// fit.
OSErr PutMovieIntoDataFork(Movie movie, std::int16_t fork, std::uint32_t offset, std::uint32_t size);
OSErr PutMovieIntoDataFork64(Movie movie, std::int16_t fork, std::int64_t offset, std::uint32_t size);
OSErr PutMovieIntoStorage(Movie movie, ComponentInstance dataHandler, std::int64_t offset,
                          std::uint32_t size);

// --- Where a movie belongs

// Where the data of new media goes. The caller owns the copy that it gets; NULL when there is none.
OSErr SetMovieDefaultDataRef(Movie movie, Handle dataRef, OSType type);
OSErr GetMovieDefaultDataRef(Movie movie, Handle* dataRef, OSType* type);
// Where the movie comes from, as far as its rights go. Flag 0x1: this is where the data of new media goes.
OSErr SetMovieAnchorDataRef(Movie movie, Handle dataRef, OSType type);
OSErr GetMovieAnchorDataRef(Movie movie, Handle* dataRef, OSType* type, std::uint32_t* flags);

}  // extern "C"

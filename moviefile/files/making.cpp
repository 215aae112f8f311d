// Making, opening and deleting movie files and storages.
#include <algorithm>
#include <iterator>

#include "foundation/alias_conversions.h"
#include "foundation/aliases.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/calls/data_handler.h"
#include "movie/ask_handler.h"
#include "movie/movie.h"
#include "movie/process_properties.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/storage.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"

namespace {

constexpr std::uint32_t readAndWrite = 3;
constexpr std::uint32_t storageForBoth = 9;
constexpr std::uint32_t storageReads = 1, storageWrites = 8;

// When a file is to be deleted first, it need not be there.
OSErr forgiveMissing(OSErr error) { return error == fnfErr || error == eofErr ? OSErr{noErr} : error; }
OSErr forgiveExisting(OSErr error) { return error == dupFNErr ? OSErr{noErr} : error; }

// The resource fork, or the data fork of a file without one.
OSErr openEitherFork(Handle alias, std::uint32_t permission, const FSSpec* spec, const FSRef* file,
                     const FSCatalogInfo* info, std::int16_t* reference) {
  OSErr error = eofErr;
  if (!info || info->resourceSize > 0) {
    error = DKOpenUnicodeResWithFlags_priv(alias, permission, reference, nullptr, spec, file, nullptr, 0);
  }
  if (error != eofErr && error != componentNotThreadSafeErr) return error;
  return DKOpenUnicodeWithFlags_priv(alias, permission, reference, nullptr, spec, file,
                                     info ? catalogFilewellInfo : 0, info, nullptr, 0);
}

// The movie that a new file is for. It goes again when the file cannot be had.
OSErr makeMovie(std::uint32_t flags, Handle dataRef, OSType type, Movie* movie) {
  if (!movie) return noErr;
  *movie = nullptr;
  if (flags & createMovieFileDontCreateMovie) return noErr;
  const MoviesErrorScope steps;
  *movie = NewMovie_priv(flags);
  if (!*movie) return steps.error();
  return dataRef ? SetMovieDefaultDataRef_priv(*movie, dataRef, type) : OSErr{noErr};
}
OSErr finish(OSErr error, Movie* movie) {
  if (error != noErr && movie && *movie) {
    DisposeMovie_priv(*movie);
    *movie = nullptr;
  }
  return recorded(error);
}

OSErr createMovieFile(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                      std::int16_t* reference, Movie* movie) {
  if (!file) return paramErr;
  OSErr error = flags & createMovieFileDeleteCurFile ? forgiveMissing(FSpDelete(file)) : OSErr{noErr};
  if (error != noErr) return error;
  const OpenFiles files;
  FSRef item;
  const OpenFileRecord* const open = FSpMakeFSRef(file, &item) == noErr ? files.find(item) : nullptr;
  if (!open) error = forgiveExisting(FSpCreate(file, creator, 'MooV', script));
  const bool hasResources = open && (open->resourceRead.uses || open->resourceWrite.uses);
  if (error == noErr && !(flags & createMovieFileDontCreateResFile) && !hasResources) {
    error = forgiveExisting(FSpCreateResFile(file, creator, 'MooV', script));
  }
  OwnedHandle alias;
  if (error == noErr && NewAliasMinimal(file, alias.out()) != noErr) alias.reset();
  if (error == noErr) error = makeMovie(flags, alias, 'alis', movie);
  if (error != noErr || flags & createMovieFileDontOpenFile || !reference) return error;
  return OpenMovieFile_priv(file, reference, readAndWrite);
}

struct Place {
  FSRef folder;
  HFSUniStr255 name;
};
OSErr createMovieAt(const Place& place, OSType creator) {
  FSCatalogInfo info{};
  info.filewell.type = 'MooV';
  info.filewell.creator = creator;
  return forgiveExisting(FSCreateFileUnicode(&place.folder, place.name.length, place.name.unicode,
                                             catalogFilewellInfo, &info, nullptr));
}

OSErr createMovieAlias(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                       Movie* movie) {
  if (!alias) return paramErr;
  FSRef item;
  OSErr error = FSResolveAlias(nullptr, alias, &item, nullptr);
  bool exists = error == noErr;
  if (exists && flags & createMovieFileDeleteCurFile) {
    error = forgiveMissing(FSDeleteObject(&item));
    exists = false;
  }
  if (error != noErr && error != fnfErr) return error;
  const OpenFiles files;
  const OpenFileRecord* const open = exists ? files.find(item) : nullptr;
  Place place;
  error = KMFSResolveAliasUnicode(nullptr, alias, &place.folder, &place.name, nullptr);
  if (error == noErr && !open) error = createMovieAt(place, creator);
  const bool hasResources = open && (open->resourceRead.uses || open->resourceWrite.uses);
  if (error == noErr && !(flags & createMovieFileDontCreateResFile) && !hasResources) {
    error = forgiveExisting(
        FSCreateResourceFile(&place.folder, place.name.length, place.name.unicode, creator, 'MooV'));
  }
  if (error == noErr) error = makeMovie(flags, alias, 'alis', movie);
  if (error != noErr || flags & createMovieFileDontOpenFile || !reference) return error;
  return openEitherFork(alias, readAndWrite, nullptr, nullptr, nullptr, reference);
}

OSErr createMovieFileUnicode(const FSRef* folder, std::size_t length, const UniChar* name, OSType creator,
                             TextEncoding hint, std::uint32_t flags, std::int16_t* reference, Movie* movie) {
  Place place{*folder, {static_cast<std::uint16_t>(length), {}}};
  if (length > std::size(place.name.unicode)) return errNameTooLong;
  std::copy_n(name, length, place.name.unicode);
  FSRef item;
  OSErr error = FSMakeFSRefUnicode(folder, length, name, hint, &item);
  if (error == noErr && flags & createMovieFileDeleteCurFile) error = FSDeleteObject(&item);
  if (error != noErr && error != fnfErr) return error;
  error = createMovieAt(place, creator);
  if (error == noErr) error = FSMakeFSRefUnicode(folder, length, name, hint, &item);
  OwnedHandle alias;
  if (error == noErr) error = FSNewAliasMinimal(&item, alias.out());
  if (error == noErr) error = makeMovie(flags, alias, 'alis', movie);
  if (error != noErr || flags & createMovieFileDontOpenFile || !reference) return error;
  return OpenMovieFileUnicode_priv(&item, reference, readAndWrite);
}

OSErr deleteStorage(Handle dataRef, OSType type) {
  OwnedInstance handler;
  const OSErr error =
      OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, storageForBoth, handler.out());
  return error == noErr ? static_cast<OSErr>(DataHDeleteFile(handler)) : error;
}

OSErr createStorage(Handle dataRef, OSType type, OSType creator, std::uint32_t flags,
                    ComponentInstance* dataHandler, Movie* movie) {
  OwnedInstance handler;
  OSErr error = OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, storageForBoth, handler.out());
  if (error != noErr) return error;
  bool deletesFirst = false;
  if (flags & createMovieFileDeleteCurFile) {
    const ComponentResult deleted = DataHDeleteFile(handler);
    deletesFirst = notImplemented(deleted);
    if (!deletesFirst) error = forgiveMissing(static_cast<OSErr>(deleted));
  }
  if (error != noErr) return error;
  if (type == 'alis') {
    constexpr std::uint32_t onlyTheFile = createMovieFileDontOpenFile | createMovieFileDontCreateMovie;
    error = PrivateCreateMovieAlias_priv(
        dataRef, creator, (flags & ~createMovieFileDeleteCurFile) | onlyTheFile, nullptr, nullptr);
  } else {
    const std::uint32_t withResources = !(flags & createMovieFileDontCreateResFile);
    ComponentResult result = DataHCreateFileWithFlags(handler, creator, deletesFirst, withResources);
    if (notImplemented(result)) result = DataHCreateFile(handler, creator, deletesFirst);
    error = static_cast<OSErr>(result);
  }
  if (error == noErr) error = makeMovie(flags, dataRef, type, movie);
  if (error != noErr || flags & createMovieFileDontOpenFile || !dataHandler) return error;
  error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  if (error == noErr) *dataHandler = handler.release();
  return error;
}

OSErr createShortcut(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                     Handle target, OSType targetType) {
  if (!file || !target) return paramErr;
  OwnedHandle alias;
  OSErr error = KMNewAlias_priv(file, alias.out(), true);
  constexpr std::uint32_t onlyTheFile =
      createMovieFileDontOpenFile | createMovieFileDontCreateMovie | createMovieFileDontCreateResFile;
  if (error == noErr) {
    error = CreateMovieStorage_priv(alias, 'alis', creator, script, flags | onlyTheFile, nullptr, nullptr);
  }
  OwnedInstance handler;
  if (error == noErr) error = OpenMovieStorage_priv(alias, 'alis', storageForBoth, handler.out());
  if (error != noErr) return error;
  const HandleLock lock(target);
  const auto size = static_cast<std::uint32_t>(QRMemGetHandleSize(target));
  const Big<std::uint32_t> head[] = {size + 28, 'moov', size + 20, 'mdra', size + 12, 'dref', targetType};
  HandlerStorage storage(handler);
  std::int64_t end = 0;
  error = storage.getSize(&end);
  if (error == noErr) error = storage.write(end, head, sizeof head);
  if (error == noErr)
    error = storage.write(end + std::int64_t{sizeof head}, *target, static_cast<Size>(size));
  const auto closed = static_cast<OSErr>(DataHCloseForWrite(handler));
  return error == noErr ? closed : error;
}

}  // namespace

OSErr CreateMovieFile_priv(const FSSpec* file, OSType creator, std::int16_t script, std::uint32_t flags,
                           std::int16_t* reference, Movie* movie) {
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  return finish(createMovieFile(file, creator, script, flags, reference, movie), movie);
}
OSErr PrivateCreateMovieAlias_priv(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                                   Movie* movie) {
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  return finish(createMovieAlias(alias, creator, flags, reference, movie), movie);
}
OSErr CreateMovieFileUnicode_priv(const FSRef* folder, std::size_t length, const UniChar* name,
                                  OSType creator, TextEncoding hint, std::uint32_t flags,
                                  std::int16_t* reference, Movie* movie) {
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  if (!folder || !name) return recorded(paramErr);
  return finish(createMovieFileUnicode(folder, length, name, creator, hint, flags, reference, movie), movie);
}
OSErr CreateMovieStorage_priv(Handle dataRef, OSType dataRefType, OSType creator, std::int16_t,
                              std::uint32_t flags, ComponentInstance* dataHandler, Movie* movie) {
  if (dataHandler) *dataHandler = nullptr;
  if (movie) *movie = nullptr;
  return finish(createStorage(dataRef, dataRefType, creator, flags, dataHandler, movie), movie);
}
OSErr CreateShortcutMovieFile_priv(const FSSpec* file, OSType creator, std::int16_t script,
                                   std::uint32_t flags, Handle target, OSType targetType) {
  return recorded(createShortcut(file, creator, script, flags, target, targetType));
}

OSErr OpenMovieFile_priv(const FSSpec* file, std::int16_t* reference, std::int8_t permission) {
  if (!reference) return recorded(paramErr);
  *reference = 0;
  if (!file) return recorded(paramErr);
  FSSpec target = *file;
  ResolveAliasFile(&target, true, nullptr, nullptr);
  return recorded(
      openEitherFork(nullptr, static_cast<std::uint8_t>(permission), &target, nullptr, nullptr, reference));
}
OSErr OpenMovieFileUnicode_priv(const FSRef* file, std::int16_t* reference, std::int8_t permission) {
  if (!reference) return recorded(paramErr);
  *reference = 0;
  if (!file) return recorded(paramErr);
  FSRef target = *file;
  bool takesAliasesAsTheyAre = false;
  KMGetProcessProperty_priv('kges', 'spot', sizeof takesAliasesAsTheyAre, &takesAliasesAsTheyAre, nullptr);
  OSErr error = takesAliasesAsTheyAre ? OSErr{noErr} : FSResolveAliasFile(&target, true, nullptr, nullptr);
  FSCatalogInfo info;
  if (error == noErr)
    error = FSGetCatalogInfo(&target, catalogFilewellInfo, &info, nullptr, nullptr, nullptr);
  if (error == noErr) {
    error =
        openEitherFork(nullptr, static_cast<std::uint8_t>(permission), nullptr, &target, &info, reference);
  }
  return recorded(error);
}
OSErr CloseMovieFile_priv(std::int16_t reference) { return recorded(DKClose_priv(reference)); }

OSErr OpenMovieStorage_priv(Handle dataRef, OSType dataRefType, std::uint32_t flags,
                            ComponentInstance* dataHandler) {
  if (!dataHandler) return recorded(paramErr);
  *dataHandler = nullptr;
  OwnedInstance handler;
  OSErr error = OpenADataHandler_priv(dataRef, dataRefType, nullptr, 0, nullptr, flags, handler.out());
  if (error == noErr && flags & storageReads) error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr && flags & storageWrites) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  if (error == noErr) *dataHandler = handler.release();
  return recorded(error);
}
OSErr CloseMovieStorage_priv(ComponentInstance dataHandler) {
  const OSErr flushed =
      HandlerStorage(dataHandler).flush();  // closing tells nothing of what it could not write
  const OSErr closed = CloseComponent(dataHandler);
  return recorded(flushed != noErr ? flushed : closed);
}

OSErr DeleteMovieFile_priv(const FSSpec* file) { return recorded(FSpDelete(file)); }
OSErr DeleteMovieFileUnicode_priv(const FSRef* file) { return recorded(FSDeleteObject(file)); }
OSErr PrivateDeleteMovieStorage_priv(Handle dataRef, OSType dataRefType) {
  return deleteStorage(dataRef, dataRefType);
}
OSErr DeleteMovieStorage_priv(Handle dataRef, OSType dataRefType) {
  return recorded(deleteStorage(dataRef, dataRefType));
}

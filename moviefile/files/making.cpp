// Making, opening and deleting movie files and storages.
#include "foundation/alias_conversions.h"
#include "foundation/aliases.h"
#include "foundation/data_handlers.h"
#include "foundation/movies_error.h"
#include "host/aliases.h"
#include "host/contents_lock.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/calls/data_handler.h"
#include "movie/ask_handler.h"
#include "movie/movie.h"
#include "movie/process_properties.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/new_file.h"
#include "moviefile/files/open_files.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/files/replacing_file.h"
#include "moviefile/files/storage.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"

namespace {

constexpr std::uint32_t readAndWrite = 3;
// Both flags below at once: 1 + 8.
constexpr std::uint32_t storageForBoth = 9;
constexpr std::uint32_t storageReads = 1, storageWrites = 8;

// The resource fork, or the data fork of a file without one.
OSErr openEitherFork(Handle alias, std::uint32_t permission, const FSSpec* spec, const FSRef* file,
                     const FSCatalogInfo* info, std::int16_t* reference) {
  // eofErr stands for a missing resource fork, so a file known to have none goes straight to its
  // data fork. With no info the resource fork is tried. The data fork also serves where resources
  // cannot be used on this thread; success or another error is returned as it is.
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
  // NewMovie_priv tells of a failure by null alone; this scope, begun before it, has the reason.
  const MoviesErrorScope steps;
  *movie = NewMovie_priv(flags);
  if (!*movie) return steps.error();
  // When this fails the movie stays in *movie, and finish disposes of it. Whoever calls makeMovie
  // has to end there.
  return dataRef ? SetMovieDefaultDataRef_priv(*movie, dataRef, type) : OSErr{noErr};
}
OSErr finish(OSErr error, Movie* movie) {
  if (!movie || !*movie) return recorded(error);
  // recorded comes after the disposal, so that the error of the making is the one noted last.
  if (error != noErr) {
    DisposeMovie_priv(*movie);
    *movie = nullptr;
  }
  return recorded(error);
}

// The file is this movie's, though there is nothing in it yet. Noted before others may replace it.
void rememberFile(const Movie* movie) {
  // The version noted here has a file but no contents. Until a save adds them, checkVersion
  // compares just the size of the file with the data that the media have in it.
  FSRef file;
  if (movie && *movie &&
      FSResolveAlias(nullptr, (**movie)->references.defaultDataRef, &file, nullptr) == noErr)
    rememberVersion(*movie, FilmVersion(file));
}

// Programs that replace a film of the same name come one after the other. Each would else open the other's
// new file, or take it away with its own when it gives the older film back. On a busy disk that takes time.
class MakingInTurn {
 public:
  MakingInTurn(Handle place, std::uint32_t flags) {
    FSRef folder;
    HFSUniStr255 name;
    // The turn is taken for the folder, not the name, and just when an existing file may be
    // deleted. Where the place does not resolve, nothing is taken and the making goes on.
    if (flags & createMovieFileDeleteCurFile && place && DKFindPlace_priv(place, &folder, &name) == noErr)
      lock_.take(folder, FolderLock::longWait);
  }
  ~MakingInTurn() { lock_.give(); }
  MakingInTurn(const MakingInTurn&) = delete;
  MakingInTurn& operator=(const MakingInTurn&) = delete;

 private:
  FolderLock lock_;
};

// Makes a file where the place leads, and its movie, whose data goes where the data reference leads.
template <typename Open>
OSErr createFile(Handle place, Handle dataRef, OSType creator, std::uint32_t flags, std::int16_t* reference,
                 Movie* movie, Open open) {
  // The steps run until the first error. keep() is reached when the file, its movie and the
  // opening have succeeded; up to then NewFile has not been told that the file stays.
  NewFile file;
  OwnedHandle own;
  OSErr error = file.begin(place);
  if (error == noErr) error = file.make(creator, flags);
  // Without a data reference the movie gets an alias to the file itself, made when there is a file
  // for it to lead to.
  if (error == noErr && !dataRef) error = file.makeAlias(own.out());
  if (error == noErr) error = makeMovie(flags, dataRef ? dataRef : Handle{own}, 'alis', movie);
  if (error == noErr && !(flags & createMovieFileDontOpenFile) && reference) error = open(reference);
  if (error == noErr) file.keep();
  if (error == noErr) rememberFile(movie);
  return error;
}

OSErr createMovieFile(const FSSpec* file, OSType creator, std::uint32_t flags, std::int16_t* reference,
                      Movie* movie) {
  if (!file) return paramErr;
  OwnedHandle place;
  const OSErr error = KMNewAlias_priv(file, place.out(), true);
  if (error != noErr) return error;
  const MakingInTurn turn(place, flags);
  return createFile(place, nullptr, creator, flags, reference, movie,
                    [&](std::int16_t* opened) { return OpenMovieFile_priv(file, opened, readAndWrite); });
}

OSErr createMovieAlias(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                       Movie* movie) {
  // The alias is both the place and the data reference, so createFile makes none of its own. The
  // turn is left to the callers: createStorage already has one when it comes here.
  return createFile(alias, alias, creator, flags, reference, movie, [&](std::int16_t* opened) {
    return openEitherFork(alias, readAndWrite, nullptr, nullptr, nullptr, opened);
  });
}

OSErr createMovieFileUnicode(const FSRef* folder, std::size_t length, const UniChar* name, OSType creator,
                             std::uint32_t flags, std::int16_t* reference, Movie* movie) {
  OwnedHandle place;
  const OSErr error = FSNewAliasMinimalUnicode(folder, length, name, place.out(), nullptr);
  // fnfErr is no obstacle: the file is still to be made, and the alias to its place can be used
  // all the same.
  if (error != noErr && error != fnfErr) return error;
  flags |= createMovieFileDontCreateResFile;
  const MakingInTurn turn(place, flags);
  return createFile(place, nullptr, creator, flags, reference, movie, [&](std::int16_t* opened) {
    // An FSRef needs a file that exists, so it is made here, after createFile has made the file,
    // and not beside the alias above.
    FSRef item;
    const OSErr failed = FSMakeFSRefUnicode(folder, length, name, 0, &item);
    return failed != noErr ? failed : OpenMovieFileUnicode_priv(&item, opened, readAndWrite);
  });
}

OSErr deleteStorage(Handle dataRef, OSType type) {
  OwnedInstance handler;
  const OSErr error =
      OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, storageForBoth, handler.out());
  return error == noErr ? static_cast<OSErr>(DataHDeleteFile(handler)) : error;
}

// An empty file or the like, by its data handler.
OSErr createStorageAt(Handle dataRef, OSType type, OSType creator, std::uint32_t flags) {
  // Files take the way of createMovieAlias, held to the bare file: createStorage makes the movie
  // and opens the storage itself, once the file stands in its final place.
  if (type == 'alis') {
    constexpr std::uint32_t onlyTheFile = createMovieFileDontOpenFile | createMovieFileDontCreateMovie;
    return createMovieAlias(dataRef, creator, flags | onlyTheFile, nullptr, nullptr);
  }
  OwnedInstance handler;
  const OSErr error =
      OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, storageForBoth, handler.out());
  if (error != noErr) return error;
  const bool replaces = flags & createMovieFileDeleteCurFile;
  const std::uint32_t withResources = !(flags & createMovieFileDontCreateResFile);
  ComponentResult result = DataHCreateFileWithFlags(handler, creator, replaces, withResources);
  // A handler that does not know the call with flags gets the older one, which cannot be told
  // about resources.
  if (notImplemented(result)) result = DataHCreateFile(handler, creator, replaces);
  return static_cast<OSErr>(result);
}

OSErr openStorage(Handle dataRef, OSType type, ComponentInstance* dataHandler) {
  OwnedInstance handler;
  OSErr error = OpenADataHandler_priv(dataRef, type, nullptr, 0, nullptr, storageForBoth, handler.out());
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  // The instance goes to the caller when it is open both ways. After an error OwnedInstance keeps
  // it and closes it.
  if (error == noErr) *dataHandler = handler.release();
  return error;
}

OSErr createStorage(Handle dataRef, OSType type, OSType creator, std::uint32_t flags,
                    ComponentInstance* dataHandler, Movie* movie) {
  // What is there already stays until all has succeeded, if the data handler can do that.
  const MakingInTurn turn(type == 'alis' ? dataRef : nullptr, flags);
  ReplacingFile beside;
  // Without the flag, or where begin fails, the storage is made directly in its place.
  const bool isBeside = flags & createMovieFileDeleteCurFile && beside.begin(dataRef, type) == noErr;
  OSErr error = createStorageAt(isBeside ? beside.dataRef() : dataRef, type, creator, flags);
  // The movie's data reference is the final place, not the one beside it.
  if (error == noErr) error = makeMovie(flags, dataRef, type, movie);
  if (error == noErr && isBeside) error = beside.takePlace();
  // After takePlace, since before that the reference would lead to the old file.
  if (error == noErr) rememberFile(movie);
  if (error != noErr || flags & createMovieFileDontOpenFile || !dataHandler) return error;
  error = openStorage(dataRef, type, dataHandler);
  // The files have changed places already. A second takePlace changes them back, so that a failed
  // opening leaves the old film.
  if (error != noErr && isBeside)
    dropError("the new file stays where the old one cannot come back", beside.takePlace());
  return error;
}

// Records the way from the shortcut too, so that both can move or be copied together.
OwnedHandle targetFrom(const FSSpec& shortcut, Handle target, OSType type) {
  FSRef from, file;
  Handle copy = target;
  // QRMemHandToHand puts a copy in place of the handle it gets, so the caller's target stays
  // untouched.
  if (QRMemHandToHand(&copy) != noErr) return OwnedHandle();
  OwnedHandle recorded(copy);
  // The update needs an alias that can be resolved from the shortcut and is not bound. In other
  // cases the plain copy is what gets written.
  if (type == 'alis' && FSpMakeFSRef(&shortcut, &from) == noErr &&
      FSResolveAlias(&from, target, &file, nullptr) == noErr && !IsAliasBound(target))
    FSUpdateAlias(&from, &file, recorded, nullptr);
  return recorded;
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
  // Here and not earlier, because an FSRef of the shortcut needs its file to exist.
  const OwnedHandle recorded = targetFrom(*file, target, targetType);
  if (!recorded) return memFullErr;
  const HandleLock lock(recorded);
  const auto size = static_cast<std::uint32_t>(QRMemGetHandleSize(recorded));
  // Three nested atoms, whose sizes count themselves and what is inside. A target of 100 bytes
  // gives 128, 120 and 112, the last being size, 'dref', target type and target: 12 + 100. The
  // head has 28 bytes, so the file ends at 128.
  const Big<std::uint32_t> head[] = {size + 28, 'moov', size + 20, 'mdra', size + 12, 'dref', targetType};
  HandlerStorage storage(handler);
  std::int64_t end = 0;
  error = storage.getSize(&end);
  if (error == noErr && end > 0) error = dupFNErr;  // nobody would find a shortcut behind a film
  if (error == noErr) error = storage.write(end, head, sizeof head);
  if (error == noErr)
    error = storage.write(end + std::int64_t{sizeof head}, *Handle{recorded}, static_cast<Size>(size));
  // Closed after a failed write too. The first error is the one returned; that of the closing
  // counts when there was none.
  const auto closed = static_cast<OSErr>(DataHCloseForWrite(handler));
  return error == noErr ? closed : error;
}

}  // namespace

OSErr CreateMovieFile_priv(const FSSpec* file, OSType creator, std::int16_t, std::uint32_t flags,
                           std::int16_t* reference, Movie* movie) {
  // Cleared before the first check, so that a caller finds no old values after an error. The
  // script is not used.
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  return finish(createMovieFile(file, creator, flags, reference, movie), movie);
}
OSErr PrivateCreateMovieAlias_priv(Handle alias, OSType creator, std::uint32_t flags, std::int16_t* reference,
                                   Movie* movie) {
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  const MakingInTurn turn(alias, flags);
  return finish(createMovieAlias(alias, creator, flags, reference, movie), movie);
}
OSErr CreateMovieFileUnicode_priv(const FSRef* folder, std::size_t length, const UniChar* name,
                                  OSType creator, TextEncoding, std::uint32_t flags, std::int16_t* reference,
                                  Movie* movie) {
  if (reference) *reference = 0;
  if (movie) *movie = nullptr;
  if (!folder || !name) return recorded(paramErr);
  return finish(createMovieFileUnicode(folder, length, name, creator, flags, reference, movie), movie);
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
  // Works on a copy because the call puts the target of an alias file in its place. Its error is
  // not looked at: the opening tells what is wrong.
  ResolveAliasFile(&target, true, nullptr, nullptr);
  // By way of the unsigned type a permission of -1 becomes 255 and not 0xFFFFFFFF.
  return recorded(
      openEitherFork(nullptr, static_cast<std::uint8_t>(permission), &target, nullptr, nullptr, reference));
}
OSErr OpenMovieFileUnicode_priv(const FSRef* file, std::int16_t* reference, std::int8_t permission) {
  if (!reference) return recorded(paramErr);
  *reference = 0;
  if (!file) return recorded(paramErr);
  FSRef target = *file;
  const bool takesAliasesAsTheyAre = processHas('spot');
  // A process with this property opens an alias file itself, others open what it leads to.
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
  // The flags choose the ways: 1 opens for reading, 8 for writing, 9 for both. The caller owns the
  // instance once what was asked for has succeeded.
  if (error == noErr && flags & storageReads) error = static_cast<OSErr>(DataHOpenForRead(handler));
  if (error == noErr && flags & storageWrites) error = static_cast<OSErr>(DataHOpenForWrite(handler));
  if (error == noErr) *dataHandler = handler.release();
  return recorded(error);
}
OSErr CloseMovieStorage_priv(ComponentInstance dataHandler) {
  const OSErr flushed =
      HandlerStorage(dataHandler).flush();  // closing tells nothing of what it could not write
  // Closed even if the flush failed, since the instance would else stay open. The flush error goes
  // first.
  const OSErr closed = CloseComponent(dataHandler);
  return recorded(flushed != noErr ? flushed : closed);
}

OSErr DeleteMovieFile_priv(const FSSpec* file) { return recorded(FSpDelete(file)); }
OSErr DeleteMovieFileUnicode_priv(const FSRef* file) { return recorded(FSDeleteObject(file)); }
OSErr PrivateDeleteMovieStorage_priv(Handle dataRef, OSType dataRefType) {
  // Does not record the error, unlike DeleteMovieStorage_priv.
  return deleteStorage(dataRef, dataRefType);
}
OSErr DeleteMovieStorage_priv(Handle dataRef, OSType dataRefType) {
  return recorded(deleteStorage(dataRef, dataRefType));
}

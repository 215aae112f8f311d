// Saving movies: in handles, resources, data forks and storages.
#include <algorithm>

#include "foundation/aliases.h"
#include "foundation/open_forks.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/threads.h"
#include "movie/ask_handler.h"
#include "movie/movie.h"
#include "moviefile/files/data_fork.h"
#include "moviefile/files/film_version.h"
#include "moviefile/files/media_copies.h"
#include "moviefile/files/movie_copies.h"
#include "moviefile/files/movie_in_storage.h"
#include "moviefile/files/open_files.h"
#include "moviefile/movie_files.h"
#include "moviefile/movie_references.h"
#include "moviefile/movie_writer.h"
#include "moviefile/write_target.h"

namespace {

constexpr OSErr notAResourceFork = -194;
constexpr std::int16_t madeByImporter = 0;  // what NewMovieFromFile tells as the ID of such a movie

// Also false when the reference belongs to no open file, even where the wanted bits are 0.
bool isFork(std::int16_t reference, std::uint32_t mask, std::uint32_t wanted) {
  std::uint32_t flags = 0;
  return GetOpenFileInfo(reference, nullptr, nullptr, &flags) == noErr && (flags & mask) == wanted;
}

// The fork is closed whether saving worked or not. An error of closing is told only when saving
// had none, so that the first cause is not hidden.
OSErr saveInDataFork(Movie movie, std::int16_t reference, OSErr (*save)(Movie, MovieStorage&)) {
  DataFork fork(reference);
  if (fork.error != noErr) return fork.error;
  ForkStorage storage(fork.reference());
  const OSErr error = save(movie, storage), closed = fork.close();
  return error == noErr ? closed : error;
}

// Without a handle from the caller the movie is written to a buffer that is owned here and goes
// away at the end. The journal flag is then what the call is good for, and it is set after an
// error too.
OSErr putIntoHandle(Movie movie, Handle dataRef, OSType type, Handle stored, bool* journal) {
  PublicMovieWriteState target{};
  target.buffer = stored;
  target.dataRef = dataRef;
  target.dataRefType = type;
  OSErr error = SetUpPutPartials_priv(&target, false, 0);
  const OwnedHandle own(stored ? nullptr : target.buffer);
  if (error == noErr) error = PrivateMakePublicMovie_priv(movie, &target);
  if (error == noErr) error = CleanupPutPartials_priv(&target);
  if (journal) *journal = target.journal;
  return error;
}

// Media data is flushed before the movie that refers to it is written. If that fails, the resource
// has not been touched.
OSErr putIntoResource(Movie movie, std::int16_t reference, Handle alias, Handle resource) {
  MediaCopies copies;
  FSRef file;
  OSErr error = PiltFSRefFromOpenFile_priv(reference, &file);
  if (error == noErr) error = flushMediaData(movie);
  if (error != noErr) return error;
  return copies.putInto(file, movie, [&] { return putIntoHandle(movie, alias, 'alis', resource, nullptr); });
}

// One that is not found for want of memory may be there all the same.
bool isUncertainResource(Handle found) { return !found && ResourceError() == memFullErr; }

// Counts up from 128 until no movie resource has the number: with 128 and 129 taken it gives 130.
// Loading is turned off meanwhile, so that the search does not read whole movies, and must be
// turned on again because the setting holds for all later resource calls.
OSErr findFreeID(std::int16_t* id) {
  *id = 128;
  SetResLoad(false);
  Handle found = nullptr;
  while ((found = Get1Resource('moov', *id)) != nullptr) ++*id;
  SetResLoad(true);
  return isUncertainResource(found) ? memFullErr : noErr;
}

// Before anything is written. Only the first resource stands for the film.
OSErr checkFilm(Movie movie, std::int16_t reference, Handle resource) {
  // Other resources than the first are not compared with the film's version. But when want of
  // memory kept that from being told, saving stops.
  if (!isFirstMovie(resource)) return ResourceError() == memFullErr ? memFullErr : noErr;
  const DataFork fork(reference, openForReading);
  if (fork.error == memFullErr) return memFullErr;
  ForkStorage storage(fork.reference());
  return checkVersion(movie, storage);
}
FilmVersion versionOf(std::int16_t reference, Handle resource) {
  ForkStorage open(reference);
  FilmVersion version(open);
  version.read(resource);
  version.isFirst = isFirstMovie(resource);
  // In doubt the resource counts as the first, and the version is marked uncertain, which addAgain
  // turns into memFullErr.
  if (!version.isFirst && ResourceError() == memFullErr) version.isFirst = version.isUncertain = true;
  return version;
}

OSErr updateResource(Movie movie, std::int16_t reference, std::int16_t id, ConstStr255Param name);

// A movie that is added once more takes its own place. Nothing comes in the place of another one.
OSErr addAgain(Movie movie, std::int16_t reference, std::int16_t id, Handle former, ConstStr255Param name) {
  const FilmVersion version = versionOf(reference, former);
  // The version has been read from it by now, and updateResource gets the resource anew.
  ReleaseResource(former);
  if (version.isUncertain) return memFullErr;
  const bool isOwn = isOwnVersion(movie, version);
  return isOwn ? updateResource(movie, reference, id, name) : OSErr{dupFNErr};
}

// The movie is first written to a handle of its own, so errors up to there leave the resource file
// alone. Only then is an ID chosen and the handle added.
OSErr addResource(Movie movie, std::int16_t reference, std::int16_t* id, ConstStr255Param name) {
  if (KMGetThreadGuardMode() != 0) return componentNotThreadSafeErr;
  OwnedHandle alias, stored(QRMemNewHandle(0));
  OSErr error = PiltAliasFromOpenFile_priv(reference, alias.out());
  if (error == noErr) error = putIntoResource(movie, reference, alias, stored);
  if (error != noErr) return error;
  const CurrentResourceFile current;
  error = UseResFile(reference);
  if (error != noErr) return error;
  // No ID, or 0, asks for a free one. Any other ID is used as it is, unless a movie already has
  // it.
  std::int16_t chosen = id ? *id : std::int16_t{0};
  if (chosen != 0) {
    const Handle former = Get1Resource('moov', chosen);
    if (former) return addAgain(movie, reference, chosen, former, name);
    if (isUncertainResource(former)) return memFullErr;
  } else {
    error = findFreeID(&chosen);
    if (error != noErr) return error;
  }
  // After this the handle belongs to the resource file and no longer to stored alone, which
  // matters on each way out below.
  error = AddResource(stored, 'moov', chosen, name ? name : ConstStr255Param("\0"));
  if (error != noErr) return error;
  error = copyToDataFork(movie, reference, stored);
  if (error == noErr) error = noteKindOfData(reference, stored);
  if (error == noErr) error = WriteResource(stored);
  if (error == noErr) error = UpdateResFile(reference);
  if (error != noErr) {
    // Or it would be written with the next one.
    if (RemoveResource(stored) != noErr) stored.release();
    return error;
  }
  // The version is read from the resource, so this comes before it is released.
  rememberVersion(movie, versionOf(reference, stored));
  // ReleaseResource frees the memory, so stored gives up the handle first, or it would be freed
  // twice.
  ReleaseResource(stored.release());
  if (id) *id = chosen;
  error = SetMovieDefaultDataRef_priv(movie, alias, 'alis');
  if (error == noErr) ClearMovieChanged_priv(movie);
  return error;
}

// A resource of the file that is current from now on.
OSErr findResource(std::int16_t reference, std::int16_t id, Handle* resource) {
  const OSErr error = UseResFile(reference);
  if (error != noErr) return error;
  if (!IsWriteResPath_priv(reference)) return permErr;
  *resource = Get1Resource('moov', id);
  if (*resource) return noErr;
  // A resource that is simply not there can leave noErr behind, which would pass for success with
  // a null handle.
  return ResourceError() != noErr ? ResourceError() : OSErr{resNotFound};
}

// The contents and the name of a resource, which come back unless the new ones were written.
class FormerResource {
 public:
  explicit FormerResource(Handle resource) : resource_(resource) {
    Handle copy = resource;
    // HandToHand puts a new handle into copy, so the resource itself is not changed. Without a
    // copy bytes_ stays empty, the destructor does nothing, and writeInto stops at the error.
    error = QRMemHandToHand(&copy);
    if (error != noErr) return;
    bytes_.reset(copy);
    GetResInfo(resource, &id_, nullptr, name_);
  }
  ~FormerResource() {
    if (!Handle{bytes_}) return;
    const Size size = QRMemGetHandleSize(bytes_);
    // The new movie may have made the resource longer or shorter, so the old size comes back
    // before the old bytes: if 100 bytes became 140, it shrinks to 100 again.
    if (QRMemSetHandleSize(resource_, size) == noErr)
      std::copy(*Handle{bytes_}, *Handle{bytes_} + size, *resource_);
    SetResInfo(resource_, id_, name_);
  }
  FormerResource(const FormerResource&) = delete;
  FormerResource& operator=(const FormerResource&) = delete;
  // Without the bytes the destructor leaves the resource as it now is.
  void forget() { bytes_.reset(); }
  OSErr error = noErr;

 private:
  const Handle resource_;
  OwnedHandle bytes_;
  std::int16_t id_ = 0;
  Str255 name_{};
};

// Each step runs only when those before it worked, and any error lets former put back the old
// contents and name in memory.
OSErr writeInto(Handle resource, Movie movie, std::int16_t reference, Handle alias, std::int16_t id,
                ConstStr255Param name) {
  FormerResource former(resource);
  OSErr error = former.error;
  if (error == noErr) error = putIntoResource(movie, reference, alias, resource);
  if (error == noErr) error = copyToDataFork(movie, reference, resource);
  if (error == noErr) error = noteKindOfData(reference, resource);
  // A null name keeps the one the resource has.
  if (error == noErr && name) error = SetResInfo(resource, id, name);
  // WriteResource writes only what is marked as changed, so this has to come before it.
  if (error == noErr) error = ChangedResource(resource);
  if (error == noErr) error = WriteResource(resource);
  if (error == noErr) former.forget();
  return error;
}

// The film's version is checked before the first byte is changed, and the new one is remembered
// only after the writing. The resource is released last, after errors as well, since versionOf
// still reads from it.
OSErr updateResource(Movie movie, std::int16_t reference, std::int16_t id, ConstStr255Param name) {
  if (KMGetThreadGuardMode() != 0) return componentNotThreadSafeErr;
  OwnedHandle alias;
  OSErr error = PiltAliasFromOpenFile_priv(reference, alias.out());
  const CurrentResourceFile current;
  Handle resource = nullptr;
  if (error == noErr) error = findResource(reference, id, &resource);
  if (error == noErr) error = checkFilm(movie, reference, resource);
  if (error == noErr) error = writeInto(resource, movie, reference, alias, id, name);
  if (error == noErr) rememberVersion(movie, versionOf(reference, resource));
  if (error == noErr) ClearMovieChanged_priv(movie);
  if (resource) ReleaseResource(resource);
  return error;
}

OSErr removeResource(std::int16_t reference, std::int16_t id) {
  if (KMGetThreadGuardMode() != 0) return componentNotThreadSafeErr;
  const CurrentResourceFile current;
  Handle resource = nullptr;
  OSErr error = findResource(reference, id, &resource);
  // The copy in the data fork goes first, while the resource that describes it can still be read.
  if (error == noErr) error = removeFromDataFork(reference, resource);
  if (error == noErr) error = RemoveResource(resource);
  if (error != noErr) return error;
  // RemoveResource only takes the handle out of the resource map; its memory is the caller's from
  // then on.
  QRMemDisposeHandle(resource);
  return UpdateResFile(reference);
}

// Turns a length into an end: offset 100 and size 50 give 150. Size 0 gives 0, not the offset. The
// sum is made in 64 bits, so a large offset does not wrap around.
std::int64_t limitOf(std::int64_t offset, std::uint32_t size) {
  return size ? offset + std::int64_t{size} : 0;
}

}  // namespace

// Asks only whether the file is writable, not which fork it is.
bool IsWriteResPath_priv(std::int16_t reference) {
  return isFork(reference, openFileIsWritable, openFileIsWritable);
}
bool IsDataFile_priv(std::int16_t reference) { return isFork(reference, openFileIsResourceFork, 0); }

OSErr PutMovieIntoHandle_priv(Movie movie, Handle stored) {
  return recorded(putIntoHandle(movie, nullptr, 0, stored, nullptr));
}
OSErr PutMovieForDataRefIntoHandleWithJournal(Movie movie, Handle dataRef, OSType dataRefType, Handle stored,
                                              bool* journal) {
  return recorded(putIntoHandle(movie, dataRef, dataRefType, stored, journal));
}
OSErr PutMovieForDataRefIntoHandle_priv(Movie movie, Handle dataRef, OSType dataRefType, Handle stored) {
  return PutMovieForDataRefIntoHandleWithJournal(movie, dataRef, dataRefType, stored, nullptr);
}

OSErr PutMovieIntoDataFork64_priv(Movie movie, std::int16_t fork, std::int64_t offset, std::uint32_t size) {
  if (!isValid(movie)) return invalidMovie;
  return recorded(ForkStorage(fork).putMovie(movie, offset, limitOf(offset, size)));
}
OSErr PutMovieIntoDataFork_priv(Movie movie, std::int16_t fork, std::uint32_t offset, std::uint32_t size) {
  return PutMovieIntoDataFork64_priv(movie, fork, offset, size);
}
OSErr PutMovieIntoStorage_priv(Movie movie, ComponentInstance dataHandler, std::int64_t offset,
                               std::uint32_t size) {
  if (!isValid(movie)) return invalidMovie;
  return recorded(HandlerStorage(dataHandler).putMovie(movie, offset, limitOf(offset, size)));
}

OSErr AddMovieResource_priv(Movie movie, std::int16_t reference, std::int16_t* id, ConstStr255Param name) {
  if (!isValid(movie)) return invalidMovie;
  const bool isData = IsDataFile_priv(reference);
  // A movie goes into the data fork when its special ID is given, or when no ID is given and the
  // reference is a data fork. A data fork with any other ID ends in notAResourceFork.
  if ((id && *id == movieInDataForkResID) || (!id && isData)) {
    return recorded(saveInDataFork(movie, reference, addMovieToStorage));
  }
  return recorded(isData ? notAResourceFork : addResource(movie, reference, id, name));
}
OSErr UpdateMovieResource_priv(Movie movie, std::int16_t reference, std::int16_t id, ConstStr255Param name) {
  if (!isValid(movie)) return invalidMovie;
  if (id == movieInDataForkResID) return recorded(saveInDataFork(movie, reference, updateMovieInStorage));
  // For a resource file 0 is an ordinary ID and goes to updateResource. For a data fork it means
  // the movie in it, and noMovieFound is told as resNotFound, the error that callers get for a
  // missing resource.
  if (id == madeByImporter && IsDataFile_priv(reference)) {
    const OSErr error = saveInDataFork(movie, reference, updateMovieInStorage);
    return recorded(error == noMovieFound ? OSErr{resNotFound} : error);
  }
  return recorded(updateResource(movie, reference, id, name));
}
OSErr RemoveMovieResource_priv(std::int16_t reference, std::int16_t id) {
  return recorded(removeResource(reference, id));
}

OSErr AddMovieToStorage_priv(Movie movie, ComponentInstance dataHandler) {
  if (!isValid(movie)) return invalidMovie;
  HandlerStorage storage(dataHandler);
  return recorded(addMovieToStorage(movie, storage));
}
OSErr UpdateMovieInStorage_priv(Movie movie, ComponentInstance dataHandler) {
  if (!isValid(movie)) return invalidMovie;
  HandlerStorage storage(dataHandler);
  return recorded(updateMovieInStorage(movie, storage));
}
OSErr RemoveMovieFromStorage_priv(ComponentInstance) { return paramErr; }

/*
 * Keeps the first 'moov' resource of a file and the first movie in its data fork in step, in both
 * directions. Changes of a resource reach the data fork through copyToDataFork and
 * removeFromDataFork, and a movie saved in the data fork comes back through copyToFirstResource.
 * isMovieFile is asked before a data fork is changed here. noteKindOfData keeps its answer as an
 * attribute of the resource, and isUpToDate relies on that when the data fork is no movie file's
 * any more.
 */
#include "moviefile/files/movie_copies.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/drop_error.h"
#include "kinemo/threads.h"
#include "moviefile/files/data_fork.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/movie_in_storage.h"
#include "moviefile/open/movie_search.h"

namespace {

// An attribute of resources: the data fork was a movie file's when this one was written.
constexpr std::int16_t besideMovieFile = 0x100;

// Its movie is read by an importer, and is not this library's to replace.
bool isOfOtherFormat(MovieStorage& storage) {
  FoundAtom found{};
  const OSErr error = findMovieAtom(storage, &found);
  // Other errors do not make it another format, and neither does a missing file type.
  return error == unsuitableAtom || (found.fileType && !isOwnFileType(found.fileType));
}

// An empty one can become a movie file.
bool isMovieFile(MovieStorage& storage) {
  std::int64_t size = 0;
  if (storage.getSize(&size) != noErr) return false;
  Big<OSType> start[2];
  // start[1] is the type of the first atom, behind its size. 'text' is turned down here although
  // isFirstInMovieFile lets it pass.
  return size == 0 || (storage.read(0, start, sizeof start) == noErr && start[1] != 'text' &&
                       isFirstInMovieFile(start[1]) && !isOfOtherFormat(storage));
}

bool isSame(MovieStorage& storage, const FileAtom& atom, Handle resource) {
  if (ResourceSizeOnDisk(resource) != atom.size) return false;
  constexpr Size most = 0x10000;
  std::vector<char> a(most), b(most);
  // Compares in steps of 64K, so the buffers stay small for long movies: 150000 bytes take steps
  // of 65536, 65536 and 18928.
  for (Size place = 0; place < atom.size; place += most) {
    const Size count = std::min(most, static_cast<Size>(atom.size) - place);
    if (storage.read(atom.start + place, a.data(), count) != noErr ||
        ReadPartialResource(resource, place, b.data(), count) != noErr ||
        std::memcmp(a.data(), b.data(), static_cast<std::size_t>(count)) != 0) {
      return false;
    }
  }
  return true;
}

// Runs on the data fork beside a resource fork, unless it is no movie file's.
template <typename Change>
OSErr changeDataFork(std::int16_t resourceFork, Change change) {
  DataFork fork(resourceFork);
  if (fork.error != noErr) return fork.error;
  ForkStorage storage(fork.reference());
  const OSErr error = isMovieFile(storage) ? change(storage) : OSErr{noErr};
  // Closes after a failed change, too, but the error of the change is the one that is told.
  const OSErr closed = fork.close();
  return error == noErr ? closed : error;
}

}  // namespace

bool isFirstMovie(Handle resource) {
  // With loading off, the handle comes without its data being read, and comparing handles is
  // enough. Loading has to be on again afterwards, or later calls would hand out empty handles.
  SetResLoad(false);
  const Handle first = Get1IndResource('moov', 1);
  SetResLoad(true);
  return first == resource;
}

OSErr copyFromFirstResource(MovieStorage& storage) {
  FSRef file;
  bool isFile = false;
  ResourceReader resources;
  if (storage.findFile(&file, &isFile) != noErr || !isFile || resources.open(file) != noErr) return noErr;
  const auto movie = resources.getIndexed('moov', 1);
  FileLayout layout;
  // Whatever makes the copy needless or impossible up to here ends in noErr. Only a lack of memory
  // and a failed save are told.
  if (!movie || !isMovieFile(storage) || readLayout(storage, &layout) != noErr || !layout.movies().empty())
    return noErr;
  OwnedHandle atom;
  const OSErr error = QRMemPtrToHand(movie->data(), atom.out(), static_cast<Size>(movie->size()));
  // Without a movie, the version of the film is not checked. The atom is only lent and is still
  // freed here.
  return error == noErr ? saveAtomInStorage(nullptr, storage, atom) : error;
}

void copyFirstResource(std::int16_t resourceFork) {
  {
    // Most films have one, and another program may be writing there.
    const DataFork fork(resourceFork, openForReading);
    ForkStorage storage(fork.reference());
    FileLayout layout;
    if (fork.error != noErr || readLayout(storage, &layout) != noErr || !layout.movies().empty()) return;
  }
  // Opens the fork anew, now that the one for reading is gone. copyFromFirstResource looks again
  // whether there is a movie by now.
  changeDataFork(resourceFork, copyFromFirstResource);
}

OSErr copyToDataFork(Movie movie, std::int16_t resourceFork, Handle resource) {
  if (!isFirstMovie(resource)) {
    if (ResourceError() == memFullErr) return memFullErr;  // it may be the first one
    copyFirstResource(resourceFork);
    return noErr;
  }
  // The resource must be loaded, as its bytes are what is written.
  return changeDataFork(resourceFork,
                        [&](MovieStorage& storage) { return saveAtomInStorage(movie, storage, resource); });
}

OSErr removeFromDataFork(std::int16_t resourceFork, Handle resource) {
  // Another movie there is no copy: a film that was copied over this one stays.
  if (!isFirstMovie(resource) || !isUpToDate(resourceFork, resource)) return noErr;
  return changeDataFork(resourceFork, [](MovieStorage& storage) {
    // The resource is still in its file, so number 2 is the movie that will be the first one.
    // Called after the removal, this would pick the wrong one.
    const Handle next = Get1IndResource('moov', 2);
    if (!next) return removeFirstMovieFromStorage(storage);
    const OSErr error = saveAtomInStorage(nullptr, storage, next);
    ReleaseResource(next);
    return error;
  });
}

OSErr noteKindOfData(std::int16_t resourceFork, Handle resource) {
  const DataFork fork(resourceFork, openForReading);
  ForkStorage storage(fork.reference());
  const std::int16_t before = GetResAttrs(resource);
  const bool isBeside = fork.error == noErr && isMovieFile(storage);
  // A data fork that cannot be opened clears the mark as well. Attributes 0x20 become 0x120 beside
  // a movie file, and 0x120 become 0x20 beside anything else.
  const auto now = static_cast<std::int16_t>(isBeside ? before | besideMovieFile : before & ~besideMovieFile);
  return now == before ? OSErr{noErr} : SetResAttrs(resource, now);
}

bool isUpToDate(std::int16_t resourceFork, Handle resource) {
  const DataFork fork(resourceFork, openForReading);
  // A data fork that cannot be opened, or whose layout cannot be read, is no evidence against the
  // resource.
  if (fork.error != noErr) return true;
  ForkStorage storage(fork.reference());
  FileLayout layout;
  // Beside a file of another format it was made of that, or is left from a film that was there before.
  if (!isMovieFile(storage)) return !(GetResAttrs(resource) & besideMovieFile);
  if (readLayout(storage, &layout) != noErr) return true;
  const std::vector<FileAtom> movies = layout.movies();
  // An empty data fork counts as a movie file's and ends here without movies, so the resource is
  // all there is. Later movies in the fork are not compared.
  return movies.empty() || isSame(storage, movies[0], resource);
}

void copyToFirstResource(MovieStorage& storage, Handle atom) {
  FSRef file;
  bool isFile = false;
  if (KMGetThreadGuardMode() != 0 || storage.findFile(&file, &isFile) != noErr || !isFile) return;
  std::int16_t reference = 0;
  if (DKOpenUnicodeResWithFlags_priv(nullptr, openForReadingAndWriting, &reference, nullptr, nullptr, &file,
                                     nullptr, 0) != noErr) {
    return;
  }
  {
    // The block ends before the file is closed, while its reference is still valid.
    const CurrentResourceFile current(reference);
    const Handle resource = Get1IndResource('moov', 1);
    const Size size = QRMemGetHandleSize(atom);
    // Only a resource that exists is replaced; none is added. When it cannot be resized, the file
    // keeps the older one.
    if (resource && QRMemSetHandleSize(resource, size) == noErr) {
      std::memcpy(*resource, *atom, static_cast<std::size_t>(size));
      if (ChangedResource(resource) == noErr) WriteResource(resource);
    }
    if (resource) ReleaseResource(resource);
  }
  dropError("the movie is saved; this is a copy for older programs", DKClose_priv(reference));
}

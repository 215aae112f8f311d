#include "moviefile/files/movie_copies.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "kinemo/threads.h"
#include "moviefile/files/data_fork.h"
#include "moviefile/files/file_layout.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/files/movie_in_storage.h"
#include "moviefile/open/movie_search.h"

namespace {

bool isFirst(Handle resource) { return Get1IndResource('moov', 1) == resource; }

// Its movie is read by an importer, and is not this library's to replace.
bool isOfOtherFormat(MovieStorage& storage) {
  FoundAtom found{};
  const OSErr error = findMovieAtom(storage, &found);
  return error == unsuitableAtom || (found.fileType && !isOwnFileType(found.fileType));
}

// An empty one can become a movie file.
bool isMovieFile(MovieStorage& storage) {
  std::int64_t size = 0;
  if (storage.getSize(&size) != noErr) return false;
  Big<OSType> start[2];
  return size == 0 || (storage.read(0, start, sizeof start) == noErr && start[1] != 'text' &&
                       isFirstInMovieFile(start[1]) && !isOfOtherFormat(storage));
}

bool isSame(MovieStorage& storage, const FileAtom& atom, Handle resource) {
  if (ResourceSizeOnDisk(resource) != atom.size) return false;
  constexpr Size most = 0x10000;
  std::vector<char> a(most), b(most);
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

}  // namespace

OSErr copyToDataFork(Movie movie, std::int16_t resourceFork, Handle resource) {
  if (!isFirst(resource)) return noErr;
  DataFork fork(resourceFork);
  if (fork.error != noErr) return fork.error;
  ForkStorage storage(fork.reference());
  const OSErr error = isMovieFile(storage) ? saveAtomInStorage(movie, storage, resource) : OSErr{noErr};
  const OSErr closed = fork.close();
  return error == noErr ? closed : error;
}

OSErr removeFromDataFork(std::int16_t resourceFork, Handle resource) {
  // Another movie there is no copy: a film that was copied over this one stays.
  if (!isFirst(resource) || !isUpToDate(resourceFork, resource)) return noErr;
  DataFork fork(resourceFork);
  if (fork.error != noErr) return fork.error;
  ForkStorage storage(fork.reference());
  const OSErr error = isMovieFile(storage) ? removeMoviesFromStorage(storage) : OSErr{noErr};
  const OSErr closed = fork.close();
  return error == noErr ? closed : error;
}

bool isUpToDate(std::int16_t resourceFork, Handle resource) {
  const DataFork fork(resourceFork, openForReading);
  if (fork.error != noErr) return true;
  ForkStorage storage(fork.reference());
  FileLayout layout;
  if (!isMovieFile(storage) || readLayout(storage, &layout) != noErr) return true;
  const std::vector<FileAtom> movies = layout.movies();
  return movies.empty() || isSame(storage, movies[0], resource);
}

void copyToFirstResource(MovieStorage& storage, Handle atom) {
  OwnedHandle alias;
  OSType type = 0;
  if (KMGetThreadGuardMode() != 0 || storage.getDataRef(alias.out(), &type) != noErr || type != 'alis')
    return;
  std::int16_t reference = 0;
  if (DKOpenRes_priv(alias, openForReadingAndWriting, &reference, nullptr) != noErr) return;
  {
    const CurrentResourceFile current(reference);
    const Handle resource = Get1IndResource('moov', 1);
    const Size size = QRMemGetHandleSize(atom);
    if (resource && QRMemSetHandleSize(resource, size) == noErr) {
      std::memcpy(*resource, *atom, static_cast<std::size_t>(size));
      if (ChangedResource(resource) == noErr) WriteResource(resource);
    }
    if (resource) ReleaseResource(resource);
  }
  DKClose_priv(reference);
}

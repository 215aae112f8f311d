#include "moviefile/files/movie_in_storage.h"

#include <cstring>
#include <optional>

#include "host/memory.h"
#include "kinemo/opening.h"
#include "movie/movie.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/movie_file_start.h"
#include "moviefile/movie_references.h"
#include "moviefile/movie_writer.h"
#include "moviefile/write_target.h"

namespace {

struct FileType {
  AtomHead head;
  Big<OSType> brand;
  Big<std::uint32_t> version;
  Big<OSType> compatible[4];
};
static_assert(sizeof(FileType) == sizeof(AtomHead) + sizeof(MovieFileStart::fill));
constexpr FileType fileType{{sizeof(FileType), 'ftyp'}, 'km  ', 0x20050300, {'km  ', 0, 0, 0}};

struct LongHead {
  AtomHead head;
  Big<std::int64_t> size;
};

// What the atoms of a file leave for one more.
struct Layout {
  std::int64_t end = 0;         // behind the last atom
  bool hasPlaceHolder = false;  // the first atom shall become 'ftyp'
  std::optional<FileAtom> last, open;
  std::optional<FileAtom> replaceable;
};

bool isPlaceHolder(MovieStorage& storage, const FileAtom& atom) {
  constexpr std::size_t size = sizeof(FileType);
  char bytes[size];
  return atom.start == 0 && atom.size == size && storage.read(0, bytes, size) == noErr &&
         std::memcmp(bytes, &movieFileStart, size) == 0;
}

// A movie atom fits exactly, or with room for the head of a free atom.
bool canHold(const FileAtom& atom, std::int64_t size) {
  const bool isMovie = atom.type == 'moov' || atom.type == 'free';
  return isMovie && (atom.size == size || atom.size >= size + std::int64_t{sizeof(AtomHead)});
}

// Goes through the atoms, up to the first that can hold a movie atom of the size; 0 looks for none.
OSErr readLayout(MovieStorage& storage, std::int64_t movieSize, Layout* layout) {
  std::int64_t end = 0;
  OSErr error = storage.getSize(&end);
  while (error == noErr) {
    FileAtom atom;
    error = getAtom(storage, layout->end, &atom);
    if (error == eofErr && layout->end == end) return noErr;
    if (error != noErr) break;
    layout->hasPlaceHolder |= isPlaceHolder(storage, atom);
    layout->end += atom.size;
    if (atom.isOpen) {
      layout->open = atom;
      return noErr;
    }
    if (movieSize > 0 && canHold(atom, movieSize)) {
      layout->replaceable = atom;
      return noErr;
    }
    layout->last = atom;
  }
  return error;
}

// The movie keeps the atom, so that it is saved with the same one elsewhere.
OSErr writeFileType(Movie movie, MovieStorage& storage) {
  OwnedHandle atom;
  OSErr error = KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(atom.out(), nullptr);
  if (error == noErr) error = KMSetMovieFileTypePublicHandle_priv(movie, atom);
  if (error == noErr) error = KMEnableMovieFileTypeInfo_priv(movie, true);
  if (error != noErr) return error;
  const HandleLock lock(atom);
  return storage.write(0, *Handle{atom}, sizeof(FileType));
}

// Gives an open atom its size, now that something else follows it.
OSErr closeAtom(MovieStorage& storage, const Layout& layout, std::int64_t end) {
  if (!layout.open) return noErr;
  const FileAtom& atom = *layout.open;
  const std::int64_t size = end - atom.start;
  if (atom.headSize == sizeof(AtomHead) && size <= UINT32_MAX) {
    const AtomHead head{static_cast<std::uint32_t>(size), atom.type};
    return storage.write(atom.start, &head, sizeof head);
  }
  std::int64_t start = atom.start;
  if (atom.headSize == sizeof(AtomHead)) {
    // The long size takes the room that was left before the atom.
    if (!layout.last || layout.last->size != sizeof(AtomHead)) return paramErr;
    start = layout.last->start;
  }
  const LongHead head{{1, atom.type}, end - start};
  return storage.write(start, &head, sizeof head);
}

OSErr writeFreeAtom(MovieStorage& storage, std::int64_t start, std::int64_t size) {
  if (size <= UINT32_MAX) {
    const AtomHead head{static_cast<std::uint32_t>(size), 'free'};
    return storage.write(start, &head, sizeof head);
  }
  const LongHead head{{1, 'free'}, size};
  return storage.write(start, &head, sizeof head);
}

// Readers take the first movie atom that they find.
OSErr freeMoviesBefore(MovieStorage& storage, std::int64_t end) {
  FileAtom atom;
  for (std::int64_t place = 0; place < end && getAtom(storage, place, &atom) == noErr; place += atom.size) {
    if (atom.type != 'moov') continue;
    const Big<OSType> type = 'free';
    const OSErr error = storage.write(place + offsetof(AtomHead, type), &type, sizeof type);
    if (error != noErr) return error;
  }
  return noErr;
}

OSErr makeMovieAtom(Movie movie, MovieStorage& storage, OwnedHandle* atom) {
  PublicMovieWriteState target{};
  OwnedHandle dataRef;
  OSErr error = storage.getDataRef(dataRef.out(), &target.dataRefType);
  target.dataRef = dataRef;
  if (error == noErr) error = SetUpPutPartials_priv(&target, false, 0);
  atom->reset(target.buffer);
  return error == noErr ? PrivateMakePublicMovie_priv(movie, &target) : error;
}

}  // namespace

OSErr KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(Handle* atom, std::uint32_t* size) {
  if (size) *size = sizeof fileType;
  return QRMemPtrToHand(&fileType, atom, sizeof fileType);
}

OSErr addMovieToStorage(Movie movie, MovieStorage& storage) {
  Layout layout;
  OSErr error = readLayout(storage, 0, &layout);
  if (error != noErr) return error;
  if (layout.hasPlaceHolder || layout.end == 0) error = writeFileType(movie, storage);
  if (layout.end == 0) layout.end = sizeof(FileType);
  if (error == noErr) error = storage.putMovie(movie, layout.end, 0);
  if (error == noErr) error = closeAtom(storage, layout, layout.end);
  if (error == noErr) storage.movieWasWritten();
  return error;
}

OSErr updateMovieInStorage(Movie movie, MovieStorage& storage) {
  OwnedHandle atom;
  OSErr error = makeMovieAtom(movie, storage, &atom);
  if (error != noErr) return error;
  const Size size = QRMemGetHandleSize(atom);
  Layout layout;
  error = readLayout(storage, size, &layout);
  if (error == noErr && layout.hasPlaceHolder) error = writeFileType(movie, storage);
  if (error != noErr) return error;
  const HandleLock lock(atom);
  const std::int64_t place = layout.replaceable ? layout.replaceable->start : layout.end;
  error = storage.write(place, *Handle{atom}, size);
  if (layout.replaceable) {
    const std::int64_t rest = layout.replaceable->size - size;
    if (error == noErr && rest > 0) error = writeFreeAtom(storage, place + size, rest);
  } else {
    if (error == noErr) error = closeAtom(storage, layout, place);
    if (error == noErr) storage.movieWasWritten();
  }
  if (error == noErr) error = freeMoviesBefore(storage, place);
  if (error == noErr) ClearMovieChanged_priv(movie);
  return error;
}

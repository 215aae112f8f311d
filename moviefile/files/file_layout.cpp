#include "moviefile/files/file_layout.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "host/contents_lock.h"
#include "host/disk_size.h"
#include "kinemo/errors.h"
#include "moviefile/files/movie_file_start.h"

namespace {

struct LongHead {
  AtomHead head;
  Big<std::int64_t> size;
};

constexpr std::int64_t headSize = sizeof(AtomHead);

struct FreeHead {
  AtomHead head;
  Big<std::uint64_t> nothing;
};

// Whether a movie reaches over more than its own atoms, as where the size in its head is damaged.
bool holdsData(MovieStorage& storage, const FileAtom& movie) {
  const std::int64_t end = movie.start + movie.size;
  for (std::int64_t place = movie.start + movie.headSize; end - place >= headSize;) {
    AtomHead inner;
    if (storage.read(place, &inner, sizeof inner) != noErr || inner.type == 'mdat') return true;
    if (inner.size < headSize || inner.size > end - place) return true;
    place += inner.size;
  }
  return false;
}

// Cameras keep in free atoms what they have no other place for, such as where a car was, and small pictures. Room is
// only what begins with nothing, or as what was a movie or a fragment before.
bool isUsed(MovieStorage& storage, const FileAtom& atom) {
  if (atom.type == 'moov') return holdsData(storage, atom);
  AtomHead first;
  if (atom.type != 'free' || atom.size < atom.headSize + headSize) return false;
  if (storage.read(atom.start + atom.headSize, &first, sizeof first) != noErr) return true;
  for (const OSType type : {'mvhd', 'prfl', 'cmov', 'rmra', 'mdra', 'mfhd', 'tfra'}) {
    if (first.type == type) return false;
  }
  return first.size != 0 || first.type != 0;
}

// Other files can begin with what looks like the size of an atom, and many pictures consist of atoms, too.
bool isFilmOrData(MovieStorage& storage, const FileLayout& layout) {
  if (layout.atoms.empty()) return true;
  if (layout.isFilm()) return true;
  const FileAtom& first = layout.atoms.front();
  Big<OSType> brand = 'km  ';
  if (first.type == 'ftyp' && storage.read(first.headSize, &brand, sizeof brand) != noErr) return false;
  return isFirstInMovieFile(first.type) && brand == 'km  ';
}

bool isWhole(const FileAtom& atom, std::int64_t fileEnd) {
  // Zeros are what a disk has of bytes that it did not get any more.
  return atom.size <= fileEnd - atom.start && !(atom.isOpen && atom.type == 0);
}

// Whether the film was cut off there, as by a download that has stopped. What no disk can hold is a damaged size, and
// recorders claim the largest one until they know how much there is.
bool isCutOff(MovieStorage& storage, const FileAtom& atom) {
  FSRef file;
  bool isFile = false;
  const bool isKnown = atom.size != INT32_MAX && atom.size != UINT32_MAX;
  return atom.type == 'mdat' && isKnown && storage.findFile(&file, &isFile) == noErr && isFile &&
         atom.start + atom.size <= sizeOfDisk(file);
}

}  // namespace

bool FileLayout::lacksFragments() const {
  // An index follows the last one.
  const auto last = std::find_if(atoms.rbegin(), atoms.rend(), [](const FileAtom& atom) {
    return atom.type == 'moof' || atom.type == 'mfra';
  });
  return isCutOff && last != atoms.rend() && last->type == 'moof';
}

std::vector<FileAtom> FileLayout::movies() const {
  std::vector<FileAtom> found;
  std::copy_if(atoms.begin(), atoms.end(), std::back_inserter(found),
               [](const FileAtom& atom) { return atom.type == 'moov'; });
  return found;
}

bool FileLayout::isFilm() const {
  return std::ranges::any_of(atoms,
                             [](const FileAtom& atom) { return atom.type == 'moov' || atom.type == 'moof'; });
}

std::optional<FreeRoom> FileLayout::placeFor(std::int64_t size) const {
  const std::optional<FreeRoom> free = placeFor(size, false);
  return free ? free : placeFor(size, true);
}

std::optional<FreeRoom> FileLayout::placeFor(std::int64_t size, bool takesMovies) const {
  for (std::size_t first = 0; first < atoms.size(); ++first) {
    FreeRoom room{atoms[first].start, 0, true, false};
    for (std::size_t i = first; i < atoms.size(); ++i) {
      const FileAtom& atom = atoms[i];
      const bool isClosed = !isLastOpen || i + 1 < atoms.size();
      const bool isRoom = atom.type == 'free' || (takesMovies && atom.type == 'moov');
      if (!isRoom || atom.isUsed || !isClosed || atom.headSize != headSize) break;
      room.size += atom.size;
      room.isFree = room.isFree && atom.type == 'free';
      room.isDivided = i > first;
      if (room.size > UINT32_MAX) break;
      // The contents are written before the head changes, so they must not lie in the head.
      if (room.size == size || room.size >= size + headSize) return room;
    }
  }
  return std::nullopt;
}

OSErr readLayout(MovieStorage& storage, FileLayout* layout) {
  *layout = {};
  std::int64_t& fileEnd = layout->fileEnd;
  OSErr error = storage.getSize(&fileEnd);
  while (error == noErr && layout->end < fileEnd) {
    FileAtom atom;
    error = getAtom(storage, layout->end, &atom);
    if (error == noErr && (isWhole(atom, fileEnd) || isCutOff(storage, atom))) {
      atom.isUsed = isUsed(storage, atom);
      layout->atoms.push_back(atom);
      layout->isLastOpen = atom.isOpen;
      layout->end += atom.size;
      layout->isCutOff = layout->lacksData();
      continue;
    }
    const bool isAtom = error == noErr;
    if (!isAtom && error != eofErr && error != noMovieFound) break;
    layout->isCutOff =
        isAtom ? atom.type != 'moov' && atom.type != 'free' && atom.type != 0 : error == eofErr;
    if (layout->atoms.empty() && atom.type == 'free') return noMovieFound;  // a letter: "Get free ..."
    // Half a movie, which nobody can read, or a damaged head with all the film's data behind it.
    if (isAtom && (atom.type == 'moov' || atom.type == 'free')) atom.type = 'mdat';
    if (isAtom && (atom.type == 'mdat' || atom.type == 'moof')) {
      layout->atoms.push_back(atom);
    } else {
      // These bytes may be media data, so they are kept with what lies before them.
      if (layout->atoms.empty()) return isAtom ? OSErr{noMovieFound} : error;
      layout->hasStrayBytes = true;
    }
    layout->isLastOpen = true;
    layout->atoms.back().size = fileEnd - layout->atoms.back().start;
    layout->end = fileEnd;
    error = noErr;
  }
  return error;
}

OSErr keepPlaceOfMissingData(MovieStorage& storage, FileLayout* layout) {
  if (layout->lacksFragments()) return permErr;
  if (!layout->lacksData()) return noErr;
  FSRef file;
  bool isFile = false;
  OSErr error = storage.findFile(&file, &isFile);
  if (error == noErr && isWrittenByOthers(file)) return permErr;
  if (error == noErr) error = readLayout(storage, layout);  // all of it may have come just before
  return error == noErr && layout->lacksData() ? storage.setSize(layout->end) : error;
}

std::int64_t endWithoutPlaceOfMissingData(MovieStorage& storage, const FileLayout& layout) {
  if (!layout.lacksData()) return layout.end;
  FSRef file;
  bool isFile = false;
  char next[0x1000];
  const auto count = static_cast<Size>(std::min<std::int64_t>(layout.end - layout.fileEnd, sizeof next));
  const bool isStillMissing = storage.findFile(&file, &isFile) == noErr && !isWrittenByOthers(file) &&
                              storage.read(layout.fileEnd, next, count) == noErr &&
                              std::all_of(next, next + count, [](char byte) { return byte == 0; });
  return isStillMissing ? layout.fileEnd : layout.end;
}

OSErr closeLastAtom(MovieStorage& storage, const FileLayout& layout, OSType type) {
  const FileAtom& atom = layout.atoms.back();
  std::int64_t start = atom.start;
  if (atom.headSize == headSize) {
    if (atom.size <= UINT32_MAX) return writeAtomHead(storage, start, atom.size, type);
    // The long size takes the room that was left before the atom.
    const std::size_t count = layout.atoms.size();
    if (count < 2 || layout.atoms[count - 2].size != headSize) return paramErr;
    start = layout.atoms[count - 2].start;
  }
  const LongHead head{{1, type}, layout.end - start};
  return storage.write(start, &head, sizeof head);
}

OSErr repairEnd(MovieStorage& storage, FileLayout* layout) {
  const OSErr error = readLayout(storage, layout);
  if (error != noErr) return error == eofErr ? OSErr{noMovieFound} : error;
  if (!isFilmOrData(storage, *layout)) return noMovieFound;
  if (layout->lacksData() || layout->lacksFragments()) return keepPlaceOfMissingData(storage, layout);
  if (!layout->isLastOpen || layout->hasStrayBytes) return noErr;
  const FileAtom& last = layout->atoms.back();
  // Only media data may go on to the end of the file, wherever that comes to lie.
  return last.isOpen && last.type == 'mdat' ? OSErr{noErr} : closeLastAtom(storage, *layout, last.type);
}

OSErr closeEnd(MovieStorage& storage) {
  FileLayout layout;
  if (readLayout(storage, &layout) != noErr) return noErr;  // a file of another kind
  if (layout.lacksData() || layout.lacksFragments()) return keepPlaceOfMissingData(storage, &layout);
  if (!layout.isLastOpen) return noErr;
  const OSType last = layout.atoms.back().type;
  if (layout.hasStrayBytes && last == 'moov') return eofErr;
  storage.movieWasWritten();
  return closeLastAtom(storage, layout, last == 'free' ? OSType{'mdat'} : last);
}

OSErr writeAtomHead(MovieStorage& storage, std::int64_t start, std::int64_t size, OSType type) {
  const AtomHead head{static_cast<std::uint32_t>(size), type};
  return storage.write(start, &head, sizeof head);
}

OSErr writeFreeAtom(MovieStorage& storage, std::int64_t start, std::int64_t size) {
  const FreeHead head{{static_cast<std::uint32_t>(size), 'free'}, 0};
  return storage.write(start, &head, static_cast<Size>(std::min<std::int64_t>(size, sizeof head)));
}

OSErr writeDataHead(MovieStorage& storage, std::int64_t start, std::int64_t size) {
  if (size <= UINT32_MAX) return writeAtomHead(storage, start, size, 'mdat');
  const LongHead head{{1, 'mdat'}, size};
  return storage.write(start, &head, sizeof head);
}

OSErr writeAtomType(MovieStorage& storage, std::int64_t start, OSType type) {
  const Big<OSType> stored = type;
  return storage.write(start + std::int64_t{offsetof(AtomHead, type)}, &stored, sizeof stored);
}

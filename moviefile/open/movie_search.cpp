/*
 * Walks the top-level atoms from offset 0 until one of type 'moov' or 'text' decides how the file
 * is opened, and keeps the first 'ftyp' met on the way.
 */
#include "moviefile/open/movie_search.h"

#include <algorithm>

#include "host/handle_contents.h"
#include "kinemo/errors.h"

namespace {

constexpr std::int64_t shortestFileType = 20;
constexpr std::int64_t longestFileType = 0x10000;
constexpr int mostAtoms = 10'000;  // far more than any film has before its movie

OSErr readFileType(MovieStorage& storage, const FileAtom& atom, OwnedHandle* fileType) {
  // These limits also keep the word positions in isOwnFileType valid: 20 bytes are five words, so
  // words[2] exists and the search from the fifth stays in range.
  if (atom.size < shortestFileType || atom.size > longestFileType || atom.headSize != 8) {
    return unsuitableAtom;
  }
  const auto size = static_cast<Size>(atom.size);
  fileType->reset(QRMemNewHandle(size));
  if (!*fileType) return memFullErr;
  // The handle's block must not move while the storage writes through its pointer.
  const HandleLock lock(*fileType);
  return storage.read(atom.start, **fileType, size);
}

}  // namespace

OSErr findMovieAtom(MovieStorage& storage, FoundAtom* found) {
  FileAtom& atom = found->atom;
  std::int64_t place = 0;
  // Each step adds the size of the atom just read: after atoms of 32 and 8 bytes, the third is
  // looked for at 40.
  for (int i = 0; i < mostAtoms; ++i, place += atom.size) {
    OSErr error = getAtom(storage, place, &atom);
    if (error == eofErr) return notAMovieFile;
    if (error == noMovieFound && atom.headSize > 8) return notAMovieFile;
    if (error != noErr) return error;
    if (atom.type == 'moov') return noErr;
    if (atom.type == 'text') {
      Big<OSType> subtype;
      // Such text has its subtype in the first four bytes, where an atom has its size, so it is
      // read from `place` again.
      error = storage.read(place, &subtype, sizeof subtype);
      found->subtype = subtype;
      return error;
    }
    if (atom.type == 'ftyp' && !found->fileType) {
      error = readFileType(storage, atom, &found->fileType);
      if (error != noErr) return error;
    }
  }
  return noMovieFound;
}

bool isOwnFileType(Handle fileType) {
  const auto words = rowsIn<const Big<OSType>>(fileType);
  // The major brand, its version, then the compatible brands.
  return words[2] == 'km  ' || std::find(words.begin() + 4, words.end(), 'km  ') != words.end();
}

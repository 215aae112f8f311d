// Looking through the atoms of a file for the one that says how it is opened.
#pragma once

#include "host/memory.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/storage.h"

struct FoundAtom {
  FileAtom atom;  // of type 'moov'; or of type 'text', see importText, with the subtype in `subtype`
  OSType subtype;
  OwnedHandle fileType;  // the atom 'ftyp' that came before, or NULL

  // With a head of the usual length, whose last bytes stand for that of a long one.
  std::int64_t plainStart() const { return atom.start + atom.headSize - std::int64_t{sizeof(AtomHead)}; }
  std::int64_t plainSize() const { return atom.size - atom.headSize + std::int64_t{sizeof(AtomHead)}; }
};

enum : OSErr {
  unsuitableAtom = -2106,  // an 'ftyp' or a 'moov' of a size that it cannot have
  notAMovieFile = -2170,   // the atoms end without a movie
};

// Begins at the start of the data. noMovieFound for what are no atoms, or far too many of them; errors of the
// storage come back as they are.
[[nodiscard]] OSErr findMovieAtom(MovieStorage& storage, FoundAtom* found);

// Whether the brands of an atom 'ftyp' name the library's own files.
bool isOwnFileType(Handle fileType);

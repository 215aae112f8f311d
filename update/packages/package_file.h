// The atoms of a package file: a size of 32 bits with this header, a type, and the contents. The format is
// described beside the plug-in that installs its files.
#pragma once

#include <cstdint>
#include <string>

#include "host/files.h"

struct FileAtom {
  static constexpr std::int64_t headerSize = 8;

  OSType type;
  std::int64_t offset, end;
  std::int64_t contents() const { return offset + headerSize; }
  std::int64_t contentsSize() const { return end - contents(); }
};

inline constexpr OSErr damagedPackage = -8987;  // also: not signed

// The atom at an offset, which has to lie before the limit. eofErr at the limit, and damagedPackage for a
// size that does not fit.
[[nodiscard]] OSErr readFileAtom(std::int16_t file, std::int64_t offset, std::int64_t limit, FileAtom* atom);

// Of one that is whole and not larger than the limit; paramErr otherwise.
[[nodiscard]] OSErr readAtomContents(std::int16_t file, const FileAtom& atom, std::int64_t limit,
                                     std::string* contents);
// Of exactly 4 bytes.
[[nodiscard]] OSErr readAtomNumber(std::int16_t file, const FileAtom& atom, std::uint32_t* value);

// Calls `visit` for each atom that lies in this one, until it answers an error.
template <typename Visit>
[[nodiscard]] OSErr visitFileAtoms(std::int16_t file, const FileAtom& parent, Visit visit) {
  FileAtom atom;
  OSErr error = noErr;
  for (std::int64_t place = parent.contents(); place < parent.end; place = atom.end) {
    error = readFileAtom(file, place, parent.end, &atom);
    if (error == noErr) error = visit(atom);
    if (error != noErr) return error;
  }
  return noErr;
}

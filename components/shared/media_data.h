// How media data that is appended becomes a part of a file that consists of atoms.
#pragma once

#include "host/types.h"

struct ShortAtom {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

// Begins media data whose end is not known yet; the size is filled in when a movie is written behind it. The
// first atom is room for a size of 64 bits.
inline constexpr ShortAtom mediaDataAtom[] = {{8, 'wide'}, {0, 'mdat'}};

// The beginning of a new file: room for an atom that tells the file's type, then media data.
inline constexpr struct {
  Big<std::uint32_t> size = 32;
  Big<OSType> words[7] = {'mdat', 'ftyp', 'ftyp', 'ftyp', 'ftyp', 'ftyp', 'ftyp'};
  ShortAtom data[2] = {mediaDataAtom[0], mediaDataAtom[1]};
} newFileData;
static_assert(sizeof newFileData == 48);

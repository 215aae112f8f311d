// How a movie file begins while its samples are written. Saving the movie turns the first atom into one of
// type 'ftyp', and gives the last one its size.
#pragma once

#include "moviefile/atoms/reading.h"

// An atom for media data whose size is not known yet, with room before it for a long size.
struct MediaDataStart {
  AtomHead wide, mediaData;
};
inline constexpr MediaDataStart mediaDataStart{{8, 'wide'}, {0, 'mdat'}};

struct MovieFileStart {
  AtomHead placeHolder;
  Big<OSType> fill[6];
  MediaDataStart mediaData;
};
static_assert(sizeof(MovieFileStart) == 48);
inline constexpr MovieFileStart movieFileStart{
    {32, 'mdat'}, {'ftyp', 'ftyp', 'ftyp', 'ftyp', 'ftyp', 'ftyp'}, mediaDataStart};

// Whether a file that begins with an atom of this type is one of movies, pictures and texts.
constexpr bool isFirstInMovieFile(OSType type) {
  for (const OSType each : {'moov', 'mdat', 'text', 'free', 'pnot', 'PICT', 'ftyp', 'prfl', 'skip', 'wide'}) {
    if (type == each) return true;
  }
  return false;
}

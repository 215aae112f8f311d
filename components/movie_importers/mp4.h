// Files of the family that MP4 belongs to.
#pragma once

#include <map>

#include "growing_track.h"
#include "importer.h"

// What the library's own form cannot hold.
struct OpenEdits {
  std::map<std::uint32_t, OpenEdit> tracks;  // those without samples, by their IDs
  // The only one with pictures, which are seen as long as the film lasts; 0 for none.
  std::uint32_t fillingTrack = 0;
};

std::uint8_t validateMP4(Input& input);
// Only what names its family in an atom 'ftyp', and is no file of the library's own: those that are damaged
// would open as if they were whole.
std::uint8_t validateNamedMP4(Input& input);

// Opens a movie atom in place of the movie, or adds it to the tracks that this has.
[[nodiscard]] OSErr addStoredMovie(Handle stored, Handle dataRef, OSType type, Movie movie,
                                   std::uint32_t flags);

// Reads the movie without the fragments that may follow it. The flags are those of new movies. What remains
// in `openEdits` is still without samples.
[[nodiscard]] OSErr readMP4(Input& input, Movie movie, std::uint32_t flags, OpenEdits* openEdits);

// MP4 files. They are movie files in all but some fields of the movie atom.
#include "mp4.h"

#include "atoms.h"
#include "mp4_movie_atom.h"
#include "track_layout.h"

namespace {

// The movie atom, wherever it lies.
bool findMovie(const Input& input, AtomPlace* movie) {
  constexpr std::int64_t longestMovie = 256 << 20;
  constexpr int mostAtoms = 10'000;  // far more than any film has before it
  std::int64_t place = 0;
  for (int i = 0; i < mostAtoms && findAtom(input, place, movie); ++i) {
    if (movie->type == 'moov') return movie->size <= longestMovie;
    place = movie->end();
  }
  return false;
}

}  // namespace

std::uint8_t validateMP4(Input& input) {
  AtomPlace movie;
  return findMovie(input, &movie);
}

std::uint8_t validateNamedMP4(Input& input) {
  constexpr std::int64_t longestType = 0x10000;
  constexpr OSType ownBrand = 'km  ';
  constexpr int mostBefore = 8;  // some writers begin with an empty atom
  AtomPlace atom;
  std::int64_t place = 0;
  for (int i = 0; findAtom(input, place, &atom) && atom.type != 'ftyp'; ++i) {
    if (atom.type == 'moov' || i == mostBefore) return 0;
    place = atom.end();
  }
  if (atom.type != 'ftyp' || atom.size > longestType) return 0;
  std::string type;
  if (!readContents(input, atom, &type)) return 0;
  Fields brands(type);
  while (!brands.rest().empty()) {
    if (brands.next() == ownBrand || !brands.isValid()) return 0;
  }
  return validateMP4(input);
}

OSErr addStoredMovie(Handle stored, Handle dataRef, OSType type, Movie movie, std::uint32_t flags) {
  constexpr std::uint32_t howToRead = newMovieActive | newMovieDontResolveDataRefs |
                                      newMovieDontAskUnresolvedDataRefs | newMovieDontAutoAlternates |
                                      newMovieWithoutUser;
  return NewMovieForDataRefFromHandle(&movie, stored, (flags & howToRead) | newMovieInPlaceOfThis, nullptr,
                                      dataRef, type);
}

OSErr readMP4(Input& input, Movie movie, std::uint32_t flags, OpenEdits* openEdits) {
  if (const OSErr error = input.open()) return error;
  AtomPlace place;
  if (!findMovie(input, &place)) return noMovieFound;
  std::string atom;
  if (!readContents(input, place, &atom)) return noMovieFound;
  // The tracks of a film that looks empty can be hidden behind a broken atom.
  bool hasTracks = false;
  forEachAtom(atom, [&](OSType atomType, std::string_view) { return !(hasTracks = atomType == 'trak'); });
  if (!hasTracks && !areWhole(atom)) return badMovieAtom;
  atom = convertMovieAtom(atom, openEdits);
  OwnedHandle handle;
  OSErr error = PtrToHand(atom.data(), handle.out(), static_cast<Size>(atom.size()));
  std::string().swap(atom);  // it is large in long films
  if (error != noErr) return error;
  error = addStoredMovie(handle, input.dataRef, input.type, movie, flags);
  if (error == noErr) layOutTracks(movie);
  return error;
}

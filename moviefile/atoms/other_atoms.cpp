#include "moviefile/other_atoms.h"

#include <cstring>
#include <utility>

#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

// Calls see(atom, where it begins) for each. The atoms were whole when they were read.
template <typename See>
void forEachOther(Handle others, See see) {
  const Size end = others ? QRMemGetHandleSize(others) : 0;
  AtomHead atom;
  for (Size place = 0; place < end; place += static_cast<Size>(+atom.size)) {
    std::memcpy(&atom, *others + place, sizeof atom);
    see(atom, place);
  }
}

}  // namespace

OSErr readOtherAtom(PublicMovieReadState* state, Handle* others) {
  if (const OSErr error = LoadLeafAtom(state)) return error;
  return readOtherAtomOfSize(state, atomAt(state).size, others);
}

OSErr readOtherAtomOfSize(PublicMovieReadState* state, std::uint32_t size, Handle* others) {
  OSErr error = LoadAtomOfSize(state, size);
  if (error != noErr) return error;
  const Size before = *others ? QRMemGetHandleSize(*others) : 0;
  {
    const HandleLock lock(state->buffer);
    const char* const atom = *state->buffer + state->offset;
    const auto count = static_cast<Size>(size);
    error = *others ? QRMemPtrAndHand(atom, *others, count) : QRMemPtrToHand(atom, others, count);
  }
  if (error != noErr) return error;
  reinterpret_cast<AtomHead*>(**others + before)->size = size;
  state->offset += size;
  return noErr;
}

OSErr putOtherAtoms(PublicMovieWriteState* state, Handle others) {
  if (!others) return noErr;
  const HandleLock lock(others);
  return putBytes(state, *others, QRMemGetHandleSize(others));
}

OSErr copyOtherAtoms(Handle from, Handle* to) {
  OwnedHandle copy;
  OSErr error = noErr;
  forEachOther(from, [&](const AtomHead& atom, Size place) {
    if (atom.type != 'uuid' || error != noErr) return;
    const HandleLock lock(from);
    const auto size = static_cast<Size>(+atom.size);
    error = Handle{copy} ? QRMemPtrAndHand(*from + place, copy, size)
                         : QRMemPtrToHand(*from + place, copy.out(), size);
  });
  if (error != noErr) return error;
  const OwnedHandle old(std::exchange(*to, copy.release()));
  return noErr;
}

bool lacksTracks(Movie movie) {
  bool lacks = false;
  forEachOther((*movie)->info.otherAtoms, [&](const AtomHead& atom, Size) { lacks |= atom.type == 'trak'; });
  return lacks;
}

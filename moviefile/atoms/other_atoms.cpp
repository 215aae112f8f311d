#include "moviefile/other_atoms.h"

#include <cstring>
#include <utility>

#include "moviefile/atoms/movie_parts.h"

OSErr readOtherAtom(PublicMovieReadState* state, Handle* others) {
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtomNoSkip_priv(state, &end)) return error;
  const std::uint32_t start = std::exchange(state->offset, end);
  const HandleLock lock(state->buffer);
  const auto size = static_cast<Size>(end - start);
  if (*others) return QRMemPtrAndHand(*state->buffer + start, *others, size);
  return QRMemPtrToHand(*state->buffer + start, others, size);
}

OSErr putOtherAtoms(PublicMovieWriteState* state, Handle others) {
  if (!others) return noErr;
  const HandleLock lock(others);
  return putBytes(state, *others, QRMemGetHandleSize(others));
}

OSErr copyOtherAtoms(Handle from, Handle* to) {
  OwnedHandle copy;
  const Size end = from ? QRMemGetHandleSize(from) : 0;
  for (Size place = 0; place < end;) {
    const HandleLock lock(from);
    AtomHead atom;
    std::memcpy(&atom, *from + place, sizeof atom);
    const auto size = static_cast<Size>(+atom.size);
    if (atom.type == 'uuid') {
      const OSErr error = Handle{copy} ? QRMemPtrAndHand(*from + place, copy, size)
                                       : QRMemPtrToHand(*from + place, copy.out(), size);
      if (error != noErr) return error;
    }
    place += size;
  }
  const OwnedHandle old(std::exchange(*to, copy.release()));
  return noErr;
}

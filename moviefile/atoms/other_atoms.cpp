/*
 * Keeps the atoms that no other reader takes, so that they can be written back as they came.
 * readOtherAtom appends each one with its head to a single handle, and putOtherAtoms writes that
 * handle in one piece. forEachOther walks through it: copyOtherAtoms takes along the 'uuid' atoms,
 * and lacksTracks looks for a 'trak'. isLostInCopies joins that answer with what the media
 * handlers say of their samples.
 */
#include "moviefile/other_atoms.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/damaged_tables.h"
#include "movie/records.h"
#include "moviefile/atoms/movie_parts.h"

namespace {

// Calls see(atom, where it begins) for each. The atoms were whole when they were read.
template <typename See>
void forEachOther(Handle others, See see) {
  const Size end = others ? QRMemGetHandleSize(others) : 0;
  AtomHead atom;
  // Each head gives the way to the next: atoms of 24 and 16 bytes are seen at 0 and 24, and the
  // walk ends at 40.
  for (Size place = 0; place < end; place += static_cast<Size>(+atom.size)) {
    std::memcpy(&atom, *others + place, sizeof atom);
    see(atom, place);
  }
}

bool losesSamples(Movie movie, bool areCopied) {
  return std::any_of((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount, [&](Track track) {
    const Media media = (*track)->media;
    bool loses = false;
    // A handler that fails the call counts as losing nothing.
    return media && MediaGetPrivateInfo((*media)->handler, mediaLosesSamples, areCopied, &loses) == noErr &&
           loses;
  });
}

}  // namespace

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
  OSErr error = noErr;
  forEachOther(from, [&](const AtomHead& atom, Size place) {
    if (atom.type != 'uuid' || error != noErr) return;
    const HandleLock lock(from);
    const auto size = static_cast<Size>(+atom.size);
    error = Handle{copy} ? QRMemPtrAndHand(*from + place, copy, size)
                         : QRMemPtrToHand(*from + place, copy.out(), size);
  });
  if (error != noErr) return error;
  // Without any 'uuid' atom the target becomes NULL; after an error it keeps what it had.
  const OwnedHandle old(std::exchange(*to, copy.release()));
  return noErr;
}

bool losesSamplesWhenSaved(Movie movie) { return losesSamples(movie, false); }
bool isLostInCopies(Movie movie) { return lacksTracks(movie) || losesSamples(movie, true); }

bool lacksTracks(Movie movie) {
  bool lacks = false;
  forEachOther((*movie)->info.otherAtoms, [&](const AtomHead& atom, Size) { lacks |= atom.type == 'trak'; });
  return lacks;
}

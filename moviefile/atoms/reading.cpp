/*
 * Walks the atoms of a stored movie through a buffer that may hold only a part of it. A load asks
 * the state's fillProc for bytes that are not there, and this can move the buffer, so offsets hold
 * only until the next load while positions from positionOf stay good. Leaf atoms are loaded whole
 * and copied out; containers are walked child by child, with each child handed to the procedure
 * its list entry names. On success a reader leaves the offset at the end of its atom, which the
 * walk relies on. Sizes that cannot be right give badMovieAtom.
 */
#include "moviefile/atoms/reading.h"

#include <cstring>
#include <span>

#include "host/memory.h"
#include "kinemo/error_numbers.h"

namespace {

template <typename T>
T valueAt(const PublicMovieReadState* state, std::uint32_t offset) {
  T value;
  // Copied because an atom may begin at any address, aligned or not.
  std::memcpy(&value, *state->buffer + offset, sizeof value);
  return value;
}

// An entry with the very type wins over the one for any other, wherever they stand in the list.
// Free space gets null unless an entry names its type.
AtomListEntry* find(std::span<AtomListEntry> entries, OSType type) {
  AtomListEntry* other = nullptr;
  for (AtomListEntry& entry : entries) {
    if (entry.flags & atomIsAnyOther) {
      if (type != 'free' && type != 'skip' && type != 'wide') other = &entry;
    } else if (entry.type == type) {
      return &entry;
    }
  }
  return other;
}

OSErr readList(PublicMovieReadState* state, std::uint64_t end, std::span<AtomListEntry> entries) {
  // The subtraction is unsigned, so the position must not pass the end; the checks in the loop see
  // to that. Fewer than 8 bytes at the end are no atom and are left.
  while (end - positionOf(state) >= sizeof(AtomHead)) {
    // Just the head; the entry's procedure loads what else it needs.
    if (const OSErr error = LoadAtomOfSize(state, sizeof(AtomHead))) return error;
    const AtomHead atom = atomAt(state);
    // A size of 0 would keep the loop in the same place.
    if (atom.size < sizeof atom) return badMovieAtom;
    AtomListEntry* const entry = find(entries, atom.type);
    const bool isTooLong = positionOf(state) + atom.size > end;
    // With the end at 100, an atom of 30 bytes at 80 goes too far. Unless its entry allows that,
    // the walk stops there without an error, and required atoms are still checked.
    if (isTooLong && !(entry && entry->flags & atomMayBeTooLong)) break;
    if (entry) {
      if (entry->flags & atomIsSingle && entry->flags & atomWasSeen) return badMovieAtom;
      entry->flags |= atomWasSeen;
      // Nothing here moves on past the atom, so the procedure has to.
      if (const OSErr error = entry->read(state, entry->refCon)) return error;
      if (positionOf(state) > end) return badMovieAtom;
    } else {
      state->offset += atom.size;
    }
  }
  for (const AtomListEntry& entry : entries) {
    if (entry.flags & atomIsRequired && !(entry.flags & atomWasSeen)) return badMovieAtom;
  }
  return noErr;
}

}  // namespace

std::uint64_t positionOf(const PublicMovieReadState* state) {
  return std::uint64_t{state->base} + state->offset;
}

// Within the buffer only the offset changes. With base 1000 and 500 bytes, position 1200 becomes
// offset 200; position 400 makes the base 400 and empties the buffer, so that the next load fills
// it from there.
void goTo(PublicMovieReadState* state, std::uint64_t position) {
  const bool isInBuffer = position >= state->base && position - state->base <= state->dataEnd;
  if (!isInBuffer) {
    state->base = static_cast<std::uint32_t>(position);
    state->dataEnd = 0;
  }
  state->offset = static_cast<std::uint32_t>(position - state->base);
}

// When fillProc has to run, offsets taken before the call may no longer fit the buffer.
OSErr LoadAtomOfSize(PublicMovieReadState* state, std::uint32_t size) {
  const bool isThere = std::uint64_t{state->offset} + size <= state->dataEnd;
  return isThere ? OSErr{noErr} : state->fillProc(state, size);
}

// Takes two loads, because the size is known only from the head.
OSErr LoadLeafAtom(PublicMovieReadState* state) {
  if (const OSErr error = LoadAtomOfSize(state, sizeof(AtomHead))) return error;
  const std::uint32_t size = atomAt(state).size;
  return size < sizeof(AtomHead) ? badMovieAtom : LoadAtomOfSize(state, size);
}

AtomHead atomAt(const PublicMovieReadState* state) { return valueAt<AtomHead>(state, state->offset); }

OSType GetAtomID_priv(PublicMovieReadState* state) { return atomAt(state).type; }

// The offset stays at the head. The end is an offset in the buffer, good until the next fill.
OSErr SubLeafAtomNoSkip_priv(PublicMovieReadState* state, std::uint32_t* end) {
  const OSErr error = LoadLeafAtom(state);
  if (error == noErr) *end = state->offset + atomAt(state).size;
  return error;
}
OSErr SubLeafAtom_priv(PublicMovieReadState* state, std::uint32_t* end) {
  const OSErr error = SubLeafAtomNoSkip_priv(state, end);
  if (error == noErr) state->offset += sizeof(AtomHead);
  return error;
}
OSErr SubAtom_priv(PublicMovieReadState* state, std::uint32_t* end) { return SubLeafAtom_priv(state, end); }

// Loads the whole atom too, although only its size is used.
OSErr SkipAtom_priv(PublicMovieReadState* state) {
  std::uint32_t end = 0;
  const OSErr error = SubLeafAtomNoSkip_priv(state, &end);
  if (error == noErr) state->offset = end;
  return error;
}

OSErr GetAtomList_priv(PublicMovieReadState* state, std::int16_t count, AtomListEntry* entries) {
  if (const OSErr error = LoadAtomOfSize(state, sizeof(AtomHead))) return error;
  const std::uint32_t size = atomAt(state).size;
  if (size < sizeof(AtomHead)) return badMovieAtom;
  // Kept as a position, since reading the children may move the buffer.
  const std::uint64_t end = positionOf(state) + size;
  state->offset += sizeof(AtomHead);
  // An empty container succeeds before required atoms are looked for.
  if (size == sizeof(AtomHead)) return noErr;
  const std::span list(entries, count > 0 ? static_cast<std::size_t>(count) : 0);
  // Lets the same list serve for one container after another.
  for (AtomListEntry& entry : list) entry.flags &= ~atomWasSeen;
  const OSErr error = readList(state, end, list);
  // What is left belongs to no atom of the list.
  if (error == noErr) state->offset = static_cast<std::uint32_t>(end - state->base);
  return error;
}

OSErr checkParts(PublicMovieReadState* state, std::uint64_t start, std::span<AtomListEntry> known) {
  goTo(state, start);
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  while (end - state->offset >= sizeof(AtomHead)) {
    const AtomHead atom = atomAt(state);
    // The upper limit keeps the offset from passing the end, where the unsigned difference would
    // wrap.
    const bool isWhole = atom.size >= sizeof atom && atom.size <= end - state->offset;
    if (!isWhole || (!known.empty() && !find(known, atom.type))) return badMovieAtom;
    state->offset += atom.size;
  }
  state->offset = end;
  return noErr;
}

// The destination is a plain address and must stay put while the atom is loaded. Data beyond the
// length is skipped; too little is an error and leaves the destination untouched.
OSErr GetLockedFixedSizeAtom_priv(PublicMovieReadState* state, void* destination, std::uint32_t length) {
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  if (end - state->offset < length) return badMovieAtom;
  std::memcpy(destination, *state->buffer + state->offset, length);
  state->offset = end;
  return noErr;
}
OSErr GetFixedSizeAtom_priv(PublicMovieReadState* state, Handle destination, std::uint32_t offset,
                            std::uint32_t length) {
  // Loading first means that the call below finds the bytes in place, so no filling can move the
  // destination after its address is taken.
  if (const OSErr error = LoadLeafAtom(state)) return error;
  return GetLockedFixedSizeAtom_priv(state, *destination + offset, length);
}

OSErr GetHandleAtom_priv(PublicMovieReadState* state, Handle* data) {
  *data = nullptr;
  std::uint32_t end = 0;
  if (const OSErr error = SubLeafAtom_priv(state, &end)) return error;
  // An atom without data leaves null and is no error.
  if (end == state->offset) return noErr;
  return GetPublicOfSize_priv(state, data, static_cast<std::int32_t>(end - state->offset));
}

// Needs a null or a valid handle. An existing one grows if it must but does not shrink: 40 bytes
// read into a handle of 100 leave its size at 100.
OSErr GetPublicOfSize_priv(PublicMovieReadState* state, Handle* data, std::int32_t size) {
  if (size < 0) return badMovieAtom;
  const auto length = static_cast<std::uint32_t>(size);
  OSErr error = LoadAtomOfSize(state, length);
  if (error != noErr) return error;
  if (!*data) {
    *data = QRMemNewHandle(size, &error);
  } else if (QRMemGetHandleSize(*data) < size) {
    error = QRMemSetHandleSize(*data, size);
  }
  if (error != noErr) return error;
  // Both addresses are taken only now, after the allocations that could have moved the blocks.
  std::memcpy(**data, *state->buffer + state->offset, length);
  state->offset += length;
  return noErr;
}

// The number counts itself and is copied along: 12 stands for the number and 8 bytes behind it,
// and the handle gets all 12. A 0 disposes of the old handle and leaves null.
OSErr GetSizedPublic_priv(PublicMovieReadState* state, Handle* data) {
  constexpr std::uint32_t numberSize = sizeof(std::uint32_t);
  if (const OSErr error = LoadAtomOfSize(state, numberSize)) return error;
  const auto size = static_cast<std::int32_t>(valueAt<Big<std::uint32_t>>(state, state->offset));
  if (size == 0) {
    const OwnedHandle old(*data);
    *data = nullptr;
    state->offset += numberSize;
    return noErr;
  }
  // Refuses 1 to 3, which cannot hold the number itself, and also sizes from 2 GB on, which are
  // negative here.
  return size < std::int32_t{numberSize} ? badMovieAtom : GetPublicOfSize_priv(state, data, size);
}

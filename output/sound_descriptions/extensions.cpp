// The atoms behind the fixed part of a sound description.
#include <algorithm>
#include <cstring>

#include "host/errors.h"
#include "host/given_bytes.h"
#include "host/memory.h"
#include "host/mirel/uuid.h"
#include "kinemo/error_numbers.h"
#include "output/sound_descriptions.h"

namespace {

// Finds, copies, adds and removes the atoms that follow the fixed part of a sound description.
// findExtensions works out where their run lies, findAtom walks it, and the other functions act on
// the places these hand back. A place holds offsets from the start of the handle instead of
// pointers, so it outlives a move of the block. The description's size field, not the handle's
// size, marks the end of the run, so whatever adds or cuts bytes must change that field as well.
struct Place {
  // The end is the first byte no longer inside: {100, 120} has a size of 20.
  std::size_t start, end;
  std::size_t size() const { return end - start; }
};

Handle handleOf(SoundDescriptionHandle description) { return reinterpret_cast<Handle>(description); }

// The caller must have made sure that the whole T lies inside the handle. The handle is
// dereferenced anew on each call, as its block may have moved.
template <typename T>
T read(SoundDescriptionHandle description, std::size_t offset) {
  T value;
  std::memcpy(static_cast<void*>(&value), *handleOf(description) + offset, sizeof value);
  return value;
}

// The run of extensions. One that is said to begin inside the fixed part, or to end outside the handle,
// belongs to no sound description.
OSErr findExtensions(SoundDescriptionHandle description, Place* place) {
  if (!description || !*description) return paramErr;
  const auto room = static_cast<std::size_t>(QRMemGetHandleSize(handleOf(description)));
  // Version and size can only be read once the handle is known to hold the basic structure.
  if (room < sizeof(SoundDescription)) return noSoundDescription;
  const std::int16_t version = (*description)->version;
  const std::int32_t size = (*description)->size;
  place->start = version == 0 ? sizeof(SoundDescription) : sizeof(SoundDescriptionV1);
  // Versions other than 0 and 1 tell the length of their fixed part themselves; one shorter than
  // the version 2 structure is refused.
  if (version != 0 && version != 1) {
    if (room < sizeof(SoundDescriptionV2)) return noSoundDescription;
    place->start = read<SoundDescriptionV2>(description, 0).sizeOfFixedPart;
    if (place->start < sizeof(SoundDescriptionV2)) return noSoundDescription;
  }
  // This comes before the cast, which would turn a negative size into a huge one.
  if (size < 0) return noSoundDescription;
  place->end = static_cast<std::size_t>(size);
  // An empty run, with start equal to end, is valid.
  return place->end < place->start || place->end > room ? noSoundDescription : OSErr{noErr};
}

bool isTail(SoundDescriptionHandle description, std::size_t start, std::size_t end) {
  const char* const bytes = *handleOf(description);
  return std::all_of(bytes + start, bytes + end, [](char byte) { return byte == 0; });
}

// The first atom in the run that the condition holds for. Some programs close the run with zeros.
template <typename Condition>
OSErr findAtom(SoundDescriptionHandle description, Place extensions, Place* atom, Condition isWanted) {
  for (std::size_t at = extensions.start; at < extensions.end;) {
    const std::size_t left = extensions.end - at;
    // Too few bytes for a head count as a head of zeros. Three leftover zero bytes thus end the
    // run properly, while three with another value among them fail the size test below as damage.
    const auto head = left < sizeof(SoundAtom) ? SoundAtom{} : read<SoundAtom>(description, at);
    if (head.size == 0 && isTail(description, at, extensions.end)) break;
    // An atom's size includes its head. Refusing smaller ones also guarantees that each round
    // moves forward and the loop ends.
    if (head.size < sizeof head || head.size > left) return badSoundExtension;
    *atom = {at, at + head.size};
    if (isWanted(head.type, *atom)) return noErr;
    at = atom->end;
  }
  // A walk over the whole run ends here as well when the condition never holds; endOfAtoms and
  // copyExtensionsCarefully use it that way.
  return noSoundExtension;
}

OSErr findType(SoundDescriptionHandle description, Place extensions, Place* atom, OSType type) {
  return findAtom(description, extensions, atom, [type](OSType found, Place) { return found == type; });
}

// Where the last whole atom ends.
std::size_t endOfAtoms(SoundDescriptionHandle description, Place extensions) {
  std::size_t end = extensions.start;
  Place atom;
  // The condition notes each atom and refuses it, so the walk goes on to the closing zeros, the
  // damage or the end. The result does not matter here, and an empty run gives its start.
  findAtom(description, extensions, &atom, [&end](OSType, Place found) {
    end = found.end;
    return false;
  });
  return end;
}

// Only descriptions that can have extensions are searched.
template <typename Condition>
OSErr copyAtom(SoundDescriptionHandle description, Handle* contents, Condition isWanted) {
  Place extensions, atom;
  // Any fault in the description is reported simply as a missing extension.
  if (findExtensions(description, &extensions) != noErr) return noSoundExtension;
  const std::int16_t version = (*description)->version;
  if ((version != 1 && version != 2) || extensions.size() == 0) return noSoundExtension;
  const OSErr error = findAtom(description, extensions, &atom, isWanted);
  if (error != noErr) return error;
  // The head is left out: with a head of 8 bytes, an atom of 20 gives contents of 12.
  const Size size = static_cast<Size>(atom.size() - sizeof(SoundAtom));
  *contents = QRMemNewHandle(size);
  if (!*contents) return memFullErr;
  // Both handles are dereferenced after the allocation, so no pointer is held across it.
  std::memcpy(**contents, *handleOf(description) + atom.start + sizeof(SoundAtom),
              static_cast<std::size_t>(size));
  return noErr;
}

// With NULL as the target, the call replaces the given number of bytes at the offset whatever they
// are, here with nothing. Later atoms move down, so places behind this one no longer hold.
OSErr cut(SoundDescriptionHandle description, Place atom) {
  QRMemMunger(handleOf(description), static_cast<Size>(atom.start), nullptr, static_cast<Size>(atom.size()),
              "", 0);
  (*description)->size -= static_cast<std::int32_t>(atom.size());
  return noErr;
}

// The limit comes from the description's signed 32-bit size field. Only the handle is resized; the
// caller has to update the field.
OSErr setSize(SoundDescriptionHandle description, std::size_t size) {
  if (size > INT32_MAX) return memFullErr;
  return QRMemSetHandleSize(handleOf(description), static_cast<Size>(size));
}

// Keeps only the fixed part of version 0: anything behind it is overwritten with zeros or cut off.
// Since samplesPerPacket stays 0, isAsWanted will later have such a description rebuilt instead of
// copied.
OSErr becomeVersion1(SoundDescriptionHandle description) {
  const OSErr error = setSize(description, sizeof(SoundDescriptionV1));
  if (error != noErr) return error;
  std::memset(*handleOf(description) + sizeof(SoundDescription), 0,
              sizeof(SoundDescriptionV1) - sizeof(SoundDescription));
  (*description)->version = 1;
  (*description)->size = sizeof(SoundDescriptionV1);
  return noErr;
}

// For UUIDs whose extension was once written with another type.
constexpr MRUUIDBytes upperCaseUUID{
    {0x47, 0x85, 0x1E, 0x19, 0x77, 0x82, 0x45, 0xA7, 0x8F, 0x9E, 0x1A, 0xFF, 0x46, 0x48, 0xFB, 0x65}};

}  // namespace

OSErr GetSoundDescriptionExtension_priv(SoundDescriptionHandle description, Handle* extension, OSType type) {
  if (!extension) return paramErr;
  *extension = nullptr;
  if (!description || type == 0) return paramErr;
  return copyAtom(description, extension, [type](OSType found, Place) { return found == type; });
}

OSErr GetUUIDSoundDescriptionExtension_priv(SoundDescriptionHandle description, Handle* extension,
                                            MRUUIDRef uuid) {
  if (!extension) return paramErr;
  *extension = nullptr;
  if (!description || !uuid) return paramErr;
  const MRUUIDBytes wanted = MRUUIDGetUUIDBytes(uuid);
  // The UUID is the start of the atom's contents and stays in the copy. Type 'UUID' counts only
  // for the one UUID above, 'uuid' for any.
  return copyAtom(description, extension, [&](OSType type, Place atom) {
    if ((type != 'uuid' && type != 'UUID') || atom.size() < sizeof(SoundAtom) + sizeof wanted) return false;
    const auto found = read<MRUUIDBytes>(description, atom.start + sizeof(SoundAtom));
    return found == wanted && (type == 'uuid' || found == upperCaseUUID);
  });
}

OSErr AddSoundDescriptionExtension_priv(SoundDescriptionHandle description, Handle extension, OSType type) {
  if (!extension) return paramErr;
  // The buffer call gets a bare pointer into this handle and resizes another one meanwhile, so the
  // block must not move.
  const HandleLock lock(extension);
  return AddSoundDescriptionExtensionFromBuffer(
      description, *extension, static_cast<std::uint32_t>(QRMemGetHandleSize(extension)), type);
}

// The old extension goes when the new one is there, so that a lack of memory loses neither.
OSErr AddSoundDescriptionExtensionFromBuffer(SoundDescriptionHandle description, const void* bytes,
                                             std::uint32_t size, OSType type) {
  Place extensions, old;
  OSErr error = findExtensions(description, &extensions);
  if (error != noErr) return error;
  // Only the first atom of the type is replaced, and type 0 replaces nothing, so such atoms add
  // up.
  const bool replaces =
      type != 0 && (*description)->version != 0 && findType(description, extensions, &old, type) == noErr;
  if ((*description)->version == 0) {
    error = becomeVersion1(description);
    if (error != noErr) return error;
    extensions = {sizeof(SoundDescriptionV1), sizeof(SoundDescriptionV1)};
  }
  const SoundAtom head{size + std::uint32_t{sizeof head}, type};
  const std::size_t added = std::size_t{size} + sizeof head;
  // Nobody would find it behind closing zeros, or behind damage.
  const std::size_t place = endOfAtoms(description, extensions);
  // Set up before the resize, because the bytes are needed only after the description's block may
  // have moved.
  const GivenBytes given(handleOf(description), bytes, static_cast<Size>(size));
  error = setSize(description, extensions.end + added);
  if (error != noErr) return error;
  char* const atom = *handleOf(description) + place;
  // Whatever follows the last whole atom moves up behind the new one. If the run is 100 to 124,
  // whole atoms end at 120 and 20 bytes are added, the last 4 bytes go from 120 to 140.
  std::memmove(atom + added, atom, extensions.end - place);
  std::memcpy(atom, &head, sizeof head);
  if (size > 0) std::memcpy(atom + sizeof head, given.get(), size);
  (*description)->size += static_cast<std::int32_t>(added);
  // The old place still holds, because the new atom went in behind all whole ones.
  return replaces ? cut(description, old) : OSErr{noErr};
}

OSErr RemoveSoundDescriptionExtension_priv(SoundDescriptionHandle description, OSType type) {
  if (!description || type == 0) return paramErr;
  Place extensions, atom;
  OSErr error = findExtensions(description, &extensions);
  // A sound version 0 description has nothing to remove and returns noErr here.
  if (error != noErr || (*description)->version == 0) return error;
  error = findType(description, extensions, &atom, type);
  // Removing what is not there counts as success.
  if (error == noSoundExtension) return noErr;
  return error == noErr ? cut(description, atom) : error;
}

OSErr GetSoundDescriptionExtensionsOffsetAndSize(SoundDescriptionHandle description, std::uint32_t* offset,
                                                 std::uint32_t* size) {
  if (!offset || !size) return paramErr;
  Place extensions;
  const OSErr error = findExtensions(description, &extensions);
  // The run includes any closing zeros, so the size can exceed that of the atoms.
  if (error != noErr) return error;
  *offset = static_cast<std::uint32_t>(extensions.start);
  *size = static_cast<std::uint32_t>(extensions.size());
  return noErr;
}

// Appends the source's extensions to the destination, whose handle must end exactly where its size
// field says, since the bytes are added at the end of the handle.
OSErr copyExtensionsCarefully(SoundDescriptionHandle source, SoundDescriptionHandle destination) {
  Place extensions, atom;
  OSErr error = findExtensions(source, &extensions);
  if (error != noErr) return error;
  OwnedHandle copy;
  error =
      QRMemPtrToHand(*handleOf(source) + extensions.start, copy.out(), static_cast<Size>(extensions.size()));
  if (error != noErr) return error;
  // For these formats the 'wave' atom is left behind, and closing zeros with it. The kept atoms
  // are packed from the front of the copy, which already has room for the whole run: of a 'wave'
  // of 30 bytes and a 'chan' of 24, 24 remain.
  if ((*source)->version != 2 && hasOnlyByteOrder((*source)->format)) {
    Size kept = 0;
    error = findAtom(source, extensions, &atom, [&](OSType type, Place found) {
      if (type != 'wave') {
        std::memcpy(*copy.operator Handle() + kept, *handleOf(source) + found.start, found.size());
        kept += static_cast<Size>(found.size());
      }
      return false;
    });
    // A complete walk ends with noSoundExtension; any other result means damage.
    if (error != noSoundExtension) return error;
    QRMemSetHandleSize(copy, kept);
  }
  error = QRMemHandAndHand(copy, handleOf(destination));
  if (error == noErr) (*destination)->size += static_cast<std::int32_t>(QRMemGetHandleSize(copy));
  return error;
}

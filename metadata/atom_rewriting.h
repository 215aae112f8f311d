// Copying a list of atoms from one handle to another, while procedures for chosen types put something else in
// their place.
#pragma once

#include "host/memory.h"
#include "kinemo/movie_atoms.h"

// Atoms are taken from the read offset, which goes on behind what was read. What is written goes to the write
// offset; the destination grows ahead of it, so cut it to the write offset at the end.
struct KMAtomUtilProcessState {
  Handle source;
  std::uint32_t sourceSize, readOffset;
  Handle destination;
  std::uint32_t capacity, writeOffset;
};

// What happens to the atoms of a type. The procedure must move the read offset behind the atom.
struct KMAtomUtilHandler {
  OSType type;
  std::uint16_t flags;  // atomIsSingle, atomIsRequired
  OSErr (*procedure)(KMAtomUtilProcessState* state, OSType type, std::uint32_t size, Word refCon);
  Word refCon;
};

// What happens to atoms without a handler. Without either flag they are an error.
enum : std::uint32_t { skipOtherAtoms = 1, copyOtherAtoms = 2 };

// Writing begins behind what is in the destination. Both handles may be NULL.
[[nodiscard]] OSErr KMAtomUtilBeginProcessing(KMAtomUtilProcessState* state, Handle source,
                                              Handle destination);

// The atoms from the read offset to `end`. badMovieAtom for a list that is no list of atoms, or has too many
// or too few of a type.
[[nodiscard]] OSErr KMAtomUtilProcessAtomContainer(KMAtomUtilProcessState* state, std::uint32_t end,
                                                   std::int16_t handlerCount, KMAtomUtilHandler* handlers,
                                                   std::uint32_t flags);
// The children of the atom at the read offset, into a new atom.
[[nodiscard]] OSErr KMAtomUtilProcessGenericAtomList(KMAtomUtilProcessState* state, std::int16_t handlerCount,
                                                     KMAtomUtilHandler* handlers, OSType type,
                                                     std::uint32_t size, std::uint32_t flags);

// --- For the procedures

// The head of the atom at the read offset. badMovieAtom when there is none before `end`.
[[nodiscard]] OSErr KMAtomUtilGetAtomID(const KMAtomUtilProcessState* state, OSType* type,
                                        std::uint32_t* size, std::uint32_t end);

// Copies so many bytes, or all whole atoms before `end`; tells where both began.
[[nodiscard]] OSErr KMAtomUtilCopyAtom(KMAtomUtilProcessState* state, std::uint32_t length,
                                       std::uint32_t* readOffset, std::uint32_t* writeOffset);
[[nodiscard]] OSErr KMAtomUtilCopyAtomList(KMAtomUtilProcessState* state, std::uint32_t end,
                                           std::uint32_t* readOffset, std::uint32_t* writeOffset);
// Passes over all whole atoms before `end`.
void KMAtomUtilSkipAtomList(KMAtomUtilProcessState* state, std::uint32_t end, std::uint32_t* start,
                            std::uint32_t* stop);

// Opens an atom, whose size is written when it is closed.
[[nodiscard]] OSErr KMAtomUtilPutAtomSizeID(KMAtomUtilProcessState* state, std::uint32_t* offset,
                                            OSType type);
void KMAtomUtilPatchAtomSize(KMAtomUtilProcessState* state, std::uint32_t offset);
[[nodiscard]] OSErr KMAtomUtilPutPtrData(KMAtomUtilProcessState* state, const void* data,
                                         std::uint32_t offset, std::uint32_t length);
[[nodiscard]] OSErr KMAtomUtilPutHandleData(KMAtomUtilProcessState* state, Handle data, std::uint32_t offset,
                                            std::uint32_t length);

// Room at the write offset, or a gap of zeroes in what is written already. The write offset stays where it
// is, also when what is before it has moved up.
[[nodiscard]] OSErr KMAtomUtilMakeRoom(KMAtomUtilProcessState* state, std::uint32_t size, char** room);
[[nodiscard]] OSErr KMAtomUtilMakeRoomBetween(KMAtomUtilProcessState* state, std::uint32_t offset,
                                              std::uint32_t size);

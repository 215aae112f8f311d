// Shorter ways to read and change atom containers, and a few services for plug-ins.
#pragma once

#include "host/grevel/regions.h"
#include "kinemo/atoms.h"

// Goes through the children of one type. The container is locked as long as the iterator is there.
struct KMAtomIterator {
  KMAtomContainer container;
  KMAtom parent;
  KMAtomType type;
  std::int16_t reserved;
  std::int16_t index;  // 0 before the first step
};
KMAtomIterator* NewKMAtomIterator(KMAtomContainer container, KMAtom parent, KMAtomType type);
void DisposeKMAtomIterator(KMAtomIterator* iterator);
void KMAtomIteratorReset(KMAtomIterator* iterator);
// False behind the last one. Each address may be NULL.
bool KMAtomIteratorNext(KMAtomIterator* iterator, void** data, std::int32_t* size);
bool KMAtomIteratorNextAtom(KMAtomIterator* iterator, KMAtom* atom);
KMAtom KMAtomIteratorGetCurrentAtom(const KMAtomIterator* iterator);
std::int16_t KMAtomIteratorGetCurrentIndex(const KMAtomIterator* iterator);

// The data stays in its place while the container is locked. NULL when there is no such atom.
void* KMAtomUtil_GetAtomData(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                             std::int32_t* size);
void* KMAtomUtil_GetAtomDataWithID(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                   std::int32_t* size);
[[nodiscard]] OSErr KMAtomUtil_GetOrCreateAtom(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                               KMAtom* atom, std::uint8_t* created);
[[nodiscard]] OSErr KMAtomUtil_RemoveAtoms(KMAtomContainer container, KMAtom parent, KMAtomType type);
bool KMAtomUtil_IsContainerLocked(KMAtomContainer container);
void KMAtomUtil_SetContainerToUnlocked(KMAtomContainer container);  // however often it was locked

// The first name that the track has; the text has room for a zero byte besides.
[[nodiscard]] OSErr GetTrackName(Track track, char* name, std::int32_t most);
[[nodiscard]] OSErr SetTrackName(Track track, ConstStr255Param name);  // adds one
bool IsPressed(std::int16_t keyCode);
// Puts a copy in the place of the region, which is left to the caller.
[[nodiscard]] OSErr RgnToRgn(RgnHandle* region);

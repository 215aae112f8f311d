// Atom containers: trees of typed, numbered data in one handle.
//
// A container's bytes are written into files and handed to plug-ins as they stand; all numbers in it are
// big-endian. An atom holds data or children, never both. Children of one type stand side by side and are
// counted from 1. A KMAtom is the place of an atom in the handle: it holds only until the container changes.
// 0 is the root.
//
// Errors of atoms: atomNotFound for none, or no container; containerMissing and atomTypeInvalid where one is
// needed; atomIndexInvalid for an index beyond the children of the type; atomIDTaken; atomTypesDiffer;
// atomHasChildren for an atom that cannot have data, atomHoldsData for a parent that cannot have children;
// memLockedErr while the container is locked.
#pragma once

#include "kinemo/types.h"

extern "C" {

// An empty container, which the caller disposes of.
OSErr KMNewAtomContainer(KMAtomContainer* container);
OSErr KMDisposeAtomContainer(KMAtomContainer container);

// While a container is locked, addresses from KMGetAtomDataPtr stay good and nothing in it can change its
// size. Locks nest.
OSErr KMLockContainer(KMAtomContainer container);
OSErr KMUnlockContainer(KMAtomContainer container);

// --- Finding. 0 when there is none.

// Type 0 counts all children. The second form also checks the sizes in a container that comes from outside.
std::int16_t KMCountChildrenOfType(KMAtomContainer container, KMAtom parent, KMAtomType type);
std::int16_t KMCountChildrenOfTypeWithSizeCheck(KMAtomContainer container, KMAtom parent, KMAtomType type);

// The type of the children that follow those of `type`; with 0 the first one's.
KMAtomType KMGetNextChildType(KMAtomContainer container, KMAtom parent, KMAtomType type);
// The child after `child`, or the first one after 0.
OSErr KMNextChildAnyType(KMAtomContainer container, KMAtom parent, KMAtom child, KMAtom* next);

// The ID or the index of the child that is found is stored when an address is given.
KMAtom KMFindChildByIndex(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                          KMAtomID* id);
KMAtom KMFindChildByID(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                       std::int16_t* index);
KMAtom findAtomByIndexIgnoreAliases(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                    std::int16_t index, KMAtomID* id);
KMAtom findAtomByIDIgnoreAliases(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                 std::int16_t* index);

// 0 for children of the root, -1 when there is no such atom.
KMAtom KMGetAtomParent(KMAtomContainer container, KMAtom atom);

// --- Reading

OSErr KMGetAtomTypeAndID(KMAtomContainer container, KMAtom atom, KMAtomType* type, KMAtomID* id);
// Size and place of a leaf's data; either address may be NULL. Lock the container before you keep the place.
OSErr KMGetAtomDataPtr(KMAtomContainer container, KMAtom atom, std::int32_t* size, void** data);
OSErr KMCopyAtomDataToHandle(KMAtomContainer container, KMAtom atom, Handle target);
// The whole data or paramErr. Less data than the buffer holds is an error unless `sizeOrLessOkay` is true.
OSErr KMCopyAtomDataToPtr(KMAtomContainer container, KMAtom atom, bool sizeOrLessOkay,
                          std::int32_t bufferSize, void* buffer, std::int32_t* actualSize);
// With its header and all that it holds; -1 stands for the whole container.
std::uint32_t getAtomSize(KMAtomContainer container, KMAtom atom);

// --- Changing

// Inserts a child before the index-th of its type, or behind the last one for index 0. ID 0 takes the lowest
// that is free. `atom` may be NULL.
OSErr KMInsertChild(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                    std::int16_t index, std::int32_t size, const void* data, KMAtom* atom);
// Copies all children of another container's root.
OSErr KMInsertChildren(KMAtomContainer container, KMAtom parent, KMAtomContainer source);
OSErr KMSetAtomData(KMAtomContainer container, KMAtom atom, std::int32_t size, const void* data);
OSErr KMSetAtomID(KMAtomContainer container, KMAtom atom, KMAtomID id);
OSErr KMRemoveAtom(KMAtomContainer container, KMAtom atom);
OSErr KMRemoveChildren(KMAtomContainer container, KMAtom atom);
// Gives an atom the contents of another one of its type; IDs stay.
OSErr KMReplaceAtom(KMAtomContainer container, KMAtom atom, KMAtomContainer source, KMAtom sourceAtom);
OSErr KMSwapAtoms(KMAtomContainer container, KMAtom a, KMAtom b);
// A new container with a copy of the atom.
OSErr KMCopyAtom(KMAtomContainer container, KMAtom atom, KMAtomContainer* copy);

// Words that the library keeps for others and does not look at.
OSErr setAtomAlias(KMAtomContainer container, KMAtom atom, std::uint32_t value);
OSErr setAtomDataFlags(KMAtomContainer container, std::uint16_t flags);
std::uint16_t getAtomDataFlags(KMAtomContainer container);

}  // extern "C"

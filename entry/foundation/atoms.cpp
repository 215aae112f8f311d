/*
 * Builds, searches, reads and changes atom containers. An atom is named by its container together
 * with a KMAtom, so nearly every call takes both. Containers are not among the things enter keeps,
 * so it only clears the movies error beforehand and turns a shortage of memory into memFullErr or
 * an empty answer. Checks of the container and the atom are left to the operations.
 */
#include "kinemo/atoms.h"

#include "entry/enter.h"
#include "foundation/atoms.h"

OSErr KMNewAtomContainer(KMAtomContainer* container) { return enter(KMNewAtomContainer_priv, container); }
OSErr KMDisposeAtomContainer(KMAtomContainer container) {
  return enter(KMDisposeAtomContainer_priv, container);
}
OSErr KMLockContainer(KMAtomContainer container) { return enter(KMLockContainer_priv, container); }
OSErr KMUnlockContainer(KMAtomContainer container) { return enter(KMUnlockContainer_priv, container); }
// The count is the answer, so there is no room for an error code. A client that must tell a
// failure from no children asks for the movies error before its next call, because enter clears
// it.
std::int16_t KMCountChildrenOfType(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  return enter(KMCountChildrenOfType_priv, container, parent, type);
}
std::int16_t KMCountChildrenOfTypeWithSizeCheck(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  return enter(KMCountChildrenOfTypeWithSizeCheck_priv, container, parent, type);
}
KMAtomType KMGetNextChildType(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  return enter(KMGetNextChildType_priv, container, parent, type);
}
// Unlike KMGetNextChildType, which answers a type, this one writes an atom through next and
// answers an OSErr.
OSErr KMNextChildAnyType(KMAtomContainer container, KMAtom parent, KMAtom child, KMAtom* next) {
  return enter(KMNextChildAnyType_priv, container, parent, child, next);
}
// The index is given and the ID comes back through the last pointer. KMFindChildByID has it the
// other way round.
KMAtom KMFindChildByIndex(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                          KMAtomID* id) {
  return enter(KMFindChildByIndex_priv, container, parent, type, index, id);
}
// The ID is given and the index comes back, as a 16-bit number like the one KMFindChildByIndex
// takes.
KMAtom KMFindChildByID(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                       std::int16_t* index) {
  return enter(KMFindChildByID_priv, container, parent, type, id, index);
}
// Takes the same arguments as KMFindChildByIndex but runs an operation of its own, so a change to
// one does not reach the other.
KMAtom findAtomByIndexIgnoreAliases(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                    std::int16_t index, KMAtomID* id) {
  return enter(findAtomByIndexIgnoreAliases_priv, container, parent, type, index, id);
}
KMAtom findAtomByIDIgnoreAliases(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                 std::int16_t* index) {
  return enter(findAtomByIDIgnoreAliases_priv, container, parent, type, id, index);
}
KMAtom KMGetAtomParent(KMAtomContainer container, KMAtom atom) {
  return enter(KMGetAtomParent_priv, container, atom);
}
OSErr KMGetAtomTypeAndID(KMAtomContainer container, KMAtom atom, KMAtomType* type, KMAtomID* id) {
  return enter(KMGetAtomTypeAndID_priv, container, atom, type, id);
}
// The client gets a pointer rather than a copy, and enter holds nothing for it after the call. The
// two calls below copy the data into memory the client supplies.
OSErr KMGetAtomDataPtr(KMAtomContainer container, KMAtom atom, std::int32_t* size, void** data) {
  return enter(KMGetAtomDataPtr_priv, container, atom, size, data);
}
OSErr KMCopyAtomDataToHandle(KMAtomContainer container, KMAtom atom, Handle target) {
  return enter(KMCopyAtomDataToHandle_priv, container, atom, target);
}
// bufferSize is what the client has room for and actualSize is written by the operation. Both go
// on unchecked.
OSErr KMCopyAtomDataToPtr(KMAtomContainer container, KMAtom atom, bool sizeOrLessOkay,
                          std::int32_t bufferSize, void* buffer, std::int32_t* actualSize) {
  return enter(KMCopyAtomDataToPtr_priv, container, atom, sizeOrLessOkay, bufferSize, buffer, actualSize);
}
std::uint32_t getAtomSize(KMAtomContainer container, KMAtom atom) {
  return enter(getAtomSize_priv, container, atom);
}
// The ID comes before the index, and both are integers, so arguments in the wrong order can
// compile unnoticed.
OSErr KMInsertChild(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                    std::int16_t index, std::int32_t size, const void* data, KMAtom* atom) {
  return enter(KMInsertChild_priv, container, parent, type, id, index, size, data, atom);
}
OSErr KMInsertChildren(KMAtomContainer container, KMAtom parent, KMAtomContainer source) {
  return enter(KMInsertChildren_priv, container, parent, source);
}
OSErr KMSetAtomData(KMAtomContainer container, KMAtom atom, std::int32_t size, const void* data) {
  return enter(KMSetAtomData_priv, container, atom, size, data);
}
OSErr KMSetAtomID(KMAtomContainer container, KMAtom atom, KMAtomID id) {
  return enter(KMSetAtomID_priv, container, atom, id);
}
OSErr KMRemoveAtom(KMAtomContainer container, KMAtom atom) {
  return enter(KMRemoveAtom_priv, container, atom);
}
OSErr KMRemoveChildren(KMAtomContainer container, KMAtom atom) {
  return enter(KMRemoveChildren_priv, container, atom);
}
// Each atom goes with the container before it: atom belongs to container, sourceAtom to source.
OSErr KMReplaceAtom(KMAtomContainer container, KMAtom atom, KMAtomContainer source, KMAtom sourceAtom) {
  return enter(KMReplaceAtom_priv, container, atom, source, sourceAtom);
}
// One container serves for both atoms, so this cannot exchange atoms between two containers.
OSErr KMSwapAtoms(KMAtomContainer container, KMAtom a, KMAtom b) {
  return enter(KMSwapAtoms_priv, container, a, b);
}
OSErr KMCopyAtom(KMAtomContainer container, KMAtom atom, KMAtomContainer* copy) {
  return enter(KMCopyAtom_priv, container, atom, copy);
}
OSErr setAtomAlias(KMAtomContainer container, KMAtom atom, std::uint32_t value) {
  return enter(setAtomAlias_priv, container, atom, value);
}
// The flags are set for a container as a whole: no atom is passed.
OSErr setAtomDataFlags(KMAtomContainer container, std::uint16_t flags) {
  return enter(setAtomDataFlags_priv, container, flags);
}
// With the flags as the answer, a shortage of memory shows only in the movies error.
std::uint16_t getAtomDataFlags(KMAtomContainer container) { return enter(getAtomDataFlags_priv, container); }

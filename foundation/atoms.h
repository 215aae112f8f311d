// Atom containers inside the library: the same operations, which leave the thread's movies error alone. They
// are described in kinemo/atoms.h.
#pragma once

#include "kinemo/atoms.h"

// Declares the calls that read, build and change atom containers, and a class that owns one
// container. An atom is named by its byte offset in the handle, with 0 for the root. An insertion,
// removal or resize shifts the atoms behind it, so offsets kept from before have to be found
// again. Single edits name one atom, while whole subtrees are first written with an AtomWriter and
// then put in by one call.
[[nodiscard]] OSErr KMNewAtomContainer_priv(KMAtomContainer* container);
OSErr KMDisposeAtomContainer_priv(KMAtomContainer container);
[[nodiscard]] OSErr KMLockContainer_priv(KMAtomContainer container);
[[nodiscard]] OSErr KMUnlockContainer_priv(KMAtomContainer container);
std::int16_t KMCountChildrenOfType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type);
std::int16_t KMCountChildrenOfTypeWithSizeCheck_priv(KMAtomContainer container, KMAtom parent,
                                                     KMAtomType type);
KMAtomType KMGetNextChildType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type);
[[nodiscard]] OSErr KMNextChildAnyType_priv(KMAtomContainer container, KMAtom parent, KMAtom child,
                                            KMAtom* next);
KMAtom KMFindChildByIndex_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                               KMAtomID* id);
KMAtom KMFindChildByID_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                            std::int16_t* index);
KMAtom findAtomByIndexIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                         std::int16_t index, KMAtomID* id);
KMAtom findAtomByIDIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                      std::int16_t* index);
KMAtom KMGetAtomParent_priv(KMAtomContainer container, KMAtom atom);
[[nodiscard]] OSErr KMGetAtomTypeAndID_priv(KMAtomContainer container, KMAtom atom, KMAtomType* type,
                                            KMAtomID* id);
[[nodiscard]] OSErr KMGetAtomDataPtr_priv(KMAtomContainer container, KMAtom atom, std::int32_t* size,
                                          void** data);
[[nodiscard]] OSErr KMCopyAtomDataToHandle_priv(KMAtomContainer container, KMAtom atom, Handle target);
[[nodiscard]] OSErr KMCopyAtomDataToPtr_priv(KMAtomContainer container, KMAtom atom, bool sizeOrLessOkay,
                                             std::int32_t bufferSize, void* buffer, std::int32_t* actualSize);
std::uint32_t getAtomSize_priv(KMAtomContainer container, KMAtom atom);
// ID 0 asks for the lowest free one among the siblings of that type: with 1, 2 and 4 taken it
// becomes 3. Index 0 appends behind the first run of the type, and an index may be at most one
// above the length of that run.
[[nodiscard]] OSErr KMInsertChild_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                       std::int16_t index, std::int32_t size, const void* data, KMAtom* atom);
[[nodiscard]] OSErr KMInsertChildren_priv(KMAtomContainer container, KMAtom parent, KMAtomContainer source);
[[nodiscard]] OSErr KMSetAtomData_priv(KMAtomContainer container, KMAtom atom, std::int32_t size,
                                       const void* data);
[[nodiscard]] OSErr KMSetAtomID_priv(KMAtomContainer container, KMAtom atom, KMAtomID id);
[[nodiscard]] OSErr KMRemoveAtom_priv(KMAtomContainer container, KMAtom atom);
[[nodiscard]] OSErr KMRemoveChildren_priv(KMAtomContainer container, KMAtom atom);
// Both atoms must have the same type. The target takes over contents, child count and alias, but
// keeps its own ID.
[[nodiscard]] OSErr KMReplaceAtom_priv(KMAtomContainer container, KMAtom atom, KMAtomContainer source,
                                       KMAtom sourceAtom);
[[nodiscard]] OSErr KMSwapAtoms_priv(KMAtomContainer container, KMAtom a, KMAtom b);
// An atom other than the root arrives as the single child of a fresh root, so its offset in the
// copy can differ.
[[nodiscard]] OSErr KMCopyAtom_priv(KMAtomContainer container, KMAtom atom, KMAtomContainer* copy);
[[nodiscard]] OSErr setAtomAlias_priv(KMAtomContainer container, KMAtom atom, std::uint32_t value);
[[nodiscard]] OSErr setAtomDataFlags_priv(KMAtomContainer container, std::uint16_t flags);
std::uint16_t getAtomDataFlags_priv(KMAtomContainer container);

// These take whole trees of atoms, made with an AtomWriter. The first inserts an atom that holds them, as
// KMInsertChild does; the second replaces all that an atom holds. After an error nothing has changed.
class AtomWriter;
[[nodiscard]] OSErr insertAtomWithChildren(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                           KMAtomID id, std::int16_t index, const AtomWriter& children,
                                           KMAtom* atom);
// Answers paramErr for a writer that is not sound. A writer without atoms leaves the atom empty.
[[nodiscard]] OSErr setAtomChildren(KMAtomContainer container, KMAtom atom, const AtomWriter& children);

// Disposes of a container at the end. `out()` is for calls that answer a new one.
class OwnedContainer {
 public:
  OwnedContainer() = default;
  // Takes over ownership. It is explicit, so that a plain handle is not disposed of after a silent
  // conversion.
  explicit OwnedContainer(KMAtomContainer container) : container_(container) {}
  ~OwnedContainer() { reset(); }
  // Two owners would dispose of the same container twice.
  OwnedContainer(const OwnedContainer&) = delete;
  OwnedContainer& operator=(const OwnedContainer&) = delete;

  // Lends the handle to calls. It stays owned here and must not be used after this object has
  // ended.
  operator KMAtomContainer() const { return container_; }
  // Clears the member, so that the destructor leaves the container to the caller.
  KMAtomContainer release() {
    KMAtomContainer container = container_;
    container_ = nullptr;
    return container;
  }
  // The old container is disposed of first, so `container` must not be the one already held.
  void reset(KMAtomContainer container = nullptr) {
    if (container_) KMDisposeAtomContainer_priv(container_);
    container_ = container;
  }
  // Lets go of the old container first, because the callee overwrites the pointer to it.
  KMAtomContainer* out() {
    reset();
    return &container_;
  }

 private:
  KMAtomContainer container_ = nullptr;
};

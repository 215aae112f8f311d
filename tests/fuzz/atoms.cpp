// Random operations on an atom container from outside. Whatever it holds, nothing reads or writes past it;
// and when it is sound, it stays so.
#include "foundation/atoms.h"

#include <algorithm>

#include <fuzzer/FuzzedDataProvider.h>

#include "foundation/atom_view.h"

namespace {

// No container has room for more: each atom takes 20 bytes.
constexpr int deepest = 10'000;

// Whether data or children fill every atom exactly.
bool isSound(const AtomView& view, KMAtom atom, int depth) {
  // The check that the view holds the atom comes first, since the lines below read its fields. The
  // depth limit ends the recursion in damaged containers whose nesting would not end.
  if (!view.holds(atom) || depth == deepest) return false;
  if (view.at(atom).childCount == 0) return true;
  int count = 0;
  // Stays 0 when no child is visited. Otherwise it is the end of the last child, which must be the
  // end of the parent too, so that no bytes are left over or shared with what follows.
  KMAtom end = 0;
  for (KMAtom child : AtomChildren(view, atom)) {
    if (!isSound(view, child, depth + 1)) return false;
    ++count;
    end = view.end(child);
  }
  // The count catches a walk that stopped before it reached the stated number of children.
  return count == view.at(atom).childCount && end == view.end(atom);
}

bool isSound(KMAtomContainer container) {
  const AtomView view(container);
  // The root must also reach exactly to the end of the block, with nothing behind it.
  return isSound(view, rootAtom, 0) && view.end(rootAtom) == view.size();
}

// Mostly an atom, sometimes any offset.
KMAtom choose(KMAtomContainer container, FuzzedDataProvider& input) {
  // The upper four bits say how many levels to go down, the lower two how many atoms to step over
  // on each. 0x25 goes down twice and each time moves on by one atom, where there is one. 0xFF
  // takes any number as the offset.
  const auto way = input.ConsumeIntegral<std::uint8_t>();
  if (way == 0xFF) return input.ConsumeIntegral<KMAtom>();
  const AtomView view(container);
  KMAtom atom = rootAtom;
  for (int steps = way >> 4; steps > 0; --steps) {
    const KMAtom down = *AtomChildren(view, atom).begin();
    if (!down) break;
    atom = down;
    for (int i = 1; i <= (way & 3); ++i) {
      // The next atom starts where this one ends. Behind a last child that is already outside the
      // parent, so the walk may leave it.
      const KMAtom next = view.holds(atom) ? view.end(atom) : 0;
      if (!view.holds(next)) break;
      atom = next;
    }
  }
  return atom;
}

void change(KMAtomContainer container, FuzzedDataProvider& input) {
  const KMAtom atom = choose(container, input), other = choose(container, input);
  // The view is used only to read the type. The calls below can resize the container, so nothing
  // may be read through the view after them.
  const AtomView view(container);
  const KMAtomType type = view.holds(other) ? +view.at(other).type : 'type';
  // A small range of numbers, so that the same ID comes up again and duplicates are tried. It also
  // serves as an index, and can be negative.
  const auto id = input.ConsumeIntegral<std::int8_t>();
  const std::string data = input.ConsumeRandomLengthString(40);
  const auto size = static_cast<std::int32_t>(data.size());
  std::int16_t index = 0;
  std::int32_t found = 0;
  char buffer[16];
  OwnedContainer copy;
  switch (input.ConsumeIntegralInRange(0, 11)) {
    case 0:
      KMInsertChild_priv(container, atom, type, id, id, size, data.data(), nullptr);
      break;
    case 1:
      KMInsertChild_priv(container, atom, type, 0, 0, size, data.data(), nullptr);
      break;
    case 2:
      KMSetAtomData_priv(container, atom, size, data.data());
      break;
    case 3:
      KMSetAtomID_priv(container, atom, id);
      break;
    case 4:
      KMRemoveAtom_priv(container, atom);
      break;
    case 5:
      KMRemoveChildren_priv(container, atom);
      break;
    case 6:
      // Source and target are the same container, and one atom may lie inside the other.
      KMReplaceAtom_priv(container, atom, container, other);
      break;
    case 7:
      KMSwapAtoms_priv(container, atom, other);
      break;
    case 8:
      // The copy lies in a container of its own, so inserting does not read from the block that is
      // being changed.
      if (KMCopyAtom_priv(container, other, copy.out()) == noErr)
        KMInsertChildren_priv(container, atom, copy);
      break;
    case 9:
      KMFindChildByIndex_priv(container, atom, type, id, &found);
      break;
    case 10:
      // The look-ups change nothing and their answers are ignored: what counts is that they stay
      // inside the container.
      KMFindChildByID_priv(container, atom, type, id, &index);
      KMGetNextChildType_priv(container, atom, type);
      KMCountChildrenOfType_priv(container, atom, type);
      break;
    case 11:
      KMGetAtomParent_priv(container, atom);
      // Data can be longer than these 16 bytes, so the limit is tried as well as the copying.
      KMCopyAtomDataToPtr_priv(container, atom, true, sizeof buffer, buffer, &found);
      KMNextChildAnyType_priv(container, atom, other, &found);
      break;
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Numbers are taken from the end of the input, so the container can lie at its beginning.
  FuzzedDataProvider input(data, size);
  const auto containerSize = input.ConsumeIntegral<std::uint16_t>();
  const auto bytes = input.ConsumeBytes<char>(containerSize);
  // Sized by what was really there: the stated number can be larger than the rest of the input.
  OwnedContainer container(QRMemNewHandle(static_cast<Size>(bytes.size())));
  std::copy(bytes.begin(), bytes.end(), *container);
  // Copying a container into itself doubles it each time.
  while (input.remaining_bytes() > 0 && QRMemGetHandleSize(container) < 0x10000) {
    // Asked anew before each change, because a damaged container can become sound, for example
    // when the bad part is removed, and is held to the rule from then on.
    const bool wasSound = isSound(container);
    change(container, input);
    if (wasSound && !isSound(container)) __builtin_trap();
  }
  return 0;
}

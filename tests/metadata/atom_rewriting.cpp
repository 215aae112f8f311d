/*
 * Rewrites lists of atoms from one handle into another and compares the bytes. A state carries the
 * offsets for reading and writing. For each atom that has a handler the handler is called, which
 * writes what it likes and has to move the reading offset past the atom itself. Flags decide what
 * becomes of atoms without a handler. The last test copies and skips lists without handlers.
 */
#include "metadata/atom_rewriting.h"

#include <gtest/gtest.h>

#include "kinemo/error_numbers.h"
#include "moviefile/atoms/reading.h"
#include "tests/support/bytes.h"

namespace {

// Puts an atom of another type, with the number of bytes that the old one had.
OSErr replaceAtom(KMAtomUtilProcessState* state, OSType, std::uint32_t size, Word type) {
  std::uint32_t start = 0;
  OSErr error = KMAtomUtilPutAtomSizeID(state, &start, type.to<OSType>());
  const Big<std::uint32_t> number = size;
  if (error == noErr) error = KMAtomUtilPutPtrData(state, &number, 0, sizeof number);
  // The size can be filled in only now, when the contents have been written and the end of the
  // atom is known.
  KMAtomUtilPatchAtomSize(state, start);
  // Without this step the same atom would be met again. The size includes the header.
  state->readOffset += size;
  return error;
}
OSErr dropAtom(KMAtomUtilProcessState* state, OSType, std::uint32_t size, Word) {
  state->readOffset += size;
  return noErr;
}

struct Rewritten {
  OSErr error;
  std::string bytes;
};
Rewritten rewrite(const std::string& bytes, std::uint32_t flags) {
  const OwnedHandle source = handleOf(bytes), destination = handleOf("");
  KMAtomUtilProcessState state;
  EXPECT_EQ(KMAtomUtilBeginProcessing(&state, source, destination), noErr);
  // One 'drop' at most and one 'old ' at least are accepted. The last member reaches the handler
  // as its final argument, here the type to write.
  KMAtomUtilHandler handlers[] = {{'drop', atomIsSingle, dropAtom, {}},
                                  {'old ', atomIsRequired, replaceAtom, 'new '}};
  const OSErr error = KMAtomUtilProcessGenericAtomList(&state, 2, handlers, 'made', state.sourceSize, flags);
  // The handle may be longer than what was written, so the bytes are cut at the writing offset.
  return {error, contentsOf(destination).substr(0, state.writeOffset)};
}

}  // namespace

TEST(AtomRewriting, HandlersReplaceAtoms) {
  // Has no handler and is copied as it is, between replaced atoms. The destination starts empty
  // and has to grow for it.
  const std::string large = atom('free', std::string(3000, 'x'));
  const Rewritten result =
      rewrite(atom('top ', atom('drop') + large + atom('old ') + atom('old ', "1")), copyOtherAtoms);
  EXPECT_EQ(result.error, noErr);
  EXPECT_EQ(result.bytes, atom('made', large + atom('new ', bigEndian(8u)) + atom('new ', bigEndian(9u))));
}

TEST(AtomRewriting, RefusesListsThatAreNone) {
  const std::string old = atom('old '), drop = atom('drop'), other = atom('free');
  // Refused are an atom without a handler when no flag allows it, a second 'drop', a missing 'old
  // ', seven bytes that are too few for a header, and a size of 7, which is smaller than the
  // header itself. Skipping other atoms does not excuse the bad size.
  struct {
    std::string children;
    std::uint32_t flags;
    OSErr error;
  } const cases[] = {
      {old, 0, noErr},
      {old + other, skipOtherAtoms, noErr},
      {old + other, 0, badMovieAtom},
      {old + drop + drop, 0, badMovieAtom},
      {drop, 0, badMovieAtom},
      {old + "1234567", 0, badMovieAtom},
      {old + bigEndian(7u) + "free", skipOtherAtoms, badMovieAtom},
  };
  for (const auto& c : cases)
    EXPECT_EQ(rewrite(atom('top ', c.children), c.flags).error, c.error) << c.children;
}

TEST(AtomRewriting, CopiesWholeAtoms) {
  const std::string atoms = atom('aaaa') + atom('bbbb', "1");
  // The last header claims 100 bytes where only 8 are left. Copying ends before it without an
  // error.
  const OwnedHandle source = handleOf(atoms + bigEndian(100u) + "cccc"), destination = handleOf("head");
  KMAtomUtilProcessState state;
  EXPECT_EQ(KMAtomUtilBeginProcessing(&state, source, destination), noErr);
  // Values that no result has, so that both are seen to be set.
  std::uint32_t from = 99, to = 99;
  EXPECT_EQ(KMAtomUtilCopyAtomList(&state, state.sourceSize, &from, &to), noErr);
  EXPECT_EQ(from, 0u);
  EXPECT_EQ(to, 4u);
  EXPECT_EQ(KMAtomUtilMakeRoomBetween(&state, 4, 2), noErr);
  // Making room moves the 17 copied bytes but not the writing offset, which is still 21. Hence the
  // 2 added here.
  EXPECT_EQ(contentsOf(destination).substr(0, state.writeOffset + 2), "head" + std::string(2, '\0') + atoms);
  state.readOffset = 0;
  // Of 16 bytes the first atom takes 8. The second would end at 17, so skipping stops at 8.
  KMAtomUtilSkipAtomList(&state, 16, &from, &to);
  EXPECT_EQ(to, 8u);
}

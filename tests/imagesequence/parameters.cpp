/*
 * Checks how a sequence takes, rounds, compares and reports its settings. Tests set a value
 * through a call, then read it back through a getter or a selector of four letters. The 'csts'
 * word gathers what has changed until a draw clears it. Ended and null sequences, a format without
 * codec and differing descriptions are tried as well.
 */
#include "halves.h"
#include "imagesequence/sequence.h"

namespace {

std::uint32_t changes(const Sequence& sequence) {
  constexpr std::uint32_t hasDrawn = 0x80000000;
  return sequence.info<std::uint32_t>('csts') & ~hasDrawn;
}

}  // namespace

TEST(SequenceMatrix, LandsOnWholePixels) {
  addHalvesCodec();
  const HalvesDescription description(100, 100);
  const Canvas canvas(400, 400);
  Sequence sequence(description, canvas.world);
  constexpr Fixed one = 0x10000;
  const auto scaled = [](Fixed x, Fixed y) {
    MatrixRecord matrix = identityMatrix;
    ScaleMatrix(&matrix, x, y, 0, 0);
    return matrix;
  };
  // A quarter turn with a scale: x' = 300 - 2y and y' = 7 + x / 2, so an image of 100 by 100 lands
  // on columns 100 to 300 and rows 7 to 57. The small extras, such as 90 / 65536 for each pixel,
  // have to be rounded away.
  MatrixRecord turned{0, one / 2 + 90, 0, -(2 * one + 70), 0, 0, 300 * one + 900, 7 * one, 0x40000000};
  // In the fourth case 300 / 65536 over 100 pixels makes 0.46, so the edges at 100.46 and 99.54
  // both become 100.
  const struct {
    MatrixRecord matrix;
    Rect destination;
    std::uint8_t scale;
  } cases[] = {
      {scaled(2 * one, 2 * one), {0, 0, 200, 200}, 0x80},
      {scaled(one / 2, one / 2), {0, 0, 50, 50}, 0x20},
      {scaled(one, 2 * one), {0, 0, 200, 100}, 0},
      {scaled(one + 300, one - 300), {0, 0, 100, 100}, 0x40},
      {scaled(-one, one), {0, -100, 100, 0}, 0},
      {turned, {7, 100, 57, 300}, 0},
  };
  for (const auto& [matrix, destination, scale] : cases) {
    SCOPED_TRACE(::testing::Message() << destination.left << ' ' << destination.right);
    ASSERT_EQ(SetDSequenceMatrix(sequence, &matrix), noErr);
    MatrixRecord fitted;
    GetDSequenceMatrix(sequence, &fitted);
    constexpr Rect image{0, 0, 100, 100};
    const FixedRect exact{destination.left * one, destination.top * one, destination.right * one,
                          destination.bottom * one};
    FixedRect mapped{0, 0, 100 * one, 100 * one};
    TransformFixedRect(&fitted, &mapped, nullptr);
    EXPECT_EQ(mapped, exact);
    EXPECT_EQ(sequence.info<Rect>('srct'), image);
  }
  // With this flag the matrix is reported as it was given. The last case left turned in place,
  // extras included.
  SetDSequenceFlags(sequence, sequenceKeepsMatrix, sequenceKeepsMatrix);
  EXPECT_EQ(sequence.info<MatrixRecord>('mtrx'), turned);
}

TEST(SequenceParameters, LeaveTheColorOfAModeToThePort) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  const auto drawn = [&](std::int16_t mode) {
    constexpr std::uint32_t black = 0xFF000000;
    // White again before each draw, or the second mode would paint on what the first one left.
    SetGWorld(canvas.world, nullptr);
    EraseRect(&(*GetPortPixMap(canvas.world))->bounds);
    SetDSequenceTransferMode(sequence, mode, nullptr);
    sequence.draw(black, black);
    return canvas.at(1, 1) & 0xFF;
  };
  // Half of black over white is about 0x80, give or take rounding. In the other mode black is not
  // the port's transparent colour, so it covers fully.
  EXPECT_NEAR(drawn(blendMode), 0x80, 2);
  EXPECT_EQ(drawn(transparentMode), 0u);
}

TEST(SequenceParameters, NoteOnlyWhatChanges) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  sequence.draw(red, blue);
  EXPECT_EQ(changes(sequence), 0u);
  // Null stands for the identity and for the whole image, which the sequence has already. Of
  // 0xFFFF, the mask 0x1 lets just the lowest bit through.
  EXPECT_EQ(SetDSequenceMatrix(sequence, nullptr), noErr);
  EXPECT_EQ(SetDSequenceSrcRect(sequence, nullptr), noErr);
  EXPECT_EQ(SetDSequenceFlags(sequence, 0xFFFF, 0x1), noErr);
  EXPECT_EQ(changes(sequence), 0u);
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, 0x10000, 0);
  SetDSequenceMatrix(sequence, &matrix);
  // Changes pile up while nothing is drawn: moving notes one bit, scaling adds a second, and the
  // flag 0x2 a third.
  EXPECT_EQ(changes(sequence), matrixMoved);
  matrix.a = 0x20000;
  SetDSequenceMatrix(sequence, &matrix);
  EXPECT_EQ(changes(sequence), matrixMoved | matrixChanged);
  SetDSequenceFlags(sequence, 0x2, 0x2);
  EXPECT_EQ(changes(sequence), matrixMoved | matrixChanged | mustChooseCodec);

  // Clipped to the image of 20 by 10: top -5 becomes 0, bottom 50 becomes 10, right 50 becomes 20,
  // and left 5 stays.
  constexpr Rect tooLarge{-5, 5, 50, 50};
  SetDSequenceSrcRect(sequence, &tooLarge);
  EXPECT_EQ(sequence.info<Rect>('srct'), (Rect{0, 5, 10, 20}));
}

TEST(SequenceParameters, AreRefusedWithoutSequence) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  ICMSequence sequence = nullptr;
  ASSERT_EQ(DecompressSequenceBegin(&sequence, description, canvas.world, nullptr, nullptr, nullptr, copyMode,
                                    nullptr, 0, 0x200, anyCodec),
            noErr);
  ASSERT_EQ(CDSequenceEnd(sequence), noErr);
  // The variable keeps its old value after the end, so the loop tries a sequence that once existed
  // as well as null.
  for (const ICMSequence gone : {sequence, ICMSequence{}}) {
    EXPECT_EQ(CDSequenceEnd(gone), paramErr);
    EXPECT_EQ(SetDSequenceMatrix(gone, nullptr), paramErr);
    EXPECT_EQ(SetDSequenceAccuracy(gone, 0), paramErr);
    EXPECT_EQ(DecompressSequenceFrame(gone, canvas.world, 0, nullptr, nullptr), paramErr);
    EXPECT_EQ(CDSequenceBusy(gone), paramErr);
    OSType type;
    EXPECT_EQ(ICMSequenceGetInfo(gone, 'ctyp', &type), paramErr);
  }
  const TestDescription unknown('none');
  EXPECT_EQ(DecompressSequenceBegin(&sequence, unknown, canvas.world, nullptr, nullptr, nullptr, copyMode,
                                    nullptr, 0, 0x200, anyCodec),
            noCodec);
  // The start that failed has cleared the old value.
  EXPECT_EQ(sequence, nullptr);
}

TEST(SequenceInformation, IsFoundBySelector) {
  HalvesCodec &first = addHalvesCodec(), &second = addHalvesCodec('othr');
  const HalvesDescription description;
  const Canvas canvas;
  OSType version = 0;
  EXPECT_EQ(ICMSequenceGetInfo(nullptr, 'icm?', &version), noErr);
  EXPECT_EQ(version, OSType{'icm2'});
  EXPECT_EQ(ICMSequenceGetInfo(nullptr, 'icm?', nullptr), paramErr);
  Sequence older(description, canvas.world), newer(description, canvas.world);
  ICMSequence next = nullptr;
  // Null asks for the first sequence. The chain runs from the oldest to the newest and ends in
  // null, so no other sequence may be open here.
  EXPECT_EQ(ICMSequenceGetInfo(nullptr, 'next', &next), noErr);
  EXPECT_EQ(next, ICMSequence{older});
  EXPECT_EQ(older.info<ICMSequence>('next'), ICMSequence{newer});
  EXPECT_EQ(newer.info<ICMSequence>('next'), nullptr);
  EXPECT_EQ(older.info<OSType>('tnam'), OSType{'half'});
  EXPECT_EQ(older.info<std::int16_t>('fncn'), 13);
  const std::uint32_t tag = 7;
  EXPECT_EQ(ICMSequenceSetInfo(older, 'budt', &tag, 2), paramErr);
  EXPECT_EQ(ICMSequenceSetInfo(older, 'budt', &tag, 4), noErr);
  EXPECT_EQ(older.info<std::uint32_t>('budt'), tag);

  // The codecs that the client prefers.
  older.draw(red, blue);
  EXPECT_EQ(first.drawn, 1);
  OwnedHandle preferred;
  // The preferred codecs are an array of components in a handle, here with one entry.
  QRMemPtrToHand(&second.component, preferred.out(), sizeof second.component);
  const Handle list = preferred;
  EXPECT_EQ(ICMSequenceSetInfo(older, 'punt', &list, sizeof list), noErr);
  EXPECT_EQ(changes(older), std::uint32_t{mustChooseCodec});
  older.draw(red, blue);
  EXPECT_EQ(second.drawn, 1);
  // The same list again is no change, so the choice of codec stands.
  EXPECT_EQ(ICMSequenceSetInfo(older, 'punt', &list, sizeof list), noErr);
  EXPECT_EQ(changes(older), 0u);
  // The getter hands out a new handle, which the caller must dispose of.
  const OwnedHandle copy(older.info<Handle>('punt'));
  EXPECT_NE(Handle{copy}, list);
  EXPECT_EQ(QRMemGetHandleSize(copy), Size{sizeof(Component)});
}

TEST(SequenceDescription, MayChangeItsColours) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  sequence.draw(red, blue);
  const HalvesDescription same, square, brighter, larger(30, 10), deeper, otherSettings;
  // Pixels of 1:1 are what a description without this property means, so square stays equivalent.
  // Gamma and 4:3 make brighter differ, yet the sequence can go on with it. Another size, depth or
  // decoder extension rules that out.
  const PixelAspectRatio stated{1, 1};
  ICMImageDescriptionSetProperty(square, 'idsc', 'pasp', sizeof stated, &stated);
  SetImageDescriptionGammaLevel(brighter, 0x20000);
  const PixelAspectRatio wide{4, 3};
  ICMImageDescriptionSetProperty(brighter, 'idsc', 'pasp', sizeof wide, &wide);
  deeper->depth = 24;
  const OwnedHandle settings(QRMemNewHandleClear(8));
  AddImageDescriptionExtension(otherSettings, settings, 'avcC');
  const struct {
    ImageDescriptionHandle description;
    bool equivalent, reusable;
  } cases[] = {{same, true, true},     {square, true, true},   {brighter, false, true},
               {larger, false, false}, {deeper, false, false}, {otherSettings, false, false}};
  for (const auto& [other, equivalent, reusable] : cases) {
    // Both start opposite to what is expected, so an output left unset fails the test.
    bool isEquivalent = !equivalent, isReusable = !reusable;
    EXPECT_EQ(CDSequenceEquivalentImageDescriptionS(sequence, other, &isEquivalent, &isReusable), noErr);
    EXPECT_EQ(isEquivalent, equivalent);
    EXPECT_EQ(isReusable, reusable);
  }
  // A description that cannot be reused is refused. After a replacement the comparison is made
  // with the new one, which is why brighter now counts as equivalent.
  EXPECT_EQ(ReplaceDSequenceImageDescription(sequence, larger), otherImageDescription);
  EXPECT_EQ(ReplaceDSequenceImageDescription(sequence, brighter), noErr);
  bool isEquivalent = false;
  EXPECT_EQ(CDSequenceEquivalentImageDescription(sequence, brighter, &isEquivalent), noErr);
  EXPECT_TRUE(isEquivalent);
  EXPECT_EQ(ReplaceDSequenceImageDescription(sequence, same), noErr);
  CDSequenceEquivalentImageDescription(sequence, same, &isEquivalent);
  EXPECT_TRUE(isEquivalent);
}

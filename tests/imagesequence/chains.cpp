// Frames that reach their destination through several codecs.
#include "converter.h"
#include "halves.h"
#include "host/clock.h"
#include "host/grevel/owned_rgn.h"
#include "host/mirel/owned.h"
#include "imagesequence/sequence.h"
#include "kinemo/errors.h"

namespace {

// RectMatrix makes the scale and the offset that carry one rectangle onto the other. From image to
// twice that is a factor of 2 and an offset of (20, 10), so pixel (h, v) of the image begins at
// (20 + 2h, 10 + 2v) on the canvas.
MatrixRecord placed(const Rect& from, const Rect& to) {
  MatrixRecord matrix;
  RectMatrix(&matrix, &from, &to);
  return matrix;
}
// A Rect lists top, left, bottom, right: the image is 20 wide and 10 high, and twice is 40 by 20
// with its left half in columns 20 to 39. The pixels that the tests look at follow from this.
constexpr Rect image{0, 0, 10, 20}, twice{10, 20, 30, 60};

}  // namespace

TEST(Chains, ReachWorldsOfEveryDepth) {
  for (const Describes what : {Describes::itself, Describes::nothing}) {
    HalvesCodec& codec = addHalvesCodec();
    // The codec now writes a format that the worlds do not take, so a picture can only arrive if
    // the converter joins the chain.
    codec.writesInverted = true;
    Converter& converter = addConverter(what);
    const HalvesDescription description;
    const MatrixRecord matrix = placed(image, twice);
    const OwnedRgn mask(NewRgn()), corner(NewRgn());
    RectRgn(mask.get(), &twice);
    SetRectRgn(corner.get(), 20, 10, 30, 20);
    // Takes the top left 10 by 10 pixels out of the mask. Pixel (25, 15) lies in that corner,
    // inside the picture's rectangle, and has to stay white.
    DiffRgn(mask.get(), corner.get(), mask.get());
    for (const std::int16_t depth : {32, 16, 8}) {
      SCOPED_TRACE(depth);
      const Canvas canvas(100, 100, depth);
      Sequence sequence(description, canvas.world, &matrix, mask.get());
      ASSERT_EQ(sequence.draw(red, blue), noErr);
      // With 8 bits a pixel comes from a color table and need not be exactly red, so it is
      // compared with another pixel of the same half. Columns 22 and 35 lie in the left half, 41
      // and 59 in the right one.
      EXPECT_EQ(canvas.at(35, 15), depth == 8 ? canvas.at(22, 28) : red);
      EXPECT_EQ(canvas.at(41, 12), depth == 8 ? canvas.at(59, 29) : blue);
      // An empty canvas would pass the comparisons at depth 8, where both sides would be white.
      // That the two halves differ shows that something was drawn.
      EXPECT_NE(canvas.at(35, 15), canvas.at(41, 12));
      EXPECT_EQ(canvas.at(25, 15), white);
      // Column 60 is the first one to the right of the picture, since the right edge of a Rect
      // does not belong to it.
      EXPECT_EQ(canvas.at(60, 29), white);
      EXPECT_EQ(sequence.answers & (frameHasSeveralCodecs | frameMadeImageBuffer),
                frameHasSeveralCodecs | frameMadeImageBuffer);
      ICMSequence converting = nullptr, back = nullptr;
      // The sequence that the client holds is the first member and the converter's is the next
      // one; asked for its first member, that one has to lead back.
      ASSERT_EQ(ICMSequenceGetChainMember(sequence, &converting, nextMember), noErr);
      EXPECT_EQ(ICMSequenceGetChainMember(converting, &back, firstMember), noErr);
      EXPECT_EQ(back, ICMSequence{sequence});
      // The converter alone shows it again.
      const int drawn = codec.drawn, converted = converter.drawn;
      // The frame is green on purpose: if its data were decompressed again, the red pixels would
      // change. They have to come out of the buffer between the two codecs.
      ASSERT_EQ(sequence.draw(green, green, frameOnlyUpdatesScreen), noErr);
      EXPECT_EQ(codec.drawn, drawn);
      EXPECT_GE(converter.drawn, converted);
      EXPECT_EQ(canvas.at(35, 15), depth == 8 ? canvas.at(22, 28) : red);
    }
    // Both go before the next pass, which registers its own pair; otherwise a converter of the
    // earlier kind could still be chosen.
    UnregisterComponent(converter.component);
    UnregisterComponent(codec.component);
  }
}

namespace {

// The codec and the converter are registered as the members are initialized, in the order of their
// declaration, and the constructor's body runs after that. So the codec already writes the
// inverted format when a test opens its first sequence.
struct ThroughConverter : ::testing::Test {
  ThroughConverter() { codec.writesInverted = true; }

  HalvesCodec& codec = addHalvesCodec();
  Converter& converter = addConverter();
  const HalvesDescription description;
  const Canvas canvas;
};

}  // namespace

TEST_F(ThroughConverter, LargeImagesPassInBands) {
  // The two colors change places below the middle of the image. A band that landed at the wrong
  // height would therefore show.
  codec.swapsBelow = true;
  codec.can.bandMinimum = 16;
  codec.can.bandIncrement = 16;
  // Without this flag the codec leaves the scaling to the stages behind it, so bands of 16 lines
  // have to be fitted together while they are scaled down to 300 or 7 rows.
  codec.can.flags &= ~codecCanScale;
  const HalvesDescription large(4000, 3001);
  for (const std::int16_t height : {3001, 300, 7}) {
    SCOPED_TRACE(height);
    const Canvas world(4000, height);
    const MatrixRecord matrix = placed({0, 0, 3001, 4000}, {0, 0, height, 4000});
    Sequence sequence(large, world.world, &matrix);
    // The counters run on from one height to the next, so they start anew here; more than one call
    // then means that this one frame came in bands.
    codec.drawn = converter.drawn = 0;
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    EXPECT_GT(codec.drawn, 1);
    for (std::int16_t v = 0; v < height; ++v) {
      // Takes the middle of a row back to the line of the image that it shows. With 7 rows, row 3
      // gives 3.5 * 3001 / 7 = 1500.5 and is below the middle, while row 2 gives about 1071.8 and
      // is above it.
      const bool isBelow = (v + 0.5) * 3001 / height >= 1500;
      ASSERT_EQ(world.at(5, v), isBelow ? blue : red) << v;
      ASSERT_EQ(world.at(3995, v), isBelow ? red : blue) << v;
    }
  }
  // What is turned has to be there as a whole.
  const Canvas world(3001, 4000);
  MatrixRecord turned = identityMatrix;
  // The angle is a fixed-point number with 16 bits of fraction. The turn takes (x, y) to (-y, x),
  // and the translation by 3001 brings that back onto the canvas as (3001 - y, x).
  RotateMatrix(&turned, 90 * 0x10000, 0, 0);
  TranslateMatrix(&turned, 3001 * 0x10000, 0);
  Sequence sequence(large, world.world, &turned);
  codec.drawn = converter.drawn = 0;
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  // Exactly one call: the codec was given the whole image and no bands.
  EXPECT_EQ(codec.drawn, 1);
  // Pixel (2990, 5) shows x = 5, y = 11 of the image: left and above, so red. Pixel (5, 5) shows y
  // = 2996, where the colors are exchanged, and so is blue.
  EXPECT_EQ(world.at(2990, 5), red);
  EXPECT_EQ(world.at(5, 5), blue);
  EXPECT_EQ(world.at(5, 3995), red);
}

TEST_F(ThroughConverter, CodecsMayBringTheBufferThatTheyRead) {
  converter.makesWorlds = true;
  {
    Sequence sequence(description, canvas.world);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    ASSERT_EQ(sequence.draw(green, blue), noErr);
    // Two frames went through and there is still one world, so the buffer is kept from frame to
    // frame.
    EXPECT_EQ(converter.worlds, 1);
    EXPECT_EQ(canvas.at(5, 5), green);
    PixMap pixels{};
    // Locking the bits of the sequence reaches the codec that made the buffer, and the pixels are
    // in the format between the stages, not in that of the canvas. The unlock has to arrive there
    // too, which brings the count back to 0.
    EXPECT_EQ(ICMSequenceLockBits(sequence, &pixels, 0), noErr);
    EXPECT_EQ(converter.locks, 1);
    EXPECT_EQ(pixels.pixelFormat, Word(invertedFormat));
    EXPECT_EQ(ICMSequenceUnlockBits(sequence, 0), noErr);
    EXPECT_EQ(converter.locks, 0);
    // With its codec the buffer goes, and what was in it.
    UnregisterComponent(converter.component);
    addConverter();
    const MatrixRecord matrix = placed(image, twice);
    SetDSequenceMatrix(sequence, &matrix);
    // The new converter has a buffer without a picture. Showing the last frame again has to fail
    // until a whole frame was decompressed.
    EXPECT_EQ(sequence.draw(red, blue, frameOnlyUpdatesScreen), cannotShowAgain);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    EXPECT_EQ(canvas.at(25, 25), red);
  }
  // The sequence ended with the block above, and the buffer has to be given back by then.
  EXPECT_EQ(converter.worlds, 0);
}

TEST_F(ThroughConverter, CodecsMayTakeTheMemoryAwayThatTheyRead) {
  converter.lendsMemory = true;
  {
    Sequence sequence(description, canvas.world);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    ASSERT_FALSE(converter.lent.empty());
    // The display changes, and with it goes its memory.
    const std::vector<char> gone = std::exchange(converter.lent, {});
    ASSERT_TRUE(converter.memoryGone);
    converter.memoryGone(gone.data(), converter.memoryRefCon);
    const std::vector<char> before = gone;
    ASSERT_EQ(sequence.draw(green, blue), noErr);
    EXPECT_EQ(canvas.at(5, 5), green);
    // The green frame must not touch the old memory. The check after it shows that new memory was
    // asked for instead.
    EXPECT_EQ(gone, before);
    EXPECT_FALSE(converter.lent.empty());
  }
  EXPECT_TRUE(converter.lent.empty());
}

TEST_F(ThroughConverter, FramesMayBePutTogetherInTheClientsMemory) {
  codec.can.moreFlags = codecTakesOtherPixels;
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  std::vector<std::uint32_t> pixels(20 * 10);
  // A row of the client's memory is 20 pixels of 4 bytes. The converter has to hear of the new
  // address, since it reads there what the codec writes.
  ICMSequenceDataPtrHACK(sequence, pixels.data(), 20 * 4);
  EXPECT_EQ(converter.movedTo, pixels.data());
  ASSERT_EQ(sequence.draw(green, blue), noErr);
  // The vector starts with zeros, so any other value shows that the frame was put together here on
  // its way to the canvas.
  EXPECT_NE(pixels[0], 0u);
  EXPECT_EQ(canvas.at(5, 5), green);
}

TEST_F(ThroughConverter, TransparentPartsStayFree) {
  codec.can.flags |= codecMasksItself | codecMasksChain;
  codec.isTransparentAbove = true;
  const MatrixRecord matrix = placed(image, twice);
  for (const bool hasMatte : {false, true}) {
    const Canvas world, matte(20, 10, 8);
    constexpr Rect all{0, 0, 10, 20};
    PaintRect(&all);
    Sequence sequence(description, world.world, &matrix);
    // Then Grevel copies the picture out of the last buffer.
    if (hasMatte) SetDSequenceMatte(sequence, GetPortPixMap(matte.world), nullptr);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    EXPECT_EQ(world.at(30, 15), white) << hasMatte;
    EXPECT_EQ(world.at(30, 25), red) << hasMatte;
    EXPECT_EQ(world.at(50, 25), blue) << hasMatte;
  }
}

TEST_F(ThroughConverter, AnotherCodecTakesTheFailingOnesPlace) {
  Converter& second = addConverter();
  Sequence sequence(description, canvas.world);
  converter.answer = -1;
  // The frame that meets the failure is lost and its error is returned, although a second
  // converter is there. Only the next frame goes to that one.
  EXPECT_EQ(sequence.draw(red, blue), -1);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(second.drawn, 1);
  EXPECT_EQ(canvas.at(5, 5), red);
  // A damaged frame is nobody's fault.
  second.answer = damagedFrame;
  EXPECT_EQ(sequence.draw(green, blue), damagedFrame);
  second.answer = noErr;
  ASSERT_EQ(sequence.draw(green, blue), noErr);
  // One good frame, the damaged one and the one after it all went to the second converter, so a
  // damaged frame does not cost a codec its place.
  EXPECT_EQ(second.drawn, 3);
  EXPECT_EQ(canvas.at(5, 5), green);
}

// Else frames would stay behind in them.
TEST_F(ThroughConverter, CodecsAfterOneThatReordersFramesCanDropAnyOfThem) {
  codec.can.moreFlags = codecReordersFrames;
  UnregisterComponent(converter.component);
  // The last argument makes a converter that cannot drop frames. Alone it is no partner for a
  // codec that reorders them, so the search ends with noCodec; once the second one is there, this
  // one still must not be used.
  Converter& rigid = addConverter(Describes::itself, invertedFormat, false);
  EXPECT_EQ(Sequence(description, canvas.world).draw(red, blue), noCodec);
  Converter& second = addConverter();
  EXPECT_EQ(Sequence(description, canvas.world).draw(red, blue), noErr);
  EXPECT_EQ(rigid.drawn, 0);
  EXPECT_EQ(second.drawn, 1);
  // The delivered codecs can: such a film still fits any window.
  codec.writesInverted = false;
  codec.can.flags &= ~codecCanScale;
  MatrixRecord turned = placed(image, twice);
  RotateMatrix(&turned, 90 * 0x10000, 50 * 0x10000, 50 * 0x10000);
  EXPECT_EQ(Sequence(description, canvas.world, &turned).draw(red, blue), noErr);
}

TEST_F(ThroughConverter, AllScreensShowWhatWasDecompressedOnce) {
  // Two screens side by side that meet at column 100, with different depths, so that one buffer
  // has to serve two formats.
  const ScreenSetup screens[] = {{{0, 0, 100, 100}, 32}, {{0, 100, 100, 200}, 16}};
  ConfigureScreens(screens, 2);
  constexpr Rect place{20, 50, 90, 180};
  const CGrafPtr port = NewScreenPort(&place);
  // The port begins at column 50 and row 20 of the screens, so the picture covers columns 90 to
  // 109 and rows 30 to 39. The left half lies on the first screen and the right half on the
  // second.
  const MatrixRecord matrix = placed(image, {10, 40, 20, 60});
  {
    Sequence sequence(description, port, &matrix);
    for (const std::uint32_t color : {red, green}) {
      codec.drawn = 0;
      ASSERT_EQ(sequence.draw(color, blue), noErr);
      // One call for both screens: the codec decompresses once, and the rest is done from the
      // buffer.
      EXPECT_EQ(codec.drawn, 1);
      const PixMap *left = *(*GetMainDevice())->pixMap, *right = *(*GetNextDevice(GetMainDevice()))->pixMap;
      EXPECT_EQ(pixelAt(left, 95, 35), color);
      EXPECT_EQ(pixelAt(right, 105, 35), blue);
      EXPECT_EQ(pixelAt(right, 115, 35), white);
    }
  }
  DisposePort(port);
}

TEST(Chains, LeaveTheImageToASession) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  SessionDestination session;
  ICMSequence sequence = nullptr;
  ASSERT_EQ(DecompressSequenceBeginPrivate2(&sequence, {.description = description, .port = canvas.world},
                                            nullptr, nullptr, &session),
            noErr);
  const Halves halves{red, blue};
  ASSERT_EQ(DecompressSequenceFrameS(sequence, &halves, sizeof halves, 0, nullptr, nullptr), noErr);
  // With a session as destination the port stays untouched; the picture waits in the image buffer,
  // where the next lines look for it.
  EXPECT_EQ(canvas.at(5, 5), white);
  GWorldPtr buffer = nullptr;
  ASSERT_EQ(GetDSequenceImageBuffer(sequence, &buffer), noErr);
  EXPECT_EQ(pixelAt(*GetPortPixMap(buffer), 5, 5), red);
  const Owned<MRDictionaryRef> attributes(session.chainAttributes), attachments(session.attachments);
  ASSERT_NE(attributes.get(), nullptr);
  EXPECT_NE(MRDictionaryGetValue(attributes, kVIPixelBufferPixelFormatTypeKey), nullptr);
  CDSequenceEnd(sequence);
}

TEST_F(ThroughConverter, OverlaysAreDrawnIntoTheWindowWhenTheyEnd) {
  constexpr Rect place{100, 100, 200, 200};
  const CGrafPtr port = NewScreenPort(&place);
  const PixMap* screen = *(*GetMainDevice())->pixMap;
  Converter& overlay = addConverter(Describes::anOverlay);
  {
    Sequence sequence(description, port);
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    EXPECT_EQ(overlay.drawn, 1);
    EXPECT_TRUE(sequence.info<bool>('ovrl'));
    EXPECT_TRUE(sequence.answers & frameIsNotPlain);
    // The overlay has the picture, but the pixels of the screen are still white.
    EXPECT_EQ(pixelAt(screen, 105, 105), white);
    // Somebody wants to copy the window.
    ASSERT_EQ(ICMSequenceSetInfo(nullptr, 'ovst', &port, sizeof port), noErr);
    EXPECT_EQ(pixelAt(screen, 105, 105), red);
    ASSERT_EQ(sequence.draw(green, blue), noErr);
    // The request brought only the picture of that moment to the screen. The green frame goes to
    // the overlay again and reaches the window when the sequence ends.
    EXPECT_EQ(pixelAt(screen, 105, 105), red);
  }
  EXPECT_EQ(pixelAt(screen, 105, 105), green);
  DisposePort(port);
}

TEST_F(ThroughConverter, FramesWaitForTheirTimeInAllStages) {
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  codec.can.moreFlags = codecReordersFrames;
  const TimeBase base = NewTimeBase();
  std::string heard;
  // Writes each call as error/flags, where the mask keeps the bits for source (1) and destination
  // (2). "0/1 " is a source that is done without an error.
  ICMCompletionProcRecord client{[](Word error, Word flags, Word told) -> ComponentResult {
                                   *told.to<std::string*>() += std::to_string(error.to<OSErr>()) + '/' +
                                                               std::to_string(flags.to<int>() & 3) + ' ';
                                   return noErr;
                                 },
                                 &heard};
  Sequence sequence(description, canvas.world);
  const auto schedule = [&](wide time) {
    const ICMFrameTimeRecord when{.value = time, .scale = 1, .base = base, .recordSize = sizeof when};
    return sequence.draw(red, blue, 0, &client, &when);
  };
  // Each stage has to be able to keep frames. The codec can, but the converter behind it has not
  // said so yet.
  EXPECT_EQ(schedule(9), frameNotScheduled) << "the converter cannot wait";
  converter.can.flags |= codecCompletesItself | codecKeepsFrames;
  SetDSequenceFlags(sequence, 2, 2);  // the codecs are asked again

  constexpr std::int16_t both = sourceIsDone | destinationIsDone;
  // Asks the time base in the record of the first frame that waits at the converter, so a frame
  // has to be waiting when this is called.
  const auto shownTime = [&] {
    TimeRecord time{};
    GetTimeBaseTime(converter.waiting[0].time->base, 0, &time);
    return time.value;
  };
  ASSERT_EQ(schedule(3), noErr);
  // The next draw overwrites codec.last, so the parameters of this frame are copied for its
  // completion later on.
  CodecDecompressParams late = codec.last;
  ASSERT_EQ(schedule(1), noErr);
  CodecDecompressParams early = codec.last;
  ASSERT_EQ(converter.waiting.size(), 2u);
  // The one that came last is shown first, in the place that the converter has for the first one.
  ICMDecompressComplete(early.sequence, noErr, both, &early.completion);
  EXPECT_EQ(shownTime(), 1);
  // The client hears that its data is free again, but not yet that the picture is shown: the
  // converter still holds the frame.
  EXPECT_EQ(heard, "0/1 ");
  CodecDecompressParams shown = converter.waiting[0];
  // The test acts for the converter here. It copies the entry first, because erase destroys it,
  // and then reports that the frame was shown.
  converter.waiting.erase(converter.waiting.begin());
  ICMDecompressComplete(shown.sequence, noErr, both, &shown.completion);
  EXPECT_EQ(heard, "0/1 0/2 ");
  // A frame that fails is dropped by the next stage, and the client hears why.
  heard.clear();
  ICMDecompressComplete(late.sequence, damagedFrame, both, &late.completion);
  EXPECT_TRUE(converter.waiting.empty());
  EXPECT_NE(heard.find(std::to_string(damagedFrame)), std::string::npos) << heard;
  EXPECT_EQ(CDSequenceBusy(sequence), 0);
  DisposeTimeBase(base);
}

// Looking for other ways takes seconds for a large picture, and a film has many that are alike.
TEST(Chains, ThatNobodyCanMakeAreSoughtOnce) {
  // No converter is registered here, so once the codec writes the inverted format there is no way
  // to the canvas.
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  const auto scale = [&](int factor) {
    MatrixRecord matrix = identityMatrix;
    ScaleMatrix(&matrix, factor * 0x10000, factor * 0x10000, 0, 0);
    SetDSequenceMatrix(sequence, &matrix);
  };
  codec.writesInverted = true;
  scale(2);
  EXPECT_NE(sequence.draw(green, blue), noErr);
  // Taken after the first failure, which had to ask the codec. The second frame has to fail
  // without asking again.
  const int asked = codec.asked;
  EXPECT_NE(sequence.draw(green, blue), noErr);
  EXPECT_EQ(codec.asked, asked);
  codec.writesInverted = false;
  // A changed matrix starts a new search, so an earlier failure does not stick to the sequence.
  scale(3);
  EXPECT_EQ(sequence.draw(green, blue), noErr);
  EXPECT_EQ(canvas.at(1, 1), green);
}

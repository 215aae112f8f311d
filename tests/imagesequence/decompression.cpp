/*
 * Draws frames of two colours through a decompression sequence and compares the pixels that end up
 * in a canvas or on the screens. A codec is registered first, then a sequence is begun for a port;
 * the first colour given to draw belongs to the left half of the image and the second to the right
 * half. Between frames the tests change the matrix, mask, matte, mode or the codec's answers, and
 * see whether the next frame follows. Others watch the completion and progress calls, which may
 * themselves change or end the sequence that is drawing.
 */
#include <cstring>
#include <memory>
#include <string>

#include "halves.h"
#include "host/clock.h"
#include "host/grevel/owned_rgn.h"
#include "host/testing/clock.h"
#include "host/testing/memory.h"

namespace {

// Gives the matrix that maps one rectangle onto the other: from image to twice it doubles both
// directions, and image column 10 lands on column 20 + 10 * 2 = 40.
MatrixRecord placed(const Rect& from, const Rect& to) {
  MatrixRecord matrix;
  RectMatrix(&matrix, &from, &to);
  return matrix;
}
// Rectangles list top, left, bottom, right: image is 20 wide and 10 high, twice covers columns 20
// to 59 and rows 10 to 29. canvas.at takes the column first.
constexpr Rect image{0, 0, 10, 20}, twice{10, 20, 30, 60};

}  // namespace

TEST(Decompression, ComesOutTheSameHoweverMuchTheCodecCanDo) {
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const MatrixRecord matrix = placed(image, twice);
  // The place without a corner.
  const OwnedRgn mask(NewRgn()), corner(NewRgn());
  RectRgn(mask.get(), &twice);
  // SetRectRgn takes left and top first, unlike a Rect: columns 20 to 29 of rows 10 to 19 are cut
  // out, which is why (25, 15) stays white below.
  SetRectRgn(corner.get(), 20, 10, 30, 20);
  DiffRgn(mask.get(), corner.get(), mask.get());
  constexpr std::uint32_t everything = codecCanScale | codecCanMask | codecCanExtract;
  // Each ability taken away has to be made up for through a buffer. The last case has them all and
  // still needs one, because of its own flag.
  for (const std::uint32_t flags : {everything, everything & ~codecCanScale, everything & ~codecCanMask, 0u,
                                    everything | codecNeedsBuffer}) {
    codec.can.flags = flags;
    const Canvas canvas;
    Sequence sequence(description, canvas.world, &matrix, mask.get());
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    GWorldPtr buffer = nullptr;
    // Only the codec that can do everything and asks for no buffer draws straight to the canvas;
    // for the others the sequence must have a buffer to hand out.
    EXPECT_EQ(GetDSequenceImageBuffer(sequence, &buffer) == noErr, flags != everything) << flags;
    EXPECT_EQ(canvas.at(25, 25), red) << flags;
    // Columns 39 and 41 lie on either side of the middle at 40, so a picture scaled or placed
    // wrongly by a few pixels shows here.
    EXPECT_EQ(canvas.at(39, 12), red) << flags;
    EXPECT_EQ(canvas.at(41, 12), blue) << flags;
    EXPECT_EQ(canvas.at(59, 29), blue) << flags;
    EXPECT_EQ(canvas.at(25, 15), white) << flags;
    EXPECT_EQ(canvas.at(60, 29), white) << flags;
    EXPECT_EQ(canvas.at(30, 9), white) << flags;
  }
}

// Such a codec gets a mask only as long as that leaves out nothing beside its rows.
TEST(Decompression, LetsCodecsLeaveOutRowsThemselves) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags = codecCanScale | codecCanExtract | codecCanMaskRows;
  const HalvesDescription description;
  const MatrixRecord matrix = placed(image, twice);
  const OwnedRgn mask(NewRgn());
  // The mask is as wide as the image and leaves out whole rows, 10 to 14 and 25 to 29, which this
  // codec can do without a buffer.
  SetRectRgn(mask.get(), 20, 15, 60, 25);
  const Canvas canvas;
  Sequence sequence(description, canvas.world, &matrix, mask.get());
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  GWorldPtr buffer = nullptr;
  EXPECT_NE(GetDSequenceImageBuffer(sequence, &buffer), noErr);
  EXPECT_EQ(canvas.at(20, 14), white);
  EXPECT_EQ(canvas.at(20, 15), red);
  EXPECT_EQ(canvas.at(59, 24), blue);
  EXPECT_EQ(canvas.at(59, 25), white);

  // Now columns 20 to 24 and 50 to 59 are left out, which leaving out rows cannot do. The codec
  // would draw over them if it were still given the work alone.
  SetRectRgn(mask.get(), 25, 10, 50, 30);
  ASSERT_EQ(SetDSequenceMask(sequence, mask.get()), noErr);
  ASSERT_EQ(sequence.draw(green, red), noErr);
  // Columns 24 and 50 are outside the new mask and keep the first frame, while row 12, which the
  // first mask left out, is drawn for the first time.
  EXPECT_EQ(canvas.at(24, 20), red);
  EXPECT_EQ(canvas.at(25, 12), green);
  EXPECT_EQ(canvas.at(49, 12), red);
  EXPECT_EQ(canvas.at(50, 20), blue);
}

TEST(Decompression, ConvertsPixelsThatTheCodecCannotWrite) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas(100, 100, 16);
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  // The canvas has 16 bits a pixel and the codec writes 32, so the frame has to go through a
  // buffer, and the answer flags tell of it.
  EXPECT_EQ(sequence.answers & frameMadeImageBuffer, frameMadeImageBuffer);
  EXPECT_EQ(canvas.at(5, 5), red);
  EXPECT_EQ(canvas.at(15, 5), blue);
}

TEST(Decompression, AsksTheCodecAgainOnlyAfterChanges) {
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  sequence.draw(red, blue);
  // Taken after the first frame, for which the codec had to be asked in any case.
  const int asked = codec.asked;
  sequence.draw(green, blue);
  EXPECT_EQ(codec.asked, asked);
  EXPECT_EQ(codec.last.conditionFlags & codecConditionAllNew, 0u);
  EXPECT_EQ(codec.last.frameNumber, 1);
  SetDSequenceAccuracy(sequence, 0x100);
  sequence.draw(green, blue);
  // Masked with all conditions, just the one for accuracy may be left: the change is told by
  // itself, not as if all were new. The plus turns the enumerator into a number for the
  // comparison.
  EXPECT_EQ(codec.last.conditionFlags & codecConditionAllNew, +codecConditionNewAccuracy);
  const MatrixRecord matrix = placed(image, twice);
  SetDSequenceMatrix(sequence, &matrix);
  sequence.draw(green, blue);
  EXPECT_GT(codec.asked, asked);
  EXPECT_EQ(codec.last.scale, 0x80);
  EXPECT_EQ(canvas.at(59, 29), blue);
  // The matrix stays, so the right half is still drawn where it was, in columns 40 to 59. The left
  // half of the place is not touched and keeps the green of the frame before.
  constexpr Rect rightHalf{0, 10, 10, 20};
  SetDSequenceSrcRect(sequence, &rightHalf);
  sequence.draw(red, red);
  EXPECT_EQ(canvas.at(59, 29), red);
  EXPECT_EQ(canvas.at(21, 11), green);
}

// The client then draws it at once.
TEST(Decompression, ForgetsNoChangeWhenAFrameIsRefused) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  const OwnedRgn left(NewRgn()), right(NewRgn());
  SetRectRgn(left.get(), 0, 0, 10, 10);
  SetRectRgn(right.get(), 10, 0, 20, 10);
  Sequence sequence(description, canvas.world, nullptr, left.get());
  ASSERT_EQ(sequence.draw(red, red), noErr);
  SetDSequenceMask(sequence, right.get());
  // The frame is meant for time 1 of a time base that has just been made, so it would have to be
  // scheduled, which is refused here.
  const ICMFrameTimeRecord later{.value = 1, .scale = 1, .base = NewTimeBase(), .recordSize = sizeof later};
  EXPECT_EQ(sequence.draw(blue, blue, 0, nullptr, &later), frameNotScheduled);
  // The mask was changed before the refused frame. Had that frame used up the change, this one
  // would still be drawn through the left mask and turn (5, 5) blue.
  ASSERT_EQ(sequence.draw(blue, blue), noErr);
  EXPECT_EQ(canvas.at(5, 5), red);
  EXPECT_EQ(canvas.at(15, 5), blue);
  DisposeTimeBase(later.base);
}

TEST(Decompression, ShowsAFrameLater) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  // Nothing has been decoded yet that could be shown.
  EXPECT_EQ(sequence.draw(red, blue, frameOnlyUpdatesScreen), cannotShowAgain);
  ASSERT_EQ(sequence.draw(red, blue, frameUpdatesNoScreen), noErr);
  EXPECT_EQ(canvas.at(5, 5), white);
  // The green given here must not appear: the frame is not decoded, and the red and blue that were
  // kept come to the screen.
  ASSERT_EQ(sequence.draw(green, green, frameOnlyUpdatesScreen), noErr);
  EXPECT_EQ(canvas.at(5, 5), red);
  ASSERT_EQ(sequence.draw(green, blue), noErr);
  EXPECT_EQ(canvas.at(5, 5), green);
  // What was kept has the colours for another gamma.
  ASSERT_EQ(sequence.draw(red, blue, frameUpdatesNoScreen), noErr);
  // The change falls between keeping the frame and showing it, so the kept pixels no longer fit
  // and the frame must be drawn anew.
  KMSetPixMapHandleRequestedGammaLevel(GetPortPixMap(canvas.world), 0x10000);
  EXPECT_EQ(sequence.draw(red, blue, frameOnlyUpdatesScreen), cannotShowAgain);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(canvas.at(5, 5), red);
}

TEST(Decompression, MayHaveToDoWithTheCodecsThatAreThere) {
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  // No codec has been chosen before the first frame, so there is none to keep. With
  // frameMayEndOtherwise the same frame returns noErr.
  EXPECT_EQ(sequence.draw(red, blue, frameKeepsCodecs), cannotShowAgain);
  EXPECT_EQ(sequence.draw(red, blue, frameKeepsCodecs | frameMayEndOtherwise), noErr);
  // Both places are 40 by 20 and differ only in their top, 10 and 30, so codecs chosen for the one
  // will also do for the other.
  const MatrixRecord scaled = placed(image, twice), moved = placed(image, {30, 20, 50, 60});
  SetDSequenceMatrix(sequence, &scaled);
  ASSERT_EQ(sequence.draw(green, blue, frameKeepsCodecs), noErr);
  EXPECT_EQ(canvas.at(25, 25), green);
  // Now another codec has to scale the image.
  codec.can.flags &= ~codecCanScale;
  // A new accuracy makes the sequence ask the codec again; without such a change it would not
  // learn that scaling is gone.
  SetDSequenceAccuracy(sequence, 0x100);
  EXPECT_EQ(sequence.draw(red, blue, frameKeepsCodecs), cannotShowAgain);
  // The refusal comes before anything is drawn, so the green of the last frame is still there.
  EXPECT_EQ(canvas.at(25, 25), green);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(canvas.at(25, 25), red);
  SetDSequenceMatrix(sequence, &moved);
  // The frame before was drawn without frameKeepsCodecs and could choose anew. Its choice scales
  // to the same size, so a mere move needs no other codec.
  ASSERT_EQ(sequence.draw(green, blue, frameKeepsCodecs), noErr);
  EXPECT_EQ(canvas.at(25, 45), green);
}

TEST(Decompression, TellsOfFramesThatMixWithWhatIsThere) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, red), noErr);
  EXPECT_FALSE(sequence.answers & frameIsNotPlain);
  constexpr RGBColor half{0x8000, 0x8000, 0x8000};
  // Blending mixes the frame with the pixels below it, so the result depends on more than the
  // frame, unlike a plain copy.
  SetDSequenceTransferMode(sequence, blendMode, &half);
  ASSERT_EQ(sequence.draw(red, red), noErr);
  EXPECT_TRUE(sequence.answers & frameIsNotPlain);
}

TEST(Decompression, GoesOnWithAnotherCodecAfterAStrangeError) {
  HalvesCodec &first = addHalvesCodec(), &second = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  first.answer = noFrameData;  // not the codec's fault
  EXPECT_EQ(sequence.draw(red, blue), noFrameData);
  // The same error again shows that the sequence has stayed with the first codec; the second would
  // have drawn the frame.
  EXPECT_EQ(sequence.draw(red, blue), noFrameData);
  first.answer = -1;
  // The frame that meets the strange error is lost and its error is returned; the change to the
  // second codec shows with the frame after it.
  EXPECT_EQ(sequence.draw(red, blue), -1);
  EXPECT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(second.drawn, 1);
  EXPECT_EQ(canvas.at(5, 5), red);
  // Where there is no other codec, the same one gets another chance.
  second.answer = first.answer = -1;
  EXPECT_EQ(sequence.draw(red, blue), -1);
  // This leaves only the second codec, which has just failed too. It must be tried again
  // nevertheless, or the sequence could not go on.
  UnregisterComponent(first.component);
  second.answer = noErr;
  EXPECT_EQ(sequence.draw(green, blue), noErr);
  EXPECT_EQ(canvas.at(5, 5), green);
}

// The second screen may need a buffer where the first one does not.
TEST(Decompression, ReachesScreensOfDifferentDepths) {
  addHalvesCodec();
  // The port begins at column 50 and row 20 of the screens and crosses the border between them at
  // column 100.
  constexpr Rect place{20, 50, 90, 180};
  const HalvesDescription description;
  // Columns 40 to 59 of the port are 90 to 109 of the screens. The middle of the image falls on
  // the border, so each screen gets one colour.
  const MatrixRecord matrix = placed(image, {10, 40, 20, 60});
  constexpr std::int16_t depths[][2] = {{32, 16}, {16, 32}, {16, 16}};
  for (const auto& [left, right] : depths) {
    SCOPED_TRACE(testing::Message() << left << " and " << right);
    const ScreenSetup screens[] = {{{0, 0, 100, 100}, left}, {{0, 100, 100, 200}, right}};
    ConfigureScreens(screens, 2);
    const CGrafPtr port = NewScreenPort(&place);
    Sequence sequence(description, port, &matrix);
    // The first frame sets up what each screen needs, and the second has to reach both with what
    // is already there.
    for (const std::uint32_t color : {red, blue}) {
      ASSERT_EQ(sequence.draw(color, green), noErr);
      EXPECT_EQ(pixelAt(*(*GetMainDevice())->pixMap, 95, 35), color);
      EXPECT_EQ(pixelAt(*(*GetNextDevice(GetMainDevice()))->pixMap, 105, 35), green);
    }
    DisposePort(port);
  }
}

TEST(Decompression, ReachesAllScreensUnderTheImage) {
  HalvesCodec& codec = addHalvesCodec();
  const ScreenSetup screens[] = {{{0, 0, 100, 100}, 32}, {{0, 100, 100, 200}, 32}};
  ConfigureScreens(screens, 2);
  constexpr Rect place{20, 50, 90, 180};
  const CGrafPtr port = NewScreenPort(&place);
  const HalvesDescription description;
  const MatrixRecord matrix = placed(image, {10, 40, 20, 60});
  {
    Sequence sequence(description, port, &matrix);
    int completed = 0;
    ICMCompletionProcRecord completion{
        [](Word, Word, Word count) -> ComponentResult { return ++*count.to<int*>(), noErr; }, &completed};
    ASSERT_EQ(sequence.draw(red, blue, 0, &completion), noErr);
    // The codec draws once for each screen, but the client must hear of the whole frame a single
    // time.
    EXPECT_EQ(codec.drawn, 2);
    EXPECT_EQ(completed, 1);
    const PixMap *left = *(*GetMainDevice())->pixMap, *right = *(*GetNextDevice(GetMainDevice()))->pixMap;
    EXPECT_EQ(pixelAt(left, 95, 35), red);
    EXPECT_EQ(pixelAt(right, 105, 35), blue);
    EXPECT_EQ(pixelAt(right, 105, 45), white);
    // The cursor must be free to be shown everywhere again once the frame is done.
    EXPECT_TRUE(GetCursorState().keptOutOf.empty());

    const ICMFrameTimeRecord later{.value = 1, .scale = 1, .base = NewTimeBase(), .recordSize = sizeof later};
    EXPECT_EQ(sequence.draw(red, blue, 0, nullptr, &later), frameNotScheduled);
    // The place lies outside the port, so nothing is drawn. The completion is called all the same,
    // since a client may wait for it to let go of its data.
    const MatrixRecord away = placed(image, {200, 400, 210, 420});
    SetDSequenceMatrix(sequence, &away);
    EXPECT_EQ(sequence.draw(red, blue, 0, &completion), emptyImage);
    EXPECT_EQ(completed, 2);
    DisposeTimeBase(later.base);
  }
  // The block above ends the sequence first, so that it does not outlive the port it draws to.
  DisposePort(port);
}

TEST(Decompression, UsesTheMatte) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas, matte(20, 10, 8);
  constexpr Rect top{0, 0, 5, 20};
  // This goes to the matte, the canvas made last. Its rows 0 to 4 let the image through and the
  // others hold it back, so row 2 is red and row 7 stays white.
  PaintRect(&top);
  Sequence sequence(description, canvas.world);
  SetDSequenceMatte(sequence, GetPortPixMap(matte.world), nullptr);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(canvas.at(5, 2), red);
  EXPECT_EQ(canvas.at(5, 7), white);
}

TEST(Decompression, IsRecorded) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas, matte(20, 10, 8);
  // A grey matte lets both frame and background through, so the left pixel is neither red nor
  // white.
  constexpr RGBColor grey{0x8000, 0x8000, 0x8000};
  RGBForeColor(&grey);
  PaintRect(&image);
  // Painting the matte needed its port; the picture has to be recorded in the port that the
  // sequence draws to.
  SetGWorld(canvas.world, nullptr);
  constexpr Rect all{0, 0, 100, 100}, place{10, 20, 30, 60};
  const MatrixRecord matrix = placed(image, place);
  for (const bool hasMatte : {true, false}) {
    for (const std::uint16_t flags : {std::uint16_t{0}, std::uint16_t{frameUsesImageBuffer}}) {
      SCOPED_TRACE(testing::Message() << (hasMatte ? "matte, " : "") << "flags " << flags);
      Sequence sequence(description, canvas.world, &matrix);
      if (hasMatte) SetDSequenceMatte(sequence, GetPortPixMap(matte.world), nullptr);
      ASSERT_EQ(sequence.draw(red, blue, flags), noErr);
      // The colours of an ordinary frame are the measure for the replayed one, as the mixture with
      // the matte is not a fixed value.
      const std::uint32_t left = canvas.at(25, 15), right = canvas.at(55, 25);
      ASSERT_EQ(left != red, hasMatte);
      ASSERT_NE(left, white);
      // Without this the pixels of the first frame would pass for the replayed ones.
      EraseRect(&all);
      const PicHandle picture = OpenPicture(&all);
      ASSERT_EQ(sequence.draw(red, blue, flags), noErr);
      ClosePicture();
      EXPECT_EQ(canvas.at(25, 15), white) << "it is only recorded";
      DrawPicture(picture, &all);
      KillPicture(picture);
      EXPECT_EQ(canvas.at(25, 15), left);
      EXPECT_EQ(canvas.at(55, 25), right);
      EXPECT_EQ(canvas.at(61, 15), white);
      EraseRect(&all);
      ASSERT_EQ(sequence.draw(blue, red, flags), noErr);
      // The colours are swapped, so the left pixel must now equal the earlier right one. That
      // holds with the matte too, since it is equally grey all over.
      EXPECT_EQ(canvas.at(25, 15), right) << "the next one is drawn";
      EraseRect(&all);
    }
  }
}

TEST(Decompression, RefusesFramesWhenSomethingIsGone) {
  addHalvesCodec();
  const HalvesDescription description;
  enum Gone { world, matte, mask };
  for (const Gone gone : {world, matte, mask}) {
    SCOPED_TRACE(gone);
    auto canvas = std::make_unique<Canvas>(), greys = std::make_unique<Canvas>(20, 10, 8);
    OwnedRgn place(NewRgn());
    RectRgn(place.get(), &image);
    Sequence sequence(description, canvas->world, nullptr, place.get());
    SetDSequenceMatte(sequence, GetPortPixMap(greys->world), nullptr);
    // A frame must succeed while all three are there, or the error further down would prove
    // nothing.
    ASSERT_EQ(sequence.draw(red, blue), noErr);
    if (gone == world) canvas.reset();
    if (gone == matte) greys.reset();
    if (gone == mask) place.reset();
    int completed = 0;
    ICMCompletionProcRecord completion{
        [](Word, Word, Word count) -> ComponentResult { return ++*count.to<int*>(), noErr; }, &completed};
    // The refused frame still calls its completion, once, so that a client waiting for it is not
    // left hanging.
    EXPECT_EQ(sequence.draw(red, blue, 0, &completion), paramErr);
    EXPECT_EQ(completed, 1);
    // Only the port is to be locked here, so a lost mask or matte does not matter.
    EXPECT_EQ(ICMSequenceLockBits(sequence, nullptr, lockTakesPort), gone == world ? paramErr : noErr);
    ICMSequenceUnlockBits(sequence, lockTakesPort);
  }
}

TEST(Decompression, ReportsProgressOfLongWork) {
  // With the clock standing still, work counts as long only where codec.seconds says so.
  const StoppedClock clock;
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  struct Client {
    std::string heard;
    bool stops;
  } client{"", false};
  const ICMProgressProcRecord progress{[](Word message, Word, Word reference) -> ComponentResult {
                                         auto* told = reference.to<Client*>();
                                         // Messages are kept as digits: 0 opens the progress, 1
                                         // updates it and 2 closes it. A long frame gives "0112",
                                         // with two updates.
                                         told->heard += static_cast<char>('0' + message.to<int>());
                                         return told->stops && message == Word(1) ? -1 : 0;
                                       },
                                       &client};
  SetSequenceProgressProc(sequence, &progress);
  EXPECT_EQ(sequence.draw(red, blue), noErr);
  // Short work is not worth opening the progress, but its end is still told.
  EXPECT_EQ(client.heard, "2");
  client.heard.clear();
  EXPECT_EQ(sequence.draw(red, blue, frameReportsAtOnce), noErr);
  EXPECT_EQ(client.heard, "0112");
  codec.seconds = 3;
  client.heard.clear();
  EXPECT_EQ(sequence.draw(red, blue), noErr);
  EXPECT_EQ(client.heard, "0112");
  client = {"", true};
  EXPECT_EQ(sequence.draw(red, blue), codecAborted);
  // The client stops at its first update, so the second never comes, yet the progress that was
  // opened is closed.
  EXPECT_EQ(client.heard, "012");

  // Who hears of it may have heard enough, and may end the sequence.
  static int timesHeard = 0;
  const ICMProgressProcRecord once{[](Word, Word, Word itsSequence) -> ComponentResult {
                                     ++timesHeard;
                                     return SetSequenceProgressProc(itsSequence.to<ICMSequence>(), nullptr);
                                   },
                                   ICMSequence(sequence)};
  SetSequenceProgressProc(sequence, &once);
  EXPECT_EQ(sequence.draw(red, blue), noErr);
  // The frame is still a long one and would send more messages. Once the procedure has removed
  // itself in the first, the rest must not reach it.
  EXPECT_EQ(timesHeard, 1);
  const ICMProgressProcRecord ending{
      [](Word, Word, Word ended) -> ComponentResult { return CDSequenceEnd(ended.to<ICMSequence>()); },
      ICMSequence(sequence)};
  SetSequenceProgressProc(sequence, &ending);
  // The sequence ends inside this call, which must still return. Its result is left open; what
  // counts is that the next frame finds no sequence.
  sequence.draw(red, blue);
  EXPECT_EQ(sequence.draw(red, blue), paramErr);
}

// Whoever hears of the progress disposes of the world, also one that the frame only reaches by a buffer.
TEST(Decompression, EndsWithItsWorld) {
  const StoppedClock clock;
  HalvesCodec& codec = addHalvesCodec();
  codec.seconds = 3;
  const HalvesDescription description;
  // The codec can write 32-bit pixels straight to the world, while 16-bit ones need a buffer, so
  // the loss shows at a different step.
  for (const std::int16_t depth : {32, 16}) {
    constexpr Rect bounds{0, 0, 100, 100};
    GWorldPtr world = nullptr;
    ASSERT_EQ(KMNewGWorld(&world, depth, &bounds, nullptr, nullptr, 0), noErr);
    Sequence sequence(description, world);
    const ICMProgressProcRecord ending{[](Word message, Word, Word world) -> ComponentResult {
                                         // Done at the opening message only, as later ones would
                                         // dispose of the world a second time. The test itself
                                         // must not dispose of it either.
                                         if (message == Word(0)) DisposeGWorld(world.to<GWorldPtr>());
                                         return noErr;
                                       },
                                       world};
    SetSequenceProgressProc(sequence, &ending);
    EXPECT_EQ(sequence.draw(red, blue), paramErr);
  }
}

// Other handles lie where the pixel map of its world was.
TEST(Decompression, FindsNoOtherPixelsWhenItsWorldIsLongGone) {
  addHalvesCodec();
  const HalvesDescription description;
  constexpr Rect bounds{0, 0, 100, 100};
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  Sequence sequence(description, world);
  const PixMapHandle pixels = GetPortPixMap(world);
  DisposeGWorld(world);
  constexpr Size size = 400;
  // Once the world is gone the handle leads to null, until a new block gets its place. Handles are
  // made until that happens, with a limit so that the test ends.
  for (int i = 0; i < 20'000 && !*pixels; ++i) {
    const Handle other = QRMemNewHandle(size);
    // The filling is no sensible pixel map, so a sequence that followed the old handle would not
    // find pixels by luck.
    std::memset(*other, 'x', size);
    // The block that got the old place has to stay there for the frame below; the others are given
    // back.
    if (other != reinterpret_cast<Handle>(pixels)) QRMemDisposeHandle(other);
  }
  ASSERT_NE(*pixels, nullptr);
  EXPECT_EQ(sequence.draw(red, blue), paramErr);
}

// Whoever hears of the progress changes how the frame is drawn, while its buffers are in use.
TEST(Decompression, ChangesItsModeWithTheNextFrame) {
  const StoppedClock clock;
  HalvesCodec& codec = addHalvesCodec();
  codec.seconds = 3;
  const HalvesDescription description;
  // At 16 bits the frame goes through a buffer, which the change of mode must not take away in the
  // middle of the work.
  const Canvas canvas(100, 100, 16);
  Sequence sequence(description, canvas.world);
  const ICMProgressProcRecord progress{[](Word, Word, Word changed) -> ComponentResult {
                                         constexpr RGBColor half{0x8000, 0x8000, 0x8000};
                                         return SetDSequenceTransferMode(changed.to<ICMSequence>(), blendMode,
                                                                         &half);
                                       },
                                       ICMSequence(sequence)};
  SetSequenceProgressProc(sequence, &progress);
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  // The mode was changed during this frame, which is still a plain copy. The next is blended, so
  // blue over red gives neither of the two.
  EXPECT_EQ(canvas.at(5, 5), red);
  ASSERT_EQ(sequence.draw(blue, red), noErr);
  EXPECT_NE(canvas.at(5, 5), red);
  EXPECT_NE(canvas.at(5, 5), blue);
}

TEST(Decompression, MirrorsAndTurnsPartsOfAnImage) {
  addHalvesCodec();
  const HalvesDescription description;
  constexpr Rect part{2, 5, 8, 15};
  MatrixRecord mirrored = identityMatrix, turned = identityMatrix;
  // The matrix gives x = 50 - x: image column 7 comes to 43 and column 12 to 38, so red is now on
  // the right.
  mirrored.a = -0x10000;
  mirrored.tx = 50 * 0x10000;
  // The quarter turn makes x negative, and the move by 50 brings it back: the point (7, 4) comes
  // to (46, 7).
  RotateMatrix(&turned, 90 * 0x10000, 0, 0);
  TranslateMatrix(&turned, 50 * 0x10000, 0);
  const struct {
    MatrixRecord matrix;
    // All three are given in the image, where part covers columns 5 to 14. Columns 2 and 17 belong
    // to the image but not to the part.
    FixedPoint left, right, outside;  // in the image
  } cases[] = {{mirrored, {7 << 16, 4 << 16}, {12 << 16, 4 << 16}, {2 << 16, 4 << 16}},
               {turned, {7 << 16, 4 << 16}, {12 << 16, 4 << 16}, {17 << 16, 4 << 16}}};
  for (const auto& [matrix, left, right, outside] : cases) {
    const Canvas canvas;
    ICMSequence sequence = nullptr;
    ASSERT_EQ(DecompressSequenceBegin(&sequence, description, canvas.world, nullptr, &part, &matrix, copyMode,
                                      nullptr, 0, 0x200, anyCodec),
              noErr);
    const Halves halves{red, blue};
    EXPECT_EQ(DecompressSequenceFrameS(sequence, &halves, sizeof halves, 0, nullptr, nullptr), noErr);
    // The matrix gets a new name in the capture, because C++17 does not let a lambda capture a
    // structured binding by itself.
    const auto colorAt = [&, &matrix = matrix](FixedPoint point) {
      TransformFixedPoints(&matrix, &point, 1);
      return canvas.at(static_cast<std::int16_t>(point.x >> 16), static_cast<std::int16_t>(point.y >> 16));
    };
    EXPECT_EQ(colorAt(left), red);
    EXPECT_EQ(colorAt(right), blue);
    EXPECT_EQ(colorAt(outside), white);
    CDSequenceEnd(sequence);
  }
}

TEST(Decompression, DrawsAllOfAPartWhoseRowsAreMissingInASmallerPicture) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can = {.flags = codecChoosesSize, .wantedPixelSize = 32};
  // The codec's own picture is 10 by 5, half the described size, so each of its pixels stands for
  // two by two of the image.
  codec.ownWidth = 10;
  codec.ownHeight = 5;
  const HalvesDescription description(20, 10);
  // Odd edges fall inside the codec's pixels: column 5 is at 2.5 of its columns. The last part is
  // a single image pixel, a quarter of one of the codec's.
  for (const Rect part : {Rect{2, 4, 8, 16}, Rect{3, 5, 8, 16}, Rect{2, 4, 7, 15}, Rect{3, 5, 4, 6}}) {
    const Canvas canvas;
    ICMSequence sequence = nullptr;
    ASSERT_EQ(DecompressSequenceBegin(&sequence, description, canvas.world, nullptr, &part, nullptr, copyMode,
                                      nullptr, 0, 0x200, anyCodec),
              noErr);
    const Halves halves{red, red};
    EXPECT_EQ(DecompressSequenceFrameS(sequence, &halves, sizeof halves, 0, nullptr, nullptr), noErr);
    for (std::int16_t v = 0; v < 10; ++v) {
      for (std::int16_t h = 0; h < 20; ++h) {
        // Every pixel of the image is compared, since rounding a part inwards would leave white at
        // its edges and rounding it outwards would paint beside it.
        EXPECT_EQ(canvas.at(h, v), PtInRect({v, h}, &part) ? red : white) << h << ", " << v;
      }
    }
    CDSequenceEnd(sequence);
  }
}

TEST(Decompression, MovesATurnedImageInsideItsMask) {
  addHalvesCodec();
  const HalvesDescription description(40, 20);
  const Canvas canvas;
  const OwnedRgn round(NewRgn());
  constexpr Rect all{0, 0, 100, 100};
  OpenRgn();
  FrameOval(&all);
  CloseRgn(round.get());
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, 10 * 0x10000, 40 * 0x10000);
  // The image has been moved to (10, 40) and is 40 by 20, so (30, 50) is its middle and stays in
  // place as it turns by 30 degrees.
  RotateMatrix(&matrix, 30 * 0x10000, 30 * 0x10000, 50 * 0x10000);
  Sequence sequence(description, canvas.world, &matrix, round.get());
  ASSERT_EQ(sequence.draw(red, red), noErr);
  EXPECT_EQ(canvas.at(30, 50), red);
  EXPECT_EQ(canvas.at(70, 50), white);
  // Only the place changes, by 40 columns, and the turn remains. What was prepared for the old
  // place must not hide the image at the new one, around (70, 50).
  TranslateMatrix(&matrix, 40 * 0x10000, 0);
  SetDSequenceMatrix(sequence, &matrix);
  ASSERT_EQ(sequence.draw(blue, blue), noErr);
  EXPECT_EQ(canvas.at(70, 50), blue);
  EXPECT_EQ(canvas.at(60, 45), blue);
}

TEST(Decompression, MovesAnImageUnderTheEdgeOfItsMask) {
  addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  const OwnedRgn mask(NewRgn());
  SetRectRgn(mask.get(), 0, 0, 100, 30);
  Sequence sequence(description, canvas.world, nullptr, mask.get());
  ASSERT_EQ(sequence.draw(red, red), noErr);
  // The mask ends below row 29. At 25 the image covers rows 25 to 34 and is cut off; at 10 it
  // covers 10 to 19 and the whole of it is seen.
  for (const std::int16_t top : {25, 10}) {
    MatrixRecord matrix = identityMatrix;
    TranslateMatrix(&matrix, 40 * 0x10000, top * 0x10000);
    SetDSequenceMatrix(sequence, &matrix);
    ASSERT_EQ(sequence.draw(red, red), noErr);
    EXPECT_EQ(canvas.at(45, top), red);
    EXPECT_EQ(canvas.at(45, 31), white);
  }
}

// A frame is drawn, or its error is told; the next one is there again.
TEST(Decompression, GoesOnAfterAMomentWithoutMemory) {
  addHalvesCodec();
  const HalvesDescription description;
  const OwnedRgn mask(NewRgn());
  constexpr Rect all{0, 0, 50, 50};
  OpenRgn();
  FrameOval(&all);
  CloseRgn(mask.get());
  int n = 0;
  // Each round lets a later request for memory fail. The first round in which the frame needs
  // fewer requests than n has no failure and ends the loop.
  for (bool happened = true; happened;) {
    SCOPED_TRACE(++n);
    const Canvas canvas;
    Sequence sequence(description, canvas.world, nullptr, mask.get());
    ASSERT_EQ(sequence.draw(green, green), noErr);
    MatrixRecord matrix = identityMatrix;
    TranslateMatrix(&matrix, 10 * 0x10000, 10 * 0x10000);
    // The image now covers columns 10 to 49 and rows 10 to 19. The new size makes the sequence
    // prepare again, which is where memory is needed.
    ScaleMatrix(&matrix, 0x20000, 0x10000, 10 * 0x10000, 10 * 0x10000);
    SetDSequenceMatrix(sequence, &matrix);
    OSErr error;
    {
      const MemoryFailure failure(n);
      error = sequence.draw(red, red);
      // Asked before the block ends, which also ends the failures, so that the blue frame has
      // memory again.
      happened = failure.happened();
    }
    EXPECT_TRUE(error != noErr || canvas.at(25, 15) == red);
    // Whatever the failed frame left half done must not be taken for finished: this one has to
    // succeed without any new setting.
    ASSERT_EQ(sequence.draw(blue, blue), noErr);
    EXPECT_EQ(canvas.at(25, 15), blue);
  }
  // At least ten rounds had a failure; with fewer, the test would hardly have reached the steps it
  // is meant for.
  EXPECT_GT(n, 10);
}

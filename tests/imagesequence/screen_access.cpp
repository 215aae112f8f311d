/*
 * Draws sequences into a port on the screen and checks how their frames get on with whatever else
 * happens there. The fixture stops the clock and schedules frames on a time base, so that a frame
 * waits until the test locks its pixels, completes it or paints over it. The test thereby plays
 * both the codec, through the completion it was handed, and the other programs that draw. The
 * final test needs no screen: it installs video outputs on an offscreen canvas and watches which
 * of two codecs draws.
 */
#include "imagesequence/screens/screen_access.h"

#include "halves.h"
#include "host/clock.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/screen_use.h"
#include "host/testing/clock.h"
#include "host/windows.h"
#include "kinemo/calls/video_output.h"

namespace {

struct OnScreen : ::testing::Test {
  OnScreen() { codec.can.flags |= codecCompletesItself | codecKeepsFrames; }
  ~OnScreen() override { DisposePort(port); }

  OSErr schedule(Sequence& sequence) {
    // The frame is due at one second on a time base that nothing here starts, so it stays waiting
    // after the call.
    const ICMFrameTimeRecord time{.value = 1, .scale = 1, .base = base, .recordSize = sizeof time};
    return sequence.draw(red, blue, 0, nullptr, &time);
  }
  // This draws past the sequence, in the port's own coordinates, where the frame covers 10 rows
  // and 20 columns from the corner.
  void paintOver(const Rect& rect) {
    SetGWorld(port, nullptr);
    PaintRect(&rect);
  }

  const StoppedClock clock;
  static constexpr Rect place{100, 100, 200, 200};
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const CGrafPtr port = NewScreenPort(&place);
  const TimeBase base = NewTimeBase();
};

// The count is not set back, so the figures expected below are running totals.
int overdrawn = 0;
ComponentResult count(Word, Word, Word, Word) { return ++overdrawn, noErr; }

}  // namespace

TEST_F(OnScreen, FramesThatWaitAreDroppedWhenOthersDrawOverTheirPlace) {
  ICMSetSequenceOverdrawnCallback(count, nullptr);
  Sequence sequence(description, port), other(description, port);
  ASSERT_EQ(schedule(sequence), noErr);
  // This rect begins at row 50, well below the frame, so the frame goes on waiting. The next one
  // meets it in rows 5 to 9.
  paintOver({50, 50, 60, 60});
  EXPECT_EQ(codec.flushed, 0);
  paintOver({5, 5, 60, 60});
  EXPECT_EQ(codec.flushed, 1);
  EXPECT_EQ(overdrawn, 1);
  // Nothing waits any more, so drawing there again is not reported.
  paintOver({5, 5, 60, 60});
  EXPECT_EQ(overdrawn, 1);

  ASSERT_EQ(schedule(sequence), noErr);
  // Sequences that share this number may draw over each other without dropping frames. Setting it
  // to 0 for one of them ends that, and its next draw drops the frame that waits.
  const std::uint32_t buddies = 5;
  for (const ICMSequence each : {ICMSequence{sequence}, ICMSequence{other}}) {
    ICMSequenceSetInfo(each, 'budt', &buddies, sizeof buddies);
  }
  ASSERT_EQ(other.draw(green, green), noErr);
  EXPECT_EQ(overdrawn, 1);
  const std::uint32_t none = 0;
  ICMSequenceSetInfo(other, 'budt', &none, sizeof none);
  ASSERT_EQ(other.draw(green, green), noErr);
  EXPECT_EQ(overdrawn, 2);
}

TEST_F(OnScreen, CodecsFindThePixelsWhenAFramesTimeHasCome) {
  Sequence sequence(description, port);
  PixMap pixels{};
  // Without a scheduled frame there is nothing to lock.
  EXPECT_EQ(ICMSequenceLockBits(sequence, &pixels, 0), paramErr);
  ASSERT_EQ(schedule(sequence), noErr);
  ASSERT_EQ(ICMSequenceLockBits(sequence, &pixels, lockShieldsCursor), noErr);
  EXPECT_EQ(pixels.baseAddr, (**(**GetMainDevice()).pixMap).baseAddr);
  // The base address is that of the whole screen while the port starts at column 100, so the
  // bounds shift by -100 to bring the port's column 0 to screen column 100.
  EXPECT_EQ(pixels.bounds.left, -100);
  // The shield is in screen coordinates: the frame's 10 by 20 pixels moved by 100 each way.
  EXPECT_EQ(GetCursorState().keptOutOf, (std::vector<Rect>{{100, 100, 110, 120}}));
  const OwnedRgn dirty(NewRgn());
  // The dirty region is emptied first, so what it holds afterwards comes from unlocking.
  GVSetDirtyRegion(port, dirty.get());
  EXPECT_EQ(ICMSequenceUnlockBits(sequence, 0), noErr);
  GVGetDirtyRegion(port, dirty.get());
  Rect shown;
  GetRegionBounds(dirty.get(), &shown);
  EXPECT_EQ(shown, (Rect{0, 0, 10, 20}));
  ICMDecompressComplete(sequence, noErr, sourceIsDone | destinationIsDone, &codec.last.completion);
  EXPECT_TRUE(GetCursorState().keptOutOf.empty());
}

TEST_F(OnScreen, WhatACodecDrawsAfterItsCallIsShownThen) {
  codec.holdsFrames = true;
  ICMCompletionProcRecord client{[](Word, Word, Word) -> ComponentResult { return noErr; }, nullptr};
  Sequence sequence(description, port);
  ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr);
  std::vector<Rect> drawn;
  takeDrawnRects(drawn);
  // The test finishes the frame in the codec's place, with the sequence and completion the codec
  // was given in its last call.
  ICMDecompressComplete(codec.last.sequence, noErr, sourceIsDone | destinationIsDone, &codec.last.completion);
  takeDrawnRects(drawn);
  EXPECT_EQ(drawn.size(), 1u);
}

TEST_F(OnScreen, WhatACodecShowsBesideTheWindowIsDrawnAgainWhereTheWindowWent) {
  codec.can.flags |= codecFollowsWindow;
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &place, &window), noErr);
  ShowWindow(window);
  Sequence sequence(description, GetWindowPort(window));
  ASSERT_EQ(sequence.draw(red, blue), noErr);
  // This uses up the update that showing the window caused, so that the later one holds just what
  // the move made stale.
  BeginUpdate(window);
  EndUpdate(window);
  EXPECT_EQ(WindowMoved(port), noErr);
  EXPECT_EQ(WindowMoved(GetWindowPort(window)), noErr);
  const OwnedRgn stale(NewRgn());
  BeginUpdate(window);
  // Between the two update calls the visible region is cut down to what needs drawing, which is
  // why it is read here.
  GetPortVisRgn(GetWindowPort(window), stale.get());
  EndUpdate(window);
  Rect bounds;
  GetRegionBounds(stale.get(), &bounds);
  EXPECT_EQ(bounds, (Rect{0, 0, 10, 20}));
  DisposeWindow(window);
}

namespace {

Component preferred = nullptr;
OSErr listCodecs(Word, Word, Word, Handle* list, Word, Word) {
  // The list is a handle that holds a single component, the codec this output prefers.
  return QRMemPtrToHand(&preferred, list, sizeof preferred);
}
constexpr ComponentOperation operations[] = {
    {KMVideoOutputGetVideoOutputTransferCodecListSelector, receiveCall<listCodecs>}};

}  // namespace

TEST(VideoOutputs, ChooseCodecsForTheirPort) {
  HalvesCodec &first = addHalvesCodec(), &second = addHalvesCodec();
  preferred = second.component;
  const ComponentRegistration registration{{'vout', 'test', 'test', 0, 0}, 1, "Output", operations, {}};
  const OwnedInstance output(OpenComponent(RegisterComponent(registration)));
  const OwnedInstance another(OpenComponent(RegisterComponent(registration)));
  const Canvas canvas;
  const HalvesDescription description;
  Sequence sequence(description, canvas.world);
  sequence.draw(red, blue);
  EXPECT_EQ(first.drawn, 1);
  EXPECT_EQ(ICMInstallVideoOutput(output, 0, canvas.world, nullptr), noErr);
  // A port takes one output at a time, so the second is refused and the first stays.
  EXPECT_EQ(ICMInstallVideoOutput(another, 0, canvas.world, nullptr), videoOutputTaken);
  // The sequence began before the output came, yet it changes codec at its next frame, and goes
  // back to the first once the output is removed.
  sequence.draw(red, blue);
  EXPECT_EQ(second.drawn, 1);
  Sequence later(description, canvas.world);
  later.draw(red, blue);
  EXPECT_EQ(second.drawn, 2);
  EXPECT_EQ(ICMRemoveVideoOutput(output), noErr);
  // Removing an output that is no longer installed is no error.
  EXPECT_EQ(ICMRemoveVideoOutput(output), noErr);
  sequence.draw(red, blue);
  EXPECT_EQ(first.drawn, 2);
}

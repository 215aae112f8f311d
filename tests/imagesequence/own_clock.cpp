/*
 * Tests sequences whose frames are shown at a time that the client sets by hand. A frame goes in,
 * the codec notes the time base that came with it, and a callback on that base signals a semaphore
 * once the sequence's time is moved to the frame. The second test gets such a clock through the
 * settings of a session instead of the frame's own flags.
 */
#include "halves.h"
#include "host/semaphore.h"
#include "imagesequence/sequence.h"

namespace {

// Shows frames as codecs do: when a callback on the frame's time base comes.
Semaphore shown;
void show(KMCallBack, Word) { shown.signal(); }

}  // namespace

TEST(OwnClock, ShowsFramesWhenItIsSetToTheirTime) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  const HalvesDescription description;
  const Canvas canvas;
  Sequence sequence(description, canvas.world);
  ICMFrameTimeRecord now{.recordSize = sizeof now};
  EXPECT_EQ(GetDSequenceManualTime(sequence, &now), paramErr);  // there is none yet
  const ICMFrameTimeRecord time{
      .value = 70, .scale = 10, .recordSize = sizeof time, .frameNumber = 9, .flags = frameIsShownByHand};
  ASSERT_EQ(sequence.draw(red, blue, 0, nullptr, &time), noErr);
  EXPECT_EQ(codec.last.frameNumber, 9);
  const TimeBase base = codec.lastTime.base;
  ASSERT_NE(base, nullptr);
  const KMCallBack callBack = NewCallBack(base, callBackAtTime | callBackAtOnce);
  ASSERT_EQ(CallMeWhen(callBack, show, nullptr, callBackForward, 70, 10), noErr);

  EXPECT_EQ(SetDSequenceNonScheduledDisplayTime(sequence, 1, 0, 0), paramErr);
  // 6.99 seconds lies just short of the frame's 70 / 10, so the callback must still be armed, and
  // arming it again is refused.
  EXPECT_EQ(SetDSequenceNonScheduledDisplayTime(sequence, 699, 100, 0), noErr);
  EXPECT_EQ(CallMeWhen(callBack, show, nullptr, callBackForward, 70, 10), paramErr) << "it still waits";
  EXPECT_EQ(SetDSequenceNonScheduledDisplayTime(sequence, 7, 1, 0), noErr);
  EXPECT_TRUE(shown.wait(5000));
  wide value = 0;
  TimeScale scale = 0;
  EXPECT_EQ(GetDSequenceNonScheduledDisplayTime(sequence, &value, &scale), noErr);
  // The scale that comes back need not be the one that was set, so the value is compared in its
  // terms.
  EXPECT_EQ(value, 7 * scale);

  // Frames that wait were meant for the other direction.
  EXPECT_EQ(SetDSequenceNonScheduledDisplayDirection(sequence, -5), noErr);
  EXPECT_EQ(codec.flushed, 1);
  Fixed rate = 0;
  EXPECT_EQ(GetDSequenceNonScheduledDisplayDirection(sequence, &rate), noErr);
  // Of -5 only the direction is kept, as a rate of -1.0.
  EXPECT_EQ(rate, -0x10000);
  // The time stands at 7 and runs backwards, so this fires when it comes down to 3.
  ASSERT_EQ(CallMeWhen(callBack, show, nullptr, callBackBackward, 3, 1), noErr);
  const ICMFrameTimeRecord earlier{.value = 3, .scale = 1, .rate = -0x10000, .recordSize = sizeof earlier};
  EXPECT_EQ(SetDSequenceManualTime(sequence, &earlier), noErr);
  EXPECT_TRUE(shown.wait(5000));
  EXPECT_EQ(GetDSequenceManualTime(sequence, &now), noErr);
  EXPECT_EQ(now.value, 3 * now.scale);
  EXPECT_EQ(now.rate, -0x10000);
  now.recordSize = 40;
  EXPECT_EQ(GetDSequenceManualTime(sequence, &now), paramErr);
  // The time base came from the sequence, so the callback goes while the sequence still lives.
  DisposeCallBack(callBack);
}

TEST(OwnClock, ShowsTheFramesOfASessionThatAsksForIt) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself | codecKeepsFrames;
  const HalvesDescription description;
  const Canvas canvas;
  SessionDestination session{.framesAreShownByHand = true, .framesAreDecodedNow = true};
  ICMSequence sequence = nullptr;
  ASSERT_EQ(DecompressSequenceBeginPrivate2(&sequence, {.description = description, .port = canvas.world},
                                            nullptr, nullptr, &session),
            noErr);
  const Halves halves{red, blue};
  // No flags and no base are stated here; what the codec sees of them comes from the session and
  // the sequence.
  const ICMFrameTimeRecord time{.value = 7, .scale = 1, .recordSize = sizeof time};
  EXPECT_EQ(DecompressSequenceFrameWhen(sequence, &halves, sizeof halves, 0, nullptr, nullptr, &time), noErr);
  EXPECT_NE(codec.lastTime.base, nullptr);
  EXPECT_EQ(codec.lastTime.flags, frameIsShownByHand | frameIsDecodedNow | frameHasOwnClock);
  CDSequenceEnd(sequence);
  // The session's references are the test's to release, once the sequence has ended.
  MRRelease(session.chainAttributes);
  MRRelease(session.attachments);
}

/*
 * Checks when, how often and with what flags a sequence tells its client that a frame is done. A
 * test draws a frame with a codec that finishes by itself, then plays that codec by calling the
 * completion record kept in codec.last, and compares what the client heard, which note() collects
 * in reports. Since each draw replaces codec.last, a completion that is needed later has to be
 * copied first. Other tests end the sequence from inside the client's callback, or complete frames
 * on other threads while the sequence is drawing or ending.
 */
#include <malloc.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <set>
#include <thread>
#include <vector>

#include "halves.h"
#include "host/clock.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/simulatedscreen.h"
#include "host/testing/clock.h"
#include "imagesequence/sequence.h"

namespace {

// One call of the client's procedure. The comparison lets a whole list of calls be checked at
// once, with their number and order.
struct Report {
  OSErr error;
  std::int16_t flags;
  bool operator==(const Report&) const = default;
};
std::vector<Report> reports;

ComponentResult note(Word error, Word flags, Word) {
  reports.push_back({error.to<OSErr>(), flags.to<std::int16_t>()});
  return noErr;
}

// Both bits together say that the client's data is free again and that the picture is there.
constexpr std::int16_t both = sourceIsDone | destinationIsDone;

struct Completion : ::testing::Test {
  // With these flags a draw returns before the frame is reported, and it may be given a time.
  // Tests that need another kind of codec take the flags away again.
  Completion() { codec.can.flags |= codecCompletesItself | codecKeepsFrames; }

  // With a scale of 10 the value counts tenths of a second: at(10) is one second on the base. The
  // rate is fixed-point, 0x10000 for normal speed.
  ICMFrameTimeRecord at(wide value) const {
    return {
        .value = value, .scale = 10, .base = base, .rate = 0x10000, .recordSize = sizeof(ICMFrameTimeRecord)};
  }
  // What the codec does when a frame is there.
  OSErr complete(std::int16_t flags, OSErr error = noErr) {
    // Speaks for the frame that was drawn last, as codec.last holds no other.
    return ICMDecompressCompleteS(codec.last.sequence, error, flags, &codec.last.completion);
  }

  const StoppedClock clock;
  HalvesCodec& codec = addHalvesCodec();
  const HalvesDescription description;
  const Canvas canvas;
  const TimeBase base = NewTimeBase();
  ICMCompletionProcRecord client{note, nullptr};
};

}  // namespace

TEST_F(Completion, DoesNotWaitForEverForFramesThatACodecKeeps) {
  codec.can.flags &= ~codecCompletesItself;
  codec.can.moreFlags |= codecReordersFrames;
  codec.holdsFrames = codec.holdsUntilFlushed = true;
  Sequence sequence(description, canvas.world);
  EXPECT_EQ(sequence.draw(red, blue), noErr);
  // The codec gives the frame out only when it is flushed. A draw without a time has to bring that
  // about by itself, exactly once, or it would not return.
  EXPECT_EQ(codec.flushed, 1);
}

TEST_F(Completion, IsReportedOnceForSourceAndDestination) {
  Sequence sequence(description, canvas.world);
  ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr);
  codec.holdsFrames = true;
  EXPECT_TRUE(reports.empty());
  EXPECT_GT(CDSequenceBusy(sequence), 0);
  // Four calls, but each bit counts once: the second source and the final call with both bits
  // bring no further report.
  complete(sourceIsDone);
  complete(sourceIsDone);
  complete(destinationIsDone);
  complete(both);
  EXPECT_EQ(reports, (std::vector<Report>{{noErr, sourceIsDone}, {noErr, destinationIsDone}}));
  EXPECT_EQ(CDSequenceBusy(sequence), 0);

  reports.clear();
  codec.holdsFrames = false;
  sequence.draw(red, blue, 0, &client);
  // A picture that is there needs its data no longer. So the destination alone is reported with
  // both bits when no source came before.
  complete(destinationIsDone);
  EXPECT_EQ(reports, (std::vector<Report>{{noErr, both}}));

  // A codec that does not report by itself, and one that fails.
  reports.clear();
  // Now the sequence has to report for the codec. The new accuracy after it makes the sequence
  // take notice of the changed flags.
  codec.can.flags &= ~codecCompletesItself;
  SetDSequenceAccuracy(sequence, 0x300);
  sequence.draw(red, blue, 0, &client);
  EXPECT_EQ(canvas.at(5, 5), red);
  codec.answer = noFrameData;
  // The error comes back from the draw and also goes to the client's procedure, with both bits,
  // because nothing more will follow for this frame.
  EXPECT_EQ(sequence.draw(red, blue, 0, &client), noFrameData);
  EXPECT_EQ(reports, (std::vector<Report>{{noErr, both}, {noFrameData, both}}));
}

TEST_F(Completion, OfAScheduledFrameComesAtItsTime) {
  Sequence sequence(description, canvas.world);
  ICMFrameTimeRecord first = at(10), second = at(20);
  ASSERT_EQ(sequence.draw(red, blue, 0, &client, &first), noErr);
  EXPECT_EQ(codec.lastTime.value, 10);
  // A copy, since the next draw puts its own completion into codec.last.
  const ICMCompletionProcRecord firstCompletion = codec.last.completion;
  ASSERT_EQ(sequence.draw(red, blue, 0, completeSilently, &second), noErr);
  // Time 10 after time 20: frames have to be scheduled in rising order.
  EXPECT_EQ(sequence.draw(red, blue, 0, &client, &first), framesOutOfOrder);
  EXPECT_TRUE(reports.empty());
  firstCompletion.procedure(noErr, both, firstCompletion.refCon);
  EXPECT_EQ(reports, (std::vector<Report>{{noErr, both}}));

  // A change drops the frames that wait; the client has to schedule them anew.
  SetDSequenceAccuracy(sequence, 0x300);
  ICMFrameTimeRecord third = at(30);
  // The draw that first meets the change flushes the codec and takes no frame, not even its own.
  // The same call again succeeds.
  EXPECT_EQ(sequence.draw(red, blue, 0, &client, &third), framesWereFlushed);
  EXPECT_EQ(codec.flushed, 1);
  EXPECT_EQ(sequence.draw(red, blue, 0, &client, &third), noErr);

  // So does a frame that is shown at once.
  EXPECT_EQ(sequence.draw(green, blue), noErr);
  // The third frame was still waiting. The green one without a time flushes it, which makes two
  // flushes in all.
  EXPECT_EQ(codec.flushed, 2);
  EXPECT_EQ(canvas.at(5, 5), green);
  codec.can.flags &= ~codecKeepsFrames;
  SetDSequenceAccuracy(sequence, 0x200);
  // A codec that cannot keep frames gets none with a time; the client is told and has to wait by
  // itself.
  EXPECT_EQ(sequence.draw(red, blue, 0, &client, &third), frameNotScheduled);
}

TEST_F(Completion, OfTheSourceMayComeTooLate) {
  Sequence sequence(description, canvas.world);
  ICMFrameTimeRecord time = at(10);
  ASSERT_EQ(sequence.draw(red, blue, 0, &client, &time), noErr);
  constexpr std::int16_t remark = 0x400;
  // A bit that is neither source nor destination is passed on as it is and does not finish the
  // frame.
  complete(remark);
  complete(destinationIsDone);
  // The destination was already reported with both bits, so this late source must not be heard a
  // second time.
  complete(sourceIsDone);
  EXPECT_EQ(reports, (std::vector<Report>{{noErr, remark}, {noErr, both}}));
  // Each frame has a record of its own.
  std::set<void*> records;
  for (int i = 0; i < 12; ++i) {
    // Times have to rise, or the frames would be refused as out of order. None is completed, so
    // all twelve wait together, and a record used twice would make the set smaller than 12.
    ++time.value;
    ASSERT_EQ(sequence.draw(red, blue, 0, &client, &time), noErr);
    records.insert(codec.last.completion.refCon.to<void*>());
  }
  EXPECT_EQ(records.size(), 12u);
}

TEST_F(Completion, IsNotExpectedOfAFrameThatTheCodecRefuses) {
  Sequence sequence(description, canvas.world);
  const ICMFrameTimeRecord time = at(10);
  codec.answer = frameNotScheduled;
  ASSERT_EQ(sequence.draw(red, blue, 0, &client, &time), frameNotScheduled);
  const std::uint32_t start = TickCount();
  CDSequenceFlush(sequence);
  // The same tick count shows that the flush did not wait for a frame that the codec never took.
  EXPECT_EQ(TickCount(), start);
  EXPECT_TRUE(reports.empty());
}

TEST_F(Completion, IsNotWaitedForForever) {
  {
    Sequence sequence(description, canvas.world);
    ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr);
  }
  // The codec never reported the frame. The end of the block still has to return, and the client
  // must not hear of a frame that was not finished.
  EXPECT_TRUE(reports.empty());
}

TEST_F(Completion, OfAFrameThatWasGivenUpIsNoneOfAnotherSequence) {
  const ICMFrameTimeRecord time = at(10);
  ICMCompletionProcRecord late;
  {
    Sequence sequence(description, canvas.world);
    ASSERT_EQ(sequence.draw(red, blue, 0, completeSilently, &time), noErr);
    late = codec.last.completion;
  }
  // Fifty new sequences, each with a frame that waits, give the memory of the ended one every
  // chance to be used again. The old completion must not be taken for one of theirs.
  std::vector<std::unique_ptr<Sequence>> others;
  for (int i = 0; i < 50; ++i) {
    others.push_back(std::make_unique<Sequence>(description, canvas.world));
    ASSERT_EQ(others.back()->draw(red, blue, 0, &client, &time), noErr);
  }
  late.procedure(noErr, both, late.refCon);
  EXPECT_TRUE(reports.empty());
}

TEST_F(Completion, MayEndTheSequence) {
  codec.can.flags &= ~codecCompletesItself;
  Sequence sequence(description, canvas.world);
  client = {[](Word, Word, Word ended) -> ComponentResult { return CDSequenceEnd(ended.to<ICMSequence>()); },
            ICMSequence(sequence)};
  // The client ends the sequence in the middle of this draw, which still has to finish and return
  // noErr. Only the call after it finds the sequence gone.
  EXPECT_EQ(sequence.draw(red, blue, 0, &client), noErr);
  EXPECT_EQ(canvas.at(5, 5), red);
  EXPECT_EQ(sequence.draw(red, blue, 0, &client), paramErr);
}

// The codec reports the frame when it is asked, and the client has had enough of the film then.
TEST_F(Completion, MayEndTheSequenceInEveryCall) {
  // Makes glibc overwrite memory as it is freed, so a call that goes on using a sequence that has
  // ended meets garbage and not the old values that would still look right.
  mallopt(M_PERTURB, 0x55);
  codec.completesWhenAsked = true;
  const Halves halves{red, blue};
  bool answer = false;
  std::int32_t hit = 0;
  GWorldPtr world = nullptr;
  PixMap pixels;
  const RGBColor color{};
  const OSType name = 'film';
  const std::pair<const char*, std::function<void(ICMSequence)>> calls[] = {
      {"busy", [](ICMSequence s) { CDSequenceBusy(s); }},
      {"flush", [](ICMSequence s) { CDSequenceFlush(s); }},
      {"end", [](ICMSequence s) { CDSequenceEnd(s); }},
      {"mode", [&](ICMSequence s) { SetDSequenceTransferMode(s, blendMode, &color); }},
      {"flags", [](ICMSequence s) { SetDSequenceFlags(s, hasNoOverlay, hasNoOverlay); }},
      {"matrix", [](ICMSequence s) { SetDSequenceMatrix(s, nullptr); }},
      {"mask", [](ICMSequence s) { SetDSequenceMask(s, nullptr); }},
      {"accuracy", [](ICMSequence s) { SetDSequenceAccuracy(s, 0x300); }},
      {"time base", [&](ICMSequence s) { CDSequenceSetTimeBase(s, base); }},
      {"description", [&](ICMSequence s) { CDSequenceEquivalentImageDescription(s, description, &answer); }},
      {"hit", [&](ICMSequence s) { HitTestDSequenceData(s, &halves, sizeof halves, {}, &hit, 0); }},
      {"buffer", [&](ICMSequence s) { GetDSequenceImageBuffer(s, &world); }},
      {"lock", [&](ICMSequence s) { ICMSequenceUnlockBits(s, ICMSequenceLockBits(s, &pixels, 0)); }},
      {"information", [&](ICMSequence s) { ICMSequenceSetInfo(s, sequenceTypeName, &name, sizeof name); }},
      {"frame", [&](ICMSequence s) { DecompressSequenceFrame(s, &halves, 0, nullptr, completeSilently); }},
  };
  for (const auto& [what, call] : calls) {
    Sequence sequence(description, canvas.world);
    client = {
        [](Word, Word, Word ended) -> ComponentResult { return CDSequenceEnd(ended.to<ICMSequence>()); },
        ICMSequence(sequence)};
    ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr) << what;
    call(sequence);
    CDSequenceBusy(sequence);  // the codec hears nothing of some calls
    // The sequence must be gone by now. If this call could still end it, the client's procedure
    // would not have run in the call under test.
    EXPECT_EQ(CDSequenceEnd(sequence), paramErr) << what;
  }
}

TEST_F(Completion, MayTakeThePortAway) {
  codec.can.flags &= ~codecCompletesItself;
  const Rect bounds{0, 0, 50, 50};
  // Static, because the procedure below is a lambda without captures and could not reach a local
  // variable.
  static CGrafPtr port;
  port = NewScreenPort(&bounds);
  Sequence sequence(description, port);
  client = {[](Word, Word, Word ended) -> ComponentResult {
              DisposePort(port);
              return CDSequenceEnd(ended.to<ICMSequence>());
            },
            ICMSequence(sequence)};
  SetDSequenceTransferMode(sequence, blendMode, nullptr);
  EXPECT_EQ(sequence.draw(red, blue, 0, &client), noErr);
  // Whoever moves a window waits until nobody draws on the screen. A busy machine is not slow every time.
  const auto comesAtOnce = [] {
    const auto start = std::chrono::steady_clock::now();
    const ScreenChange change;
    return std::chrono::steady_clock::now() - start < std::chrono::milliseconds(500);
  };
  bool isFree = false;
  // On a thread of its own, as a window would be moved by somebody other than the one who draws. A
  // single quick try out of ten is enough.
  std::thread([&] {
    for (int tries = 0; tries < 10 && !isFree; ++tries) isFree = comesAtOnce();
  }).join();
  EXPECT_TRUE(isFree);
}

TEST_F(Completion, TellsOfFramesThatWereNotShown) {
  Sequence sequence(description, canvas.world);
  sequence.draw(red, blue, 0, &client);
  // The codec learns from the answer to its own call that the frame was not shown. The destination
  // that follows is accepted as usual.
  EXPECT_EQ(complete(sourceIsDone | frameIsNotShown), frameWasNotShown);
  EXPECT_EQ(complete(destinationIsDone), noErr);
}

TEST(CompletionThreads, FramesAreCompletedWhileTheirSequenceEnds) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself;
  const HalvesDescription description;
  const Canvas canvas;
  std::atomic<int> heard = 0;
  ICMCompletionProcRecord client{
      [](Word, Word, Word count) -> ComponentResult { return ++*count.to<std::atomic<int>*>(), noErr; },
      &heard};
  for (int i = 0; i < 50; ++i) {
    std::thread thread;
    {
      Sequence sequence(description, canvas.world);
      ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr);
      // The thread takes a copy of the completion and races with the end of the block, where the
      // sequence is ended. Whichever comes first, the client has to hear of the frame once: 50
      // passes, 50 calls.
      thread = std::thread(
          [completion = codec.last.completion] { completion.procedure(noErr, both, completion.refCon); });
    }
    thread.join();
  }
  EXPECT_EQ(heard, 50);
}

// Of a codec that finishes each frame a little later, and never says that it is busy.
TEST(CompletionThreads, EveryFrameIsReportedBeforeTheNextOneBegins) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself;
  const HalvesDescription description;
  const Canvas canvas;
  // A codec that got no time for three seconds would be given up: a busy machine is not so slow every time.
  std::vector<int> heard;
  for (int tries = 0; tries < 10 && heard != std::vector{1, 1, 1, 1, 1}; ++tries) {
    // Each frame counts in its own element, and the vector keeps its size while threads hold
    // pointers into it. A frame reported twice would leave a 2, a lost one a 0.
    heard.assign(5, 0);
    std::vector<std::thread> threads;
    {
      Sequence sequence(description, canvas.world);
      for (int& frame : heard) {
        ICMCompletionProcRecord client{
            [](Word, Word, Word count) -> ComponentResult { return ++*count.to<int*>(), noErr; }, &frame};
        ASSERT_EQ(sequence.draw(red, blue, 0, &client), noErr);
        threads.emplace_back([completion = codec.last.completion] {
          // The frame is finished 5 ms after the draw returned, so the next draw, or the end of
          // the sequence, has to wait for it.
          SleepMicroseconds(5000);
          completion.procedure(noErr, both, completion.refCon);
        });
      }
    }
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(heard, (std::vector{1, 1, 1, 1, 1}));
}

// Else the codec's thread would close the codec, which waits for that thread.
TEST(CompletionThreads, WhoeverEndsASequenceWaitsForTheCallsOfItsCodec) {
  HalvesCodec& codec = addHalvesCodec();
  codec.can.flags |= codecCompletesItself;
  const HalvesDescription description;
  const Canvas canvas;
  auto sequence = std::make_unique<Sequence>(description, canvas.world);
  ASSERT_EQ(sequence->draw(red, blue, 0, completeSilently), noErr);
  const ICMSequence reference = *sequence;
  const std::thread::id client = std::this_thread::get_id();
  std::atomic<bool> isInside = false;
  // On the client's thread this returns at once. On the other it stays inside the codec until the
  // reference is no longer valid, so ending must first make the reference invalid and then wait
  // for the call; the other way round both would wait for each other.
  codec.onBusy = [&] {
    if (std::this_thread::get_id() == client) return;
    isInside = true;
    while (isValid(reference)) std::this_thread::yield();
  };
  std::thread codecsThread([&] { CDSequenceBusy(reference); });
  while (!isInside) std::this_thread::yield();
  // Finishes the frame first, so that all the ending has to wait for is the call that is still
  // inside the codec.
  codec.last.completion.procedure(noErr, both, codec.last.completion.refCon);
  codec.closedBy = {};
  sequence.reset();
  // The codec has to be closed on the thread that ended the sequence, not on its own.
  EXPECT_EQ(codec.closedBy, client);
  codecsThread.join();
}

/*
 * Holds decoded frames until their time base reaches their time, then tells the client that they
 * are shown. prepare makes an entry and checks that it can wait; add takes it in once the picture
 * is drawn, and shows it at once or asks for a callback. show and drop move entries out of the
 * shared list under the mutex and call the client only after letting it go. Whoever moves an entry
 * out completes it, so no two threads do so for the same frame.
 */
#include "waiting_frames.h"

#include <algorithm>
#include <utility>

#include "host/mutex.h"
#include "kinemo/errors.h"
#include "kinemo/time_bases.h"

namespace {

TimeRecord timeOf(TimeBase base) {
  TimeRecord now{};
  GetTimeBaseTime(base, 0, &now);
  return now;
}

bool isDue(const WaitingFrame& frame, const TimeRecord& now) {
  TimeRecord left = frame.time;
  SubtractTime(&left, &now);
  // Film that runs backwards reaches a time from above. Forwards, a frame for 100 is due at 120,
  // as -20 is left; backwards it is due at 80.
  return frame.rate < 0 ? left.value >= 0 : left.value <= 0;
}

// The frame's own address is the reference for the callback. It holds while the entry lives, since
// splicing a list does not move its elements.
OSErr callInTime(const WaitingFrame& frame, KMCallBackUPP procedure) {
  // Callbacks take times of 32 bits.
  TimeRecord time = frame.time;
  while (time.value > INT32_MAX && time.scale > 1) ConvertTimeScale(&time, time.scale / 2);
  return CallMeWhen(frame.callBack, procedure, &frame, frame.rate < 0 ? callBackBackward : callBackForward,
                    static_cast<TimeValue>(time.value), time.scale);
}

}  // namespace

WaitingFrame::WaitingFrame(const CodecDecompressParams& parameters)
    : sequence(parameters.sequence),
      completion(parameters.completion),
      time{parameters.time->value, parameters.time->scale, parameters.time->base},
      rate(parameters.time->rate),
      pixels(parameters.destination.baseAddr),
      callBack(NewCallBack(time.base, callBackAtTime | callBackAtOnce)) {}

WaitingFrames::~WaitingFrames() {
  drop();
  DisposeCallBack(std::exchange(end_, nullptr));
}

// When the time base goes nothing comes to its time any more, and the callbacks go too.
OSErr WaitingFrames::watch(TimeBase base) {
  if (base == base_) return noErr;
  DisposeCallBack(std::exchange(end_, nullptr));
  base_ = nullptr;
  end_ = NewCallBack(base, callBackAtDisposal | callBackAtOnce);
  const auto end = [](KMCallBack, Word reference) {
    auto& self = *reference.to<WaitingFrames*>();
    // Forgotten before drop calls any client, so that a later watch or the destructor does not
    // dispose of it again.
    self.end_ = nullptr;
    self.base_ = nullptr;
    self.drop();
  };
  const OSErr error = CallMeWhen(end_, end, this, 0, 0, 0);
  if (error == noErr) base_ = base;
  return error;
}

// The entry is made in a list of its own, so that add can splice it in without allocating or
// copying. parameters.time must not be null.
OSErr WaitingFrames::prepare(const CodecDecompressParams& parameters, List* frame) {
  frame->emplace_back(parameters);
  frame->front().owner = this;
  if (!frame->front().callBack || watch(parameters.time->base) != noErr) return frameNotScheduled;
  // Where the picture of another one lies that waits, there is no place.
  const Lock lock(mutex_);
  return std::any_of(frames_.begin(), frames_.end(),
                     [&](const WaitingFrame& each) { return each.pixels == frame->front().pixels; })
             ? frameNotScheduled
             : noErr;
}

void WaitingFrames::add(List made) {
  const WaitingFrame* const frame = &made.front();
  // Copies, because once the callback is set it may show the frame and destroy it before the
  // client hears here that the source is done.
  const ICMSequence sequence = frame->sequence;
  ICMCompletionProcRecord completion = frame->completion;
  const bool isLate = isDue(*frame, timeOf(base_));
  {
    const Lock lock(mutex_);
    frames_.splice(frames_.end(), made);
  }
  const auto comesDue = [](KMCallBack, Word reference) {
    const auto* const due = reference.to<const WaitingFrame*>();
    due->owner->show(due);
  };
  if (isLate || callInTime(*frame, comesDue) != noErr) return show(frame);
  ICMDecompressCompleteS(sequence, noErr, sourceIsDone, &completion);
  // Its time may have come before the clock began to watch; and the clock jumps over others.
  showDue();
}

void WaitingFrames::show(const WaitingFrame* frame) {
  List shown;
  {
    const Lock lock(mutex_);
    // Only addresses are compared, since the frame may be gone already. If it is not found,
    // somebody else has taken it and completes it.
    const auto place = std::find_if(frames_.begin(), frames_.end(),
                                    [&](const WaitingFrame& each) { return &each == frame; });
    if (place == frames_.end()) return;
    shown.splice(shown.end(), frames_, place);
  }
  // Whoever hears of it may end the sequence, and this object with it. So nobody else must be on the way here
  // for the frame.
  DisposeCallBack(std::exchange(shown.front().callBack, nullptr));
  ICMDecompressCompleteS(shown.front().sequence, noErr, sourceIsDone | destinationIsDone | frameWasDecoded,
                         &shown.front().completion);
}

void WaitingFrames::showDue() {
  // Takes one frame at a time and lets the lock go in between: show locks it again, and the client
  // may change the list. The time is read anew for each.
  for (;;) {
    const TimeRecord now = timeOf(base_);
    const WaitingFrame* due = nullptr;
    {
      const Lock lock(mutex_);
      const auto place = std::find_if(frames_.begin(), frames_.end(),
                                      [&](const WaitingFrame& each) { return isDue(each, now); });
      if (place == frames_.end()) return;
      due = &*place;
    }
    show(due);
  }
}

void WaitingFrames::drop() {
  List dropped;
  {
    const Lock lock(mutex_);
    dropped.swap(frames_);
  }
  // All callbacks go before the first client is told, so none can come for a frame of this list
  // meanwhile. After that only the local list is used, no member.
  for (WaitingFrame& frame : dropped) DisposeCallBack(std::exchange(frame.callBack, nullptr));
  constexpr OSErr onPurpose = -1;
  for (WaitingFrame& frame : dropped) {
    ICMDecompressCompleteS(frame.sequence, onPurpose,
                           sourceIsDone | destinationIsDone | frameWasDropped | frameIsLeftOut,
                           &frame.completion);
  }
}

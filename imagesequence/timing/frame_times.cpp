/*
 * Prepares the times that come with frames. Records of differing sizes are brought into one full
 * form, a new frame is checked against the stages of the chain and the frame scheduled last, and
 * times are moved forward by the lead that a session's output needs. Only the comparison with the
 * queue takes the lock.
 */
#include "imagesequence/frame_times.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "foundation/mutexes.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/errors.h"
#include "kinemo/times.h"

namespace {

constexpr auto endOf(std::size_t offset, std::size_t size) {
  return static_cast<std::int32_t>(offset + size);
}

}  // namespace

ICMFrameTimeRecord readFrameTime(const ICMFrameTimeRecord& given) {
  using Time = ICMFrameTimeRecord;
  Time time{};
  // A negative size copies nothing, and a larger record is cut to the fields known here. What is
  // not copied stays 0.
  const std::int32_t size = std::clamp<std::int32_t>(given.recordSize, 0, sizeof given);
  std::memcpy(static_cast<void*>(&time), &given, static_cast<std::size_t>(size));
  if (size < endOf(offsetof(Time, frameNumber), sizeof time.frameNumber)) time.frameNumber = 0;
  // A record may end inside a field. Half a value is worth nothing, so the flag goes and the field
  // counts as absent.
  if (size < endOf(offsetof(Time, virtualDuration), sizeof time.virtualDuration)) {
    time.flags &= ~std::uint32_t{frameHasVirtualTime};
  }
  if (size < endOf(offsetof(Time, decodeTime), sizeof time.decodeTime)) {
    time.flags &= ~std::uint32_t{frameHasDecodeTime};
  }
  return time;
}

OSErr checkFrameTime(ICMSequence root, const ICMFrameTimeRecord& next) {
  constexpr std::uint32_t keeps = codecKeepsFrames | codecCompletesItself;
  const bool sorts = root->capabilities.moreFlags & codecReordersFrames;
  // One stage that cannot keep the frame until its time is enough to refuse it for the whole
  // chain.
  for (ICMSequence stage = root; stage; stage = stage->nextStage) {
    const bool isShownByHand = !stage->parent && sorts && next.flags & frameIsShownByHand;
    const bool waits = (stage->capabilities.flags & keeps) == keeps || isShownByHand;
    const bool mustBeCopied = stage->imageBuffer && !stage->nextStage && !root->session;
    if (!waits || mustBeCopied) return frameNotScheduled;
  }
  const MutexHold hold(root->queue.lock);
  if (!root->queue.scheduled) return noErr;
  const ICMFrameTimeRecord& last = root->queue.scheduled->time;
  if (last.base != next.base) return framesWereFlushed;
  if (sorts) return noErr;
  // With rate 1, a last display time of 600 and a next value of 1200 in the same scale leave 600,
  // which is in order. Equal times leave 0 and are refused in either direction.
  TimeRecord difference{next.value, next.scale, nullptr};
  const TimeRecord before{root->queue.scheduled->displayTime, last.scale, nullptr};
  SubtractTime(&difference, &before);
  return (next.rate < 0 ? difference.value < 0 : difference.value > 0) ? noErr : framesOutOfOrder;
}

void comeEarlier(const SessionDestination& session, ICMFrameTimeRecord* time) {
  wide ahead = icmDecompressionSessionGetOutputAheadAdjustTime(session, time->scale, time->rate);
  if (session.poolFormat == 'glop' && isSetting(session.aheadOfUpload) && isSetting(session.aheadOfOutput)) {
    ahead *= session.aheadOfUpload + session.aheadOfOutput;
  }
  // Times stop at 0: with 100 ahead, 250 becomes 150 and 60 becomes 0. A subtraction that
  // overflows gives 0 too.
  const auto move = [&](wide* value) {
    *value = __builtin_sub_overflow(*value, ahead, value) ? 0 : std::max<wide>(*value, 0);
  };
  if (ahead == 0) return;
  move(&time->value);
  if (time->flags & frameHasVirtualTime) move(&time->virtualStartTime);
  if (time->flags & frameHasDecodeTime) move(&time->decodeTime);
}

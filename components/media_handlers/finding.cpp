// Finding samples by number and by time.
#include <algorithm>

#include "handler.h"
#include "host/drop_error.h"
#include "host/limited.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "render.h"
#include "shared/whole_call.h"

namespace {

// --- Times and numbers. Sample numbers have 32 bits here, and times come by address.

OSErr decodeTimeOf(MediaHandler* handler, std::int32_t sampleNum, std::int64_t* time,
                   std::int64_t* duration) {
  STSampleInfo info{};
  const OSErr error = STContextSampleNumToDecodeTime(handler->samples().search(),
                                                     static_cast<std::uint32_t>(sampleNum), &info);
  // On failure we leave before anything is stored, so the caller's values stay as they were.
  if (error) return error;
  store(time, info.decodeTime);
  store(duration, info.decodeDuration);
  return noErr;
}

// Unlike decodeTimeOf, this hands the caller's addresses straight to the sample table, so what
// they hold after an error is up to that call.
OSErr displayTimeOf(MediaHandler* handler, std::int32_t sampleNum, std::int64_t* time,
                    std::int64_t* duration) {
  STSampleInfo info{};
  return STContextSampleNumToDisplayTime(handler->samples().search(), static_cast<std::uint32_t>(sampleNum),
                                         &info, time, duration);
}

// The sample time given back is where the found sample begins, not the time that was asked for.
// Asking for 250 where a sample lasts from 200 to 300 gives 200 and 100.
OSErr sampleAtDecodeTime(MediaHandler* handler, const std::int64_t* time, std::int32_t* sampleNum,
                         std::int64_t* sampleTime, std::int64_t* duration) {
  if (!time) return paramErr;
  STSampleInfo info{};
  const OSErr error = STContextDecodeTimeToSampleNum(handler->samples().search(), time, &info);
  if (error) return error;
  store(sampleNum, info.sampleNum);
  store(sampleTime, info.decodeTime);
  store(duration, info.decodeDuration);
  return noErr;
}

// Goes through findShown of the samples and not straight to the table as the search by decode time
// does. That takes the time by value, so a null address has to be refused first.
OSErr sampleAtDisplayTime(MediaHandler* handler, const std::int64_t* time, std::int32_t* sampleNum,
                          std::int64_t* sampleTime, std::int64_t* duration) {
  if (!time) return paramErr;
  STSampleInfo info{};
  const OSErr error = handler->samples().findShown(*time, &info, sampleTime, duration);
  if (!error) store(sampleNum, info.sampleNum);
  return error;
}

// The older calls, with 32-bit times.

OSErr mediaTimeOf(MediaHandler* handler, std::int32_t sampleNum, TimeValue* time, TimeValue* duration) {
  // The shared lookup writes 64 bits, so it needs room of its own. The results are narrowed only
  // when they are stored, after it has succeeded.
  std::int64_t wideTime = 0, wideDuration = 0;
  const OSErr error = decodeTimeOf(handler, sampleNum, &wideTime, &wideDuration);
  if (error) return error;
  store(time, wideTime);
  store(duration, wideDuration);
  return noErr;
}

// Media time means decode time here: the lookup is sampleAtDecodeTime, with the time widened to a
// local so that it has an address. On an error none of the three results is stored.
OSErr sampleAtMediaTime(MediaHandler* handler, TimeValue time, std::int32_t* sampleNum, TimeValue* sampleTime,
                        TimeValue* duration) {
  const std::int64_t wideTime = time;
  std::int64_t wideSampleTime = 0, wideDuration = 0;
  const OSErr error = sampleAtDecodeTime(handler, &wideTime, sampleNum, &wideSampleTime, &wideDuration);
  if (error) return error;
  store(sampleTime, wideSampleTime);
  store(duration, wideDuration);
  return noErr;
}

// --- The same for whoever works with the sample table itself

OSErr stDecodeTimeToSampleNum(MediaHandler* handler, const std::int64_t* time, STSampleInfo* info) {
  // The address goes on unread, so unlike in the calls that read the time, there is no check for
  // null here.
  return STContextDecodeTimeToSampleNum(handler->samples().search(), time, info);
}

OSErr stSampleNumToDecodeTime(MediaHandler* handler, std::uint32_t sampleNum, STSampleInfo* info) {
  return STContextSampleNumToDecodeTime(handler->samples().search(), sampleNum, info);
}

OSErr stDisplayTimeToSampleNum(MediaHandler* handler, const std::int64_t* time, STSampleInfo* info,
                               std::int64_t* sampleTime, std::int64_t* duration) {
  if (!time) return paramErr;
  return handler->samples().findShown(*time, info, sampleTime, duration);
}

OSErr stSampleNumToDisplayTime(MediaHandler* handler, std::uint32_t sampleNum, STSampleInfo* info,
                               std::int64_t* time, std::int64_t* duration) {
  return STContextSampleNumToDisplayTime(handler->samples().search(), sampleNum, info, time, duration);
}

OSErr stSampleNumToNextDisplayTime(MediaHandler* handler, std::uint32_t sampleNum, std::int16_t forward,
                                   std::int64_t* time, std::uint32_t* next) {
  // The direction arrives as a 16-bit number, and anything but 0 means forward.
  return STContextSampleNumToNextDisplayTime(handler->samples().search(), sampleNum, forward != 0, time,
                                             next);
}

// The range comes as a start and a duration, not as an end, and goes back as the first and last
// sample number. Both addresses are read here, so neither may be null.
OSErr stDisplayTimeRangeToSampleNumRange(MediaHandler* handler, const std::int64_t* start,
                                         const std::int64_t* duration, std::uint32_t* first,
                                         std::uint32_t* last) {
  if (!start || !duration) return paramErr;
  return handler->samples().findShownRange(*start, *duration, first, last);
}

OSErr stSampleNumRangeToDisplayTimeRange(MediaHandler* handler, std::uint32_t first, std::uint32_t count,
                                         std::int64_t* minTime, std::int64_t* maxTime, std::int64_t* endTime,
                                         std::uint32_t* earliest, std::uint32_t* latest) {
  return STContextSampleNumRangeToDisplayTimeRange(handler->samples().search(), first, count, minTime,
                                                   maxTime, endTime, earliest, latest);
}

// --- Sync samples

// The sync sample that the one at this time needs, or noSampleAtTime.
OSErr findSyncAt(MediaHandler* handler, bool byDisplay, std::int64_t time, STSampleInfo* sync) {
  // Only the first lookup depends on the time line. From the sample it finds, the way back to a
  // sync sample goes by number, which is the order of decoding, because that is the order in which
  // samples need each other. With sync samples 1 and 31, a time in sample 40 leads to 31.
  Samples& samples = handler->samples();
  STSampleInfo info{};
  const OSErr error = byDisplay ? samples.findShown(time, &info, nullptr, nullptr)
                                : STContextDecodeTimeToSampleNum(samples.search(), &time, &info);
  if (error) return error;
  const std::int64_t number = samples.syncSampleAtOrBefore(info.sampleNum);
  // Number 0 says that no sync sample comes at or before this one. It must not reach the table,
  // where it names no sample.
  if (number == 0) return noSampleAtTime;
  // Fills the whole description, and so the display offset too, from which
  // previousCopyBoundaryDisplayTime works out when the sample appears.
  return STContextSampleNumToDecodeTime(samples.search(), static_cast<std::uint32_t>(number), sync);
}

OSErr findFirstKeySampleTime(MediaHandler* handler, TimeValue time, TimeValue* keyTime) {
  STSampleInfo sync{};
  const OSErr error = findSyncAt(handler, false, time, &sync);
  if (!error) store(keyTime, sync.decodeTime);
  return error;
}

OSErr previousCopyBoundaryDecodeTime(MediaHandler* handler, const std::int64_t* time,
                                     std::int64_t* boundary) {
  if (!time) return paramErr;
  STSampleInfo sync{};
  const OSErr error = findSyncAt(handler, false, *time, &sync);
  if (!error) store(boundary, sync.decodeTime);
  return error;
}

OSErr previousCopyBoundaryDisplayTime(MediaHandler* handler, const std::int64_t* time,
                                      std::int64_t* boundary) {
  if (!time) return paramErr;
  STSampleInfo sync{};
  const OSErr error = findSyncAt(handler, true, *time, &sync);
  // A sample appears at its decode time plus its offset: decoded at 3000 with an offset of 200, it
  // appears at 3200.
  if (!error) store(boundary, sync.decodeTime + sync.displayOffset);
  return error;
}

// How many samples come before this one in its packet, and behind it.
std::pair<std::int64_t, std::int64_t> othersInPacket(const Samples& samples, std::uint32_t sampleNum) {
  Run run;
  // A sample that can't be found counts as alone in its packet: 0 before and 0 behind.
  if (samples.find(sampleNum, &run)) return {};
  // Packets are counted from the beginning of the run, so the remainder is the place within the
  // packet. The quanta must not be 0, as they divide here.
  const std::int64_t quanta = samples.quantaOf(run.entry), before = run.position % quanta;
  // The last packet of a run may be short, hence the smaller of the two; the 1 is the sample
  // itself. With quanta of 6, position 8 has 2 before it and 4 - 1 = 3 behind, but only 1 behind
  // when the run has 2 samples left.
  return {before, std::min(quanta - before, run.samplesLeft()) - 1};
}

// --- The next interesting time

enum : std::int16_t { sampleBoundaries = 0x1, syncSamples = 0x8, steps = 0x10, edgeAllowed = 0x4000 };

// Goes through the samples in the order of decoding or of display.
class Walk {
 public:
  // Without display offsets both orders are the same, so the walk then takes the simpler one of
  // decoding, even when display was asked for.
  Walk(Samples& samples, bool byDisplay)
      : samples_(samples), byDisplay_(byDisplay && samples.haveDisplayOffsets()) {}

  // Begins at the sample that plays at a time, or with the last one after the end. False when there is none.
  bool begin(std::int64_t time) {
    const std::int64_t start = byDisplay_ ? samples_.displayStart() : 0;
    // A time before the first sample isn't moved up to it: nextInterestingTime must learn of this,
    // as only a walk forward may begin at the first sample then.
    if (samples_.count() == 0 || time < start) return false;
    if (byDisplay_) {
      std::int64_t last = 0;
      dropError("0 without samples",
                STContextGetTimeInfo(samples_.search(), nullptr, nullptr, &last, nullptr, nullptr, nullptr));
      time = std::min(time, last);
      return !STContextDisplayTimeToSampleNum(samples_.search(), &time, &sample_, &time_, nullptr);
    }
    // The duration itself lies just behind the last sample, so the latest time that still finds
    // one is 1 less: with a duration of 3000, asking for 5000 looks at 2999.
    time = std::min(time, samples_.decodeDuration() - 1);
    const OSErr error = STContextDecodeTimeToSampleNum(samples_.search(), &time, &sample_);
    time_ = sample_.decodeTime;
    return !error;
  }

  // To the next sample. In the order of decoding, those between sync samples can be passed over.
  bool step(bool forward, bool toSync) {
    // The table steps from one shown sample to its neighbour; for sync samples in display order a
    // search of our own is needed.
    if (byDisplay_ && toSync) return stepToShownSync(forward);
    if (byDisplay_) {
      std::uint32_t next = 0;
      dropError("0 when there is none", STContextSampleNumToNextDisplayTime(
                                            samples_.search(), sample_.sampleNum, forward, &time_, &next));
      // Only the number moves on; the other fields of sample_ still describe an earlier sample.
      // The next step and isSync go by the number alone, and the time is in time_.
      sample_.sampleNum = next;
      return next != 0;
    }
    // In the order of decoding the neighbour simply has the next number. The search for a sync
    // sample begins there, so that it can't find the current one again.
    std::int64_t next = std::int64_t{sample_.sampleNum} + (forward ? 1 : -1);
    if (next < 1 || next > samples_.count()) return false;
    if (toSync) next = forward ? samples_.syncSampleAtOrBehind(next) : samples_.syncSampleAtOrBefore(next);
    // The search gives 0 when no sync sample is left in this direction, and the walk ends.
    if (next == 0) return false;
    dropError("the number was just checked",
              STContextSampleNumToDecodeTime(samples_.search(), static_cast<std::uint32_t>(next), &sample_));
    time_ = sample_.decodeTime;
    return true;
  }

  std::int64_t time() const { return time_; }
  // A sample that can't be found doesn't count as a sync sample.
  bool isSync() const {
    Run run;
    return !samples_.find(sample_.sampleNum, &run) && run.isSync();
  }

 private:
  // Sync samples appear a limited time before or after they are decoded, so only a few can be the next one.
  bool stepToShownSync(bool forward) {
    std::int64_t least = 0, most = 0;
    dropError("0 without samples",
              STContextGetTimeInfo(samples_.search(), nullptr, nullptr, nullptr, nullptr, &least, &most));
    // "Before" is meant along the walk: going backward, the later time comes first. This lets one
    // loop serve both directions.
    const auto isBefore = [=](std::int64_t one, std::int64_t other) {
      return forward ? one < other : one > other;
    };
    // A sample that appears after time_ is decoded after time_ less the largest offset, and one
    // that appears before it is decoded before time_ less the smallest. At 1000 with offsets from
    // -200 to 400, the search begins at 600 going forward and at 1200 going backward. The clamp
    // keeps it where samples are.
    const std::int64_t from = std::clamp<std::int64_t>(limitedDifference(time_, forward ? most : least), 0,
                                                       samples_.decodeDuration() - 1);
    STSampleInfo one{}, next{};
    std::int64_t appears = 0;  // the next one
    if (STContextDecodeTimeToSampleNum(samples_.search(), &from, &one)) return false;
    for (std::int64_t number = one.sampleNum;; number += forward ? 1 : -1) {
      number = forward ? samples_.syncSampleAtOrBehind(number) : samples_.syncSampleAtOrBefore(number);
      // This is also how the loop ends when the sync samples run out: the number isn't that of a
      // sample then, and the lookup fails.
      if (STContextSampleNumToDecodeTime(samples_.search(), static_cast<std::uint32_t>(number), &one)) break;
      // From here on, sync samples can't appear sooner than this one would with the most
      // favourable offset, so the one we have is the nearest. With offsets from 0 to 400 and one
      // that appears at 1100, a sync sample decoded at 1200 ends the search.
      if (next.sampleNum && isBefore(appears, limitedSum(one.decodeTime, forward ? least : most))) break;
      const std::int64_t time = limitedSum(one.decodeTime, one.displayOffset);
      // Passed over are those that appear at time_ or on its wrong side, and those no nearer than
      // the one we have. At 1000, one decoded at 800 with an offset of 100 appears at 900 and is
      // no answer going forward.
      if (!isBefore(time_, time) || (next.sampleNum && !isBefore(time, appears))) continue;
      next = one;
      appears = time;
    }
    // When none was found, this is an empty sample with number 0, and the walk no longer stands
    // anywhere.
    sample_ = next;
    time_ = appears;
    return next.sampleNum != 0;
  }

  // Only referred to, so the samples must outlive the walk.
  Samples& samples_;
  bool byDisplay_;
  STSampleInfo sample_{};
  // When the current sample begins, in the order that is walked: display time or decode time.
  std::int64_t time_ = 0;
};

// -1 when there is none in that direction. Media have no edits of their own: only their samples count.
std::int64_t nextInterestingTime(Samples& samples, bool byDisplay, std::int16_t flags, std::int64_t time,
                                 Fixed rate) {
  // Flags that ask for none of these have no answer, and the samples aren't touched.
  if (!(flags & (sampleBoundaries | syncSamples | steps))) return -1;
  // A rate of 0 looks forward.
  const bool forward = rate >= 0;
  Walk walk(samples, byDisplay);
  bool found = walk.begin(time);
  // Before the first sample the first one is next.
  if (!found && forward) found = walk.begin(byDisplay ? samples.displayStart() : 0);
  // The walk begins at the sample that plays at the time, which often began earlier and may not be
  // a sync sample, so the first one is tested like those that follow. With samples every 100, time
  // 250 begins at 200: backward that is the answer, forward it goes on to 300. At exactly 200,
  // edgeAllowed accepts 200 itself; without it the answer is 300 or 100.
  const auto counts = [&] {
    const bool inDirection = forward ? walk.time() > time : walk.time() < time;
    return (inDirection || (flags & edgeAllowed && walk.time() == time)) &&
           (!(flags & syncSamples) || walk.isSync());
  };
  while (found && !counts()) found = walk.step(forward, flags & syncSamples);
  // After the last sample there is nothing forward, but backward the last sample itself is found,
  // since begin moves the time to it.
  return found ? walk.time() : -1;
}

OSErr nextInterestingTime64(MediaHandler* handler, std::uint8_t timeLine, std::int16_t flags,
                            const std::int64_t* time, Fixed rate, std::int64_t* next, Word, Word, Word) {
  if (!time) return paramErr;
  store(next, nextInterestingTime(handler->samples(), timeLine == 1, flags, *time, rate));
  return noErr;
}

// The older call has no time line and always goes by decode time.
OSErr nextInterestingTime32(MediaHandler* handler, std::int16_t flags, TimeValue time, Fixed rate,
                            TimeValue* next, Word, Word, Word) {
  store(next, nextInterestingTime(handler->samples(), false, flags, time, rate));
  return noErr;
}

// --- Counts

OSErr getSampleCount(MediaHandler* handler, std::int32_t* count) {
  store(count, handler->samples().count());
  return noErr;
}

OSErr getSyncSampleCount(MediaHandler* handler, std::int32_t* count) {
  store(count, handler->samples().syncSampleCount());
  return noErr;
}

// How many samples can only be taken together.
OSErr getSampleQuanta(MediaHandler* handler, TimeValue time, std::int32_t* quanta) {
  Run run;
  STSampleInfo info{};
  const std::int64_t wideTime = time;
  // The order matters: find needs the number that the lookup by time fills in, and only when both
  // succeed is the run valid for quantaOf.
  const bool isThere = !STContextDecodeTimeToSampleNum(handler->samples().search(), &wideTime, &info) &&
                       !handler->samples().find(info.sampleNum, &run);
  // Where there is no sample the answer is 1, a sample that can be taken alone, and still no
  // error.
  store(quanta, isThere ? handler->samples().quantaOf(run.entry) : 1);
  return noErr;
}

// Pairs each selector with the function that answers it. Both selectors for the sample count share
// one function, and findNeeded stands below, outside the unnamed namespace.
constexpr ComponentOperation findingCalls[] = {
    {MediaGetSampleCountSelector, receiveCall<getSampleCount>},
    {MediaSampleNumToMediaTimeSelector, receiveCall<mediaTimeOf>},
    {MediaMediaTimeToSampleNumSelector, receiveCall<sampleAtMediaTime>},
    {MediaNextInterestingTimeSelector, receiveCall<nextInterestingTime32>},
    {MediaFindFirstKeySampleTimeSelector, receiveCall<findFirstKeySampleTime>},
    {MediaSampleNumToDecodeTimeSelector, receiveCall<decodeTimeOf>},
    {MediaMediaDecodeTimeToSampleNumSelector, receiveCall<sampleAtDecodeTime>},
    {MediaSampleNumToDisplayTimeSelector, receiveCall<displayTimeOf>},
    {MediaMediaDisplayTimeToSampleNumSelector, receiveCall<sampleAtDisplayTime>},
    {MediaNextInterestingTime64Selector, receiveCall<nextInterestingTime64>},
    {MediaSTNumSyncSamplesSelector, receiveCall<getSyncSampleCount>},
    {MediaSTGetSampleCountSelector, receiveCall<getSampleCount>},
    {MediaSTGetSampleQuantaSelector, receiveCall<getSampleQuanta>},
    {MediaSTDecodeTimeToSampleNumSelector, receiveWhole<stDecodeTimeToSampleNum>},
    {MediaSTSampleNumToDecodeTimeSelector, receiveCall<stSampleNumToDecodeTime>},
    {MediaSTDisplayTimeToSampleNumSelector, receiveCall<stDisplayTimeToSampleNum>},
    {MediaSTSampleNumToDisplayTimeSelector, receiveCall<stSampleNumToDisplayTime>},
    {MediaSTSampleNumToNextDisplayTimeSelector, receiveCall<stSampleNumToNextDisplayTime>},
    {MediaSTDisplayTimeRangeToSampleNumRangeSelector, receiveCall<stDisplayTimeRangeToSampleNumRange>},
    {MediaSTSampleNumRangeToDisplayTimeRangeSelector, receiveCall<stSampleNumRangeToDisplayTimeRange>},
    {MediaSTFindPreviousCopyBoundarySampleDecodeTimeSelector, receiveCall<previousCopyBoundaryDecodeTime>},
    {MediaSTFindPreviousCopyBoundarySampleDisplayTimeSelector, receiveCall<previousCopyBoundaryDisplayTime>},
    {MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRangeSelector, receiveCall<findNeeded>},
};

}  // namespace

// Set at compile time, so it is ready before any initializer that runs at startup.
constinit const Operations findingOperations = findingCalls;

// Turns a range of display time into the range of decode time that has to be there to show it. The
// end comes from the last sample shown; the start moves back to where decoding has to begin, and
// then both widen to whole packets.
OSErr findNeeded(MediaHandler* handler, const std::int64_t* start, const std::int64_t* duration,
                 std::int64_t* decodeStart, std::int64_t* decodeDuration) {
  if (!start || !duration) return paramErr;
  Samples& samples = handler->samples();
  std::uint32_t first = 0, last = 0;
  OSErr error = samples.findShownRange(*start, *duration, &first, &last);
  if (error) return error;
  STSampleInfo shown{}, from{}, to{};
  error = samples.findShown(*start, &shown, nullptr, nullptr);
  // An error here isn't passed on: the range may begin where no sample is shown, and then the time
  // at which display starts stands in.
  const std::int64_t time = error ? samples.displayStart() : samples.displayTimeOf(shown.sampleNum);
  error = STContextSampleNumToDecodeTime(
      samples.search(), static_cast<std::uint32_t>(samples.decodingStart(first, time)), &from);
  if (!error) error = STContextSampleNumToDecodeTime(samples.search(), last, &to);
  if (error) return error;
  if (Run run; !samples.find(from.sampleNum, &run) && samples.areInPackets(run.entry.descriptionID)) {
    // Samples in packets may have to begin elsewhere than decodingStart says, so the start is
    // looked up again, before it is rounded to its packet.
    const auto needed = static_cast<std::uint32_t>(samples.soundStart(from.sampleNum));
    error = STContextSampleNumToDecodeTime(samples.search(), needed, &from);
    if (error) return error;
  }
  // Relies on the samples of a packet all lasting equally long. With quanta of 1024 and a duration
  // of 1, a start at position 1500 has 476 before it and moves back to 1024.
  from.decodeTime -= othersInPacket(samples, from.sampleNum).first * from.decodeDuration;
  // Moves to the last sample of the packet, whose own duration is added below. In the same run,
  // position 2500 has 571 behind it and moves to 3071, so the end is 3072 and the range lasts
  // 2048: two whole packets.
  to.decodeTime += othersInPacket(samples, last).second * to.decodeDuration;
  store(decodeStart, from.decodeTime);
  store(decodeDuration, to.decodeTime + to.decodeDuration - from.decodeTime);
  return noErr;
}

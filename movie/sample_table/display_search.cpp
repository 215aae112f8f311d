/*
 * Answers questions about display time by scanning samples in decode order, reading each through
 * the callbacks of an STContext. Searches use the totals and extremes that refresh() puts into the
 * context, begin at a sample found by sampleNear, and go through visitSamples, whose visitor
 * decides when to stop. Without display offsets both orders agree, and the lookups of the source
 * are enough. Examples below use four samples decoded at 0, 10, 20 and 30, each lasting 10, with
 * offsets 10, 30, 0 and 0, so that they are shown at 10, 40, 20 and 30.
 */
#include "movie/sample_table/display_search.h"

#include <algorithm>

#include "host/limited.h"

namespace {

// Has to run before anything reads the totals, extremes or offset flag of the context. The source
// writes straight into those fields, so after an error they may be partly new, and callers return
// without using them.
OSErr refresh(STContext* context) {
  if (!context) return paramErr;
  if (context->stateIsCurrent && context->stateIsCurrent(context->refCon) == 0) return noErr;
  return context->updateState(context->refCon, &context->hasNonZeroDisplayOffsets,
                              &context->totalDecodeDuration, &context->minDisplayTime,
                              &context->maxDisplayTime, &context->minDisplayOffset,
                              &context->maxDisplayOffset, &context->sampleCount);
}

// Lets a caller pass null for an output it does not want. Both arguments deduce Value, so their
// types have to agree exactly.
template <typename Value>
void store(Value* output, Value value) {
  if (output) *output = value;
}

std::int64_t displayTimeOf(const STSampleInfo& sample) {
  return limitedSum(sample.decodeTime, sample.displayOffset);
}

// The sample with this decode time, or the first or last one for a time outside.
OSErr sampleNear(STContext& context, std::int64_t decodeTime, std::int64_t* sampleNum) {
  // The lower bound is applied last: with a total duration of 0 the upper one is -1, and the
  // source is still asked for 0. With a total of 40, a wish for -20 becomes 0 and one for 50
  // becomes 39, so searches need not check their bounds.
  const std::int64_t time =
      std::max<std::int64_t>(0, std::min(decodeTime, limitedDifference(context.totalDecodeDuration, 1)));
  STSampleInfo info{};
  const OSErr error = STContextDecodeTimeToSampleNum(&context, &time, &info);
  *sampleNum = info.sampleNum;
  return error;
}

// Visits samples upward or downward, the last one included, until `visit` answers false. No film shows a sample among
// others that are decoded so much earlier or later; but one that says so would have millions visited for each picture.
template <typename Visit>
OSErr visitSamples(STContext& context, std::int64_t from, std::int64_t to, int step, Visit visit) {
  // Counted from the first sample, so up to 10,001 are visited. Reaching the limit is no error;
  // the caller goes on with what its visitor has gathered.
  constexpr std::int64_t most = 10'000;
  to = step > 0 ? std::min(to, from + most) : std::max(to, from - most);
  // Signed 64 bits let the number step below 1 or beyond the largest 32-bit one without wrapping.
  // When `from` already lies past `to`, nothing is visited and the answer is noErr, which callers
  // count on at the ends of the table.
  for (std::int64_t number = from; step > 0 ? number <= to : number >= to; number += step) {
    STSampleInfo sample{};
    const OSErr error = STContextSampleNumToDecodeTime(&context, static_cast<std::uint32_t>(number), &sample);
    if (error) return error;
    if (!visit(sample)) break;
  }
  return noErr;
}

// The sample shown after this one; of several the lowest. Its number is 0 when there is none.
OSErr findNext(STContext& context, const STSampleInfo& shown, STSampleInfo* next) {
  *next = {};
  if (!context.hasNonZeroDisplayOffsets) {
    if (shown.sampleNum >= context.sampleCount) return noErr;
    return STContextSampleNumToDecodeTime(&context, shown.sampleNum + 1, next);
  }
  const std::int64_t time = displayTimeOf(shown);
  std::int64_t start = 0;
  // Whatever is shown after `time` is decoded after time - maxDisplayOffset, so nothing before
  // this start can qualify.
  const OSErr error = sampleNear(context, limitedDifference(time, context.maxDisplayOffset), &start);
  if (error) return error;
  return visitSamples(context, start, context.sampleCount, 1, [&](const STSampleInfo& sample) {
    if (displayTimeOf(sample) <= time) return true;
    if (next->sampleNum == 0 || displayTimeOf(sample) < displayTimeOf(*next)) *next = sample;
    // A sample decoded after this bound is shown later than the best one so far, even with the
    // smallest offset. From sample 1, shown at 10: sample 2 is taken at 40, sample 3 replaces it
    // at 20, and sample 4, decoded at 30 > 20 - 0, ends the search.
    return sample.decodeTime <= limitedDifference(displayTimeOf(*next), context.minDisplayOffset);
  });
}

// The sample shown at a time.
OSErr findShown(STContext& context, std::int64_t time, STSampleInfo* found) {
  if (!context.hasNonZeroDisplayOffsets) return STContextDecodeTimeToSampleNum(&context, &time, found);
  if (time < context.minDisplayTime || time > context.maxDisplayTime) return noSampleAtTime;

  std::int64_t start = 0;
  OSErr error = sampleNear(context, time, &start);
  if (error) return error;

  // Upward to where samples are too late to be shown by then, unless one appears at that very time.
  const std::int64_t latestDecodeTime = limitedDifference(time, context.minDisplayOffset);
  std::int64_t end = context.sampleCount;
  *found = {};
  // Begins one past `start`, which is left to the downward pass. For time 25 `start` is sample 3;
  // sample 4 is decoded at 30, past the bound 25 - 0, so `end` becomes 4.
  error = visitSamples(context, start + 1, end, 1, [&](const STSampleInfo& sample) {
    if (displayTimeOf(sample) == time) {
      *found = sample;
    } else if (sample.decodeTime > latestDecodeTime) {
      end = sample.sampleNum;
    } else {
      return true;
    }
    return false;
  });
  // A sample that appears at that very time needs no downward pass, as none can appear later and
  // still be in time.
  if (error || found->sampleNum) return error;

  // From there downward to the one that appeared last.
  error = visitSamples(context, end, 1, -1, [&](const STSampleInfo& sample) {
    const std::int64_t appears = displayTimeOf(sample);
    // The strict comparison keeps the higher number when two samples appear together, as that one
    // is met first on the way down.
    if (appears <= time && (found->sampleNum == 0 || appears > displayTimeOf(*found))) *found = sample;
    if (found->sampleNum == 0) return true;
    // Goes on only while a sample decoded earlier could, with the largest offset, appear after the
    // best one. For time 25, sample 4 is too late at 30 and sample 3 is taken at 20; samples 2 and
    // 1 are still visited, as 20 + 30 and 10 + 30 exceed 20, but change nothing.
    return appears != time && limitedSum(sample.decodeTime, context.maxDisplayOffset) > displayTimeOf(*found);
  });
  // Groups as (error || found) ? error : noSampleAtTime, so an error of the source takes
  // precedence and a found sample gives noErr.
  return error || found->sampleNum ? error : noSampleAtTime;
}

// How long a sample stays: until the next one appears. The sample shown last stays for its decode duration.
OSErr findDisplayDuration(STContext& context, const STSampleInfo& sample, std::int64_t* duration) {
  *duration = sample.decodeDuration;
  if (!context.hasNonZeroDisplayOffsets) return noErr;
  // Needs no initial value, because findNext clears it before anything else.
  STSampleInfo next;
  const OSErr error = findNext(context, sample, &next);
  if (!error && next.sampleNum) *duration = limitedDifference(displayTimeOf(next), displayTimeOf(sample));
  return error;
}

}  // namespace

// The braces follow the order of the members, where refCon comes first, and zero the state behind
// them. A stateIsCurrent that answers 0 before the first updateState would therefore have searches
// use that zeroed state.
void STContextSetup(STContext* context, decltype(STContext::decodeTimeToSampleNum) decodeTimeToSampleNum,
                    decltype(STContext::sampleNumToDecodeTime) sampleNumToDecodeTime,
                    decltype(STContext::updateState) updateState,
                    decltype(STContext::stateIsCurrent) stateIsCurrent, void* refCon) {
  *context = {refCon, decodeTimeToSampleNum, sampleNumToDecodeTime, updateState, stateIsCurrent};
}

OSErr STContextGetSampleCount(STContext* context, std::uint32_t* count) {
  const OSErr error = refresh(context);
  if (!error) store(count, context->sampleCount);
  return error;
}

// Leaves the refresh and the null checks to STContextGetTimeInfo.
OSErr STContextGetDecodeDuration(STContext* context, std::int64_t* duration) {
  return STContextGetTimeInfo(context, nullptr, nullptr, nullptr, duration, nullptr, nullptr);
}

OSErr STContextGetTimeInfo(STContext* context, bool* hasNonZeroDisplayOffsets, std::int64_t* minDisplayTime,
                           std::int64_t* maxDisplayTime, std::int64_t* totalDecodeDuration,
                           std::int64_t* minDisplayOffset, std::int64_t* maxDisplayOffset) {
  if (const OSErr error = refresh(context)) return error;
  store(hasNonZeroDisplayOffsets, context->hasNonZeroDisplayOffsets);
  store(minDisplayTime, context->minDisplayTime);
  store(maxDisplayTime, context->maxDisplayTime);
  store(totalDecodeDuration, context->totalDecodeDuration);
  store(minDisplayOffset, context->minDisplayOffset);
  store(maxDisplayOffset, context->maxDisplayOffset);
  return noErr;
}

// Goes straight to the source without a refresh, as does STContextSampleNumToDecodeTime. Neither
// uses the state in the context, and the searches call them for sample after sample.
OSErr STContextDecodeTimeToSampleNum(STContext* context, const std::int64_t* decodeTime, STSampleInfo* info) {
  return context ? context->decodeTimeToSampleNum(context->refCon, decodeTime, info) : paramErr;
}

OSErr STContextSampleNumToDecodeTime(STContext* context, std::uint32_t sampleNum, STSampleInfo* info) {
  return context ? context->sampleNumToDecodeTime(context->refCon, sampleNum, info) : paramErr;
}

OSErr STContextSampleNumToNextDisplayTime(STContext* context, std::uint32_t sampleNum, bool forward,
                                          std::int64_t* nextDisplayTime, std::uint32_t* nextSampleNum) {
  if (const OSErr error = refresh(context)) return error;
  if (sampleNum < 1 || sampleNum > context->sampleCount) return noSuchSample;

  STSampleInfo sample{}, next{};
  std::int64_t time = 0;
  OSErr error = STContextSampleNumToDecodeTime(context, sampleNum, &sample);
  if (error) return error;
  if (forward) {
    error = findNext(*context, sample, &next);
    // Stays in use only if findNext leaves `next` at sample 0: after sample 2, shown last, the
    // answer is 40.
    if (context->hasNonZeroDisplayOffsets) time = context->maxDisplayTime;
  } else if (context->hasNonZeroDisplayOffsets) {
    // One unit before this sample appears, the previous one is still shown: from sample 3, shown
    // at 20, time 19 leads to sample 1. For a sample at minDisplayTime, findShown answers
    // noSampleAtTime, which is handed on; without offsets the first sample gives sample 0 at time
    // 0 instead.
    error = findShown(*context, limitedDifference(displayTimeOf(sample), 1), &next);
  } else if (sampleNum > 1) {
    error = STContextSampleNumToDecodeTime(context, sampleNum - 1, &next);
  }
  if (error) return error;
  store(nextDisplayTime, next.sampleNum ? displayTimeOf(next) : time);
  store(nextSampleNum, next.sampleNum);
  return noErr;
}

OSErr STContextDisplayTimeToSampleNum(STContext* context, const std::int64_t* displayTime, STSampleInfo* info,
                                      std::int64_t* sampleDisplayTime, std::int64_t* sampleDisplayDuration) {
  if (!displayTime || !info) return paramErr;
  if (const OSErr error = refresh(context)) return error;
  STSampleInfo found{};
  if (const OSErr error = findShown(*context, *displayTime, &found)) return error;
  std::int64_t duration = 0;
  // The duration can take a second search, so it is looked for on request only.
  if (sampleDisplayDuration) {
    if (const OSErr error = findDisplayDuration(*context, found, &duration)) return error;
  }
  *info = found;
  store(sampleDisplayTime, displayTimeOf(found));
  store(sampleDisplayDuration, duration);
  return noErr;
}

OSErr STContextSampleNumToDisplayTime(STContext* context, std::uint32_t sampleNum, STSampleInfo* info,
                                      std::int64_t* displayTime, std::int64_t* displayDuration) {
  if (!context || !info) return paramErr;
  STSampleInfo sample{};
  if (const OSErr error = STContextSampleNumToDecodeTime(context, sampleNum, &sample)) return error;
  std::int64_t duration = 0;
  // The display time follows from the sample alone. Only the duration needs the state, so the
  // refresh waits until here, but has to come before findDisplayDuration reads the offset flag.
  if (displayDuration) {
    OSErr error = refresh(context);
    if (!error) error = findDisplayDuration(*context, sample, &duration);
    if (error) return error;
  }
  *info = sample;
  store(displayTime, displayTimeOf(sample));
  store(displayDuration, duration);
  return noErr;
}

OSErr STContextDisplayTimeRangeToSampleNumRange(STContext* context, const std::int64_t* start,
                                                const std::int64_t* duration, std::uint32_t* firstSampleNum,
                                                std::uint32_t* lastSampleNum) {
  if (!start || !duration) return paramErr;
  if (*duration <= 0) return badDuration;
  if (const OSErr error = refresh(context)) return error;

  STSampleInfo first{}, last{};
  OSErr error = findShown(*context, *start, &first);
  // The end of the range is exclusive: start 30 with duration 11 covers 30 to 40. With offsets, a
  // range whose final unit lies after maxDisplayTime fails with noSampleAtTime.
  if (!error) error = findShown(*context, limitedSum(*start, *duration - 1), &last);
  if (!error && context->hasNonZeroDisplayOffsets && first.sampleNum != last.sampleNum) {
    // Samples decoded before the first one, or after the last one, may be shown in between.
    const std::int64_t begin = displayTimeOf(first);
    std::int64_t from = 0, to = 0, lastDuration = 0;
    error = findDisplayDuration(*context, last, &lastDuration);
    const std::int64_t end = limitedSum(displayTimeOf(last), lastDuration);
    if (!error) error = sampleNear(*context, limitedDifference(begin, context->maxDisplayOffset), &from);
    if (!error) error = sampleNear(*context, limitedDifference(end, context->minDisplayOffset), &to);
    if (!error) {
      // Takes the lowest number shown at `begin` or later. For 30 to 40, findShown gave sample 4
      // as first and sample 2 as last; this scan passes sample 1, shown at 10, and stops at sample
      // 2, shown at 40.
      error = visitSamples(*context, from, context->sampleCount, 1, [&](const STSampleInfo& sample) {
        if (displayTimeOf(sample) < begin) return true;
        first = sample;
        return false;
      });
    }
    if (!error) {
      // The mirror image, for the highest number shown before `end`. In the example `end` is 40 +
      // 10, and sample 4 is met first, so the range becomes 2 to 4. There is no need to go below
      // `last`, which qualifies itself.
      error = visitSamples(*context, to, last.sampleNum, -1, [&](const STSampleInfo& sample) {
        if (displayTimeOf(sample) >= end) return true;
        last = sample;
        return false;
      });
    }
  }
  if (error) return error;
  store(firstSampleNum, first.sampleNum);
  store(lastSampleNum, last.sampleNum);
  return noErr;
}

OSErr STContextSampleNumRangeToDisplayTimeRange(STContext* context, std::uint32_t first, std::uint32_t count,
                                                std::int64_t* minDisplayTime, std::int64_t* maxDisplayTime,
                                                std::int64_t* endDisplayTime, std::uint32_t* earliestSample,
                                                std::uint32_t* latestSample) {
  if (count < 1) return paramErr;
  if (const OSErr error = refresh(context)) return error;
  // Comparing differences avoids first + count, which might wrap. It relies on count being at
  // least 1 and first at most sampleCount. Of 4 samples, first 3 with count 2 passes, as 1 is not
  // above 1, while count 3 is refused.
  if (first < 1 || first > context->sampleCount || count - 1 > context->sampleCount - first) {
    return noSuchSample;
  }
  const std::int64_t last = std::int64_t{first} + count - 1;
  STSampleInfo firstInfo{}, lastInfo{};
  OSErr error = STContextSampleNumToDecodeTime(context, first, &firstInfo);
  if (!error) error = STContextSampleNumToDecodeTime(context, static_cast<std::uint32_t>(last), &lastInfo);
  if (error) return error;

  STSampleInfo earliest = firstInfo, latest = lastInfo;
  if (context->hasNonZeroDisplayOffsets) {
    // Begins again at the first sample, so that among samples shown equally late the one met first
    // is kept.
    latest = firstInfo;
    const auto considerLatest = [&](const STSampleInfo& sample) {
      if (displayTimeOf(sample) > displayTimeOf(latest)) latest = sample;
    };
    // Upward as long as a sample can be shown before the first one, then downward from the last one for as
    // long as a sample can be shown after it.
    std::int64_t compared = first;
    // Decoded at this time or later, a sample cannot be shown before the first one. For samples 2
    // to 4 the bound is 40 - 0, so 3 and 4 are both compared, and sample 3 becomes the earliest at
    // 20.
    const std::int64_t tooLate = limitedDifference(displayTimeOf(firstInfo), context->minDisplayOffset);
    error = visitSamples(*context, std::int64_t{first} + 1, last, 1, [&](const STSampleInfo& sample) {
      if (sample.decodeTime >= tooLate) return false;
      if (displayTimeOf(sample) < displayTimeOf(earliest)) earliest = sample;
      considerLatest(sample);
      // Marks how far the upward pass came, so that the downward one ends above it and compares no
      // sample twice.
      compared = sample.sampleNum;
      return true;
    });
    const std::int64_t tooEarly = limitedDifference(displayTimeOf(lastInfo), context->maxDisplayOffset);
    // When only the earliest sample is wanted, `latest` stays unfinished, but then no output
    // receives it.
    if (!error && (maxDisplayTime || endDisplayTime || latestSample)) {
      error = visitSamples(*context, last, compared + 1, -1, [&](const STSampleInfo& sample) {
        if (sample.decodeTime < tooEarly) return false;
        considerLatest(sample);
        return true;
      });
    }
  }
  std::int64_t duration = 0;
  if (!error && endDisplayTime) error = findDisplayDuration(*context, latest, &duration);
  if (error) return error;
  store(minDisplayTime, displayTimeOf(earliest));
  store(maxDisplayTime, displayTimeOf(latest));
  store(endDisplayTime, limitedSum(displayTimeOf(latest), duration));
  store(earliestSample, earliest.sampleNum);
  store(latestSample, latest.sampleNum);
  return noErr;
}

// Display times of samples, over any source that knows their decode times and display offsets.
//
// Samples with display offsets are shown in another order than they are decoded. None is shown further from
// its decode time than the smallest and the largest offset say, so each search begins at a sample that is
// found by its decode time, and ends where the samples are out of reach. Every operation answers paramErr
// without a context, and hands on the errors of the source; outputs are written on success only.
#pragma once

#include "kinemo/sample_table.h"

struct STContext {
  // The source. Times come by address.
  void* refCon;
  OSErr (*decodeTimeToSampleNum)(void* refCon, const std::int64_t* decodeTime, STSampleInfo* info);
  OSErr (*sampleNumToDecodeTime)(void* refCon, std::uint32_t sampleNum, STSampleInfo* info);
  OSErr (*updateState)(void* refCon, bool* hasNonZeroDisplayOffsets, std::int64_t* totalDecodeDuration,
                       std::int64_t* minDisplayTime, std::int64_t* maxDisplayTime,
                       std::int64_t* minDisplayOffset, std::int64_t* maxDisplayOffset,
                       std::uint32_t* sampleCount);
  // Answers 0 when the state below may be used as it is. Without it every operation asks for the state anew.
  std::int32_t (*stateIsCurrent)(void* refCon);

  // What the source last said of all its samples. `maxDisplayTime` is when the sample shown last appears.
  bool hasNonZeroDisplayOffsets;
  std::int64_t totalDecodeDuration;
  std::int64_t minDisplayTime, maxDisplayTime;
  std::int64_t minDisplayOffset, maxDisplayOffset;
  std::uint32_t sampleCount;
};

void STContextSetup(STContext* context, decltype(STContext::decodeTimeToSampleNum) decodeTimeToSampleNum,
                    decltype(STContext::sampleNumToDecodeTime) sampleNumToDecodeTime,
                    decltype(STContext::updateState) updateState,
                    decltype(STContext::stateIsCurrent) stateIsCurrent, void* refCon);

// A search over a sample table.
STContext displaySearch(KMSampleTable table);

[[nodiscard]] OSErr STContextGetSampleCount(STContext* context, std::uint32_t* count);
[[nodiscard]] OSErr STContextGetDecodeDuration(STContext* context, std::int64_t* duration);
// Every output may be NULL.
[[nodiscard]] OSErr STContextGetTimeInfo(STContext* context, bool* hasNonZeroDisplayOffsets,
                                         std::int64_t* minDisplayTime, std::int64_t* maxDisplayTime,
                                         std::int64_t* totalDecodeDuration, std::int64_t* minDisplayOffset,
                                         std::int64_t* maxDisplayOffset);

[[nodiscard]] OSErr STContextDecodeTimeToSampleNum(STContext* context, const std::int64_t* decodeTime,
                                                   STSampleInfo* info);
[[nodiscard]] OSErr STContextSampleNumToDecodeTime(STContext* context, std::uint32_t sampleNum,
                                                   STSampleInfo* info);

// The sample shown after or before this one, and when it appears. After the last one it is sample 0, at the
// time when the last one appears or, without display offsets, at 0.
[[nodiscard]] OSErr STContextSampleNumToNextDisplayTime(STContext* context, std::uint32_t sampleNum,
                                                        bool forward, std::int64_t* nextDisplayTime,
                                                        std::uint32_t* nextSampleNum);

// The sample that is shown at a time, when it appeared and how long it stays. With display offsets no sample
// is found after the last one has appeared.
[[nodiscard]] OSErr STContextDisplayTimeToSampleNum(STContext* context, const std::int64_t* displayTime,
                                                    STSampleInfo* info, std::int64_t* sampleDisplayTime,
                                                    std::int64_t* sampleDisplayDuration);
[[nodiscard]] OSErr STContextSampleNumToDisplayTime(STContext* context, std::uint32_t sampleNum,
                                                    STSampleInfo* info, std::int64_t* displayTime,
                                                    std::int64_t* displayDuration);

// The samples that have to be decoded to show a range of time.
[[nodiscard]] OSErr STContextDisplayTimeRangeToSampleNumRange(STContext* context, const std::int64_t* start,
                                                              const std::int64_t* duration,
                                                              std::uint32_t* firstSampleNum,
                                                              std::uint32_t* lastSampleNum);

// As KMSampleTableSampleNumRangeToDisplayTimeRange.
[[nodiscard]] OSErr STContextSampleNumRangeToDisplayTimeRange(
    STContext* context, std::uint32_t first, std::uint32_t count, std::int64_t* minDisplayTime,
    std::int64_t* maxDisplayTime, std::int64_t* endDisplayTime, std::uint32_t* earliestSample,
    std::uint32_t* latestSample);

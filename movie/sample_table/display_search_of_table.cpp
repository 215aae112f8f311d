// A sample table as the source of searches by display time. This file and display_search.cpp need nothing of
// the library but its exported calls, so that a media handler can be built with them too.
#include <algorithm>

#include "movie/sample_table/display_search.h"

namespace {

OSErr SampleTblDecodeTimeToSampleNum(void* table, const std::int64_t* decodeTime, STSampleInfo* info) {
  return KMSampleTableDecodeTimeToSampleNum(static_cast<KMSampleTable>(table), *decodeTime, info);
}

OSErr SampleTblSampleNumToDecodeTime(void* table, std::uint32_t sampleNum, STSampleInfo* info) {
  return KMSampleTableSampleNumToDecodeTime(static_cast<KMSampleTable>(table), sampleNum, info);
}

OSErr SampleTblUpdateContextState(void* source, bool* hasNonZeroDisplayOffsets,
                                  std::int64_t* totalDecodeDuration, std::int64_t* minDisplayTime,
                                  std::int64_t* maxDisplayTime, std::int64_t* minDisplayOffset,
                                  std::int64_t* maxDisplayOffset, std::uint32_t* sampleCount) {
  const auto table = static_cast<KMSampleTable>(source);
  OSErr error = KMSampleTableGetAnyNonZeroDisplayOffsetsExist(
      table, 1, KMSampleTableGetNumberOfEntries(table), hasNonZeroDisplayOffsets);
  if (!error) error = KMSampleTableGetMinAndMaxRelativeDisplayTimes(table, minDisplayTime, maxDisplayTime);
  if (!error) error = KMSampleTableGetMinAndMaxDisplayOffsets(table, minDisplayOffset, maxDisplayOffset);
  if (error) return error;
  *totalDecodeDuration = KMSampleTableGetTotalDecodeDuration(table, nullptr);
  *sampleCount =
      static_cast<std::uint32_t>(std::min<std::int64_t>(KMSampleTableGetNumberOfSamples(table), UINT32_MAX));
  return noErr;
}

}  // namespace

STContext displaySearch(KMSampleTable table) {
  STContext context;
  STContextSetup(&context, SampleTblDecodeTimeToSampleNum, SampleTblSampleNumToDecodeTime,
                 SampleTblUpdateContextState, nullptr, table);
  return context;
}

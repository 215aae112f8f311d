// The time code of a part. Others take the number in a track's first sample for that of the film's first picture,
// wherever in the sample the track begins.
#include <algorithm>

#include "editing/media_copy.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/sample_table.h"
#include "movie/media_samples.h"
#include "movie/records.h"

namespace {

struct TimeCodeDescription {
  SampleDescription sample;
  Big<std::int32_t> reserved;
  Big<std::uint32_t> flags;
  Big<std::int32_t> timeScale, frameDuration;
  std::uint8_t framesPerSecond, alsoReserved;
};
static_assert(sizeof(TimeCodeDescription) == 34 && alignof(TimeCodeDescription) == 1);

}  // namespace

bool MediaCopy::writesTimeCode() const { return isForOthers_ && (*from_)->mediaType == 'tmcd'; }

OSErr MediaCopy::countFromLateSample(const LateSample& late, SampleDescriptionHandle description,
                                     KMSampleTable table) {
  Big<std::uint32_t> number = 0;
  Size size = 0;
  TimeValue64 time = 0;
  auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime((*from_)->handler, late.number, &time, nullptr));
  if (error == noErr)
    error = GetMediaSample2_priv(from_, &number, sizeof number, &size, time, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, 1, nullptr, nullptr);
  if (error != noErr || size != sizeof number ||
      QRMemGetHandleSize(reinterpret_cast<Handle>(description)) < Size{sizeof(TimeCodeDescription)})
    return error;
  const auto& code = **reinterpret_cast<TimeCodeDescription**>(description);
  const std::int64_t frame = std::int64_t{code.frameDuration} * (*from_)->timeScale;
  if (frame <= 0 || code.timeScale <= 0) return noErr;
  // A cut lies where its picture begins only as nearly as the film counts.
  const TimeValue64 rounding = (*from_)->timeScale / std::max(movieScale_, 1) + 1;
  number = static_cast<std::uint32_t>(number + (late.by + rounding) * code.timeScale / frame);
  std::int64_t place = 0;
  error =
      addBytes({reinterpret_cast<const char*>(&number), sizeof number}, (*description)->dataRefIndex, &place);
  return error == noErr ? KMSampleTableSetEntriesDataOffsets(table, 1, 1, 1, &place) : error;
}

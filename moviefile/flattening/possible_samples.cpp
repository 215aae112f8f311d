/*
 * Weighs the samples that the edits of a track play against a budget, which shrinks with each
 * track that is accepted. Samples are counted from their numbers at both ends of an edit, not one
 * by one. Only when the budget falls short are the files of the track opened, and their sizes
 * raise it. So the answer depends on which tracks were asked about before.
 */
#include "moviefile/flattening/possible_samples.h"

#include <algorithm>

#include "host/counting.h"
#include "host/limited.h"
#include "kinemo/calls/media_handler.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/valid.h"
#include "moviefile/files/storage.h"
#include "moviefile/held_files.h"

namespace {

// A file that cannot be opened gives no room. One that opens but does not tell its size counts as
// 2^40 bytes, which is hardly a limit.
std::int64_t sizeOfData(ComponentInstance mediaHandler, std::int16_t index) {
  constexpr std::int64_t unknown = std::int64_t{1} << 40;
  ComponentInstance data = nullptr;
  std::int64_t size = 0;
  if (openDataOf(mediaHandler, index, &data) != noErr) return 0;
  return HandlerStorage(data).getSize(&size) == noErr ? size : unknown;
}

// How many samples an edit plays.
std::int64_t samplesOf(const TrackEditEntry& edit, TimeScale movieScale, const MediaType& media) {
  const TimeValue64 length = playedDuration(edit.trackDuration, movieScale, media.timeScale, edit.mediaRate);
  const auto numberAt = [&](TimeValue64 time) {
    std::int32_t number = 0;
    time = std::clamp<TimeValue64>(time, 0, std::max<TimeValue64>(media.decodeDuration - 1, 0));
    MediaMediaDecodeTimeToSampleNum(media.handler, &time, &number, nullptr, nullptr);
    return std::int64_t{number};
  };
  // Without the sign it does not matter which end comes first. Both ends count: samples 10 to 14
  // make 5.
  return std::abs(numberAt(limitedSum(edit.mediaTime, length)) - numberAt(edit.mediaTime)) + 1;
}

}  // namespace

bool PossibleSamples::haveRoomFor(Track track) {
  const Media media = (*track)->media;
  if (!isMedia(media) || !(*media)->handler) return true;
  const TimeScale movieScale = (*(*track)->movie)->timeScale;
  std::int64_t samples = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry edit = trackEdits(track)[i];
    if (edit.mediaTime < 0) continue;
    const std::int64_t all = samplesOf(edit, movieScale, **media);
    // With a slice of 300, sound that lasts 3000 counts as 11 at most, even if it has 100000
    // samples.
    samples +=
        (*media)->mediaType == 'soun' ? std::min<std::int64_t>(all, edit.trackDuration / slice_ + 1) : all;
  }
  if (samples > left_) addFilesOf(track);
  if (samples > left_) return false;
  // A refused track takes nothing from the budget, though what its files added stays for later
  // ones.
  left_ -= samples;
  return true;
}

void PossibleSamples::addFilesOf(Track track) {
  constexpr std::int64_t smallest = 2;  // the length of a text without letters
  const ComponentInstance handler = (*(*track)->media)->handler;
  std::int16_t count = 0;
  MediaGetDataRefBlobCount(handler, &count);
  for (const std::int16_t index : upTo(count)) {
    const std::int64_t size = sizeOfData(handler, index);
    if (fileSizes_.insert(size).second) left_ += size / smallest;
  }
}

/*
 * Follows the edits through the source and plans a sample for each one met on the way, leaving
 * gaps without media. Where an edit begins inside a sample, addNumberAt makes a new one with the
 * number counted on to that place; the others are copied. The time in the source and end_ in the
 * new media go on together until the edit is filled.
 */
#include "moviefile/flattening/planned_time_code.h"

#include <algorithm>
#include <cstring>

#include "editing/sample_times.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/shown_moments.h"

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

bool PlannedTimeCode::canPlan(Track track) { return plays(track, 'tmcd') && playsForwards(track); }

OSErr PlannedTimeCode::plan() {
  for (const PlayedEdit& edit : playedEdits()) {
    if (edit.mediaStart < 0) continue;
    const bool goesOn = !edits_.empty() && edits_.back().end == edit.start && edits_.back().rate == edit.rate;
    if (!goesOn) edits_.push_back({edit.start, edit.start, end_, edit.rate});
    edits_.back().end = edit.end;
    // At least one unit, so that even the shortest edit gets a sample.
    const TimeValue64 end = std::max(inMedia(edits_.back(), edit.end), end_ + 1);
    TimeValue64 time = std::clamp(edit.mediaStart, (*source())->displayStartTime, edit.mediaEnd - 1);
    for (bool isFirst = true; end_ < end; isFirst = false) {
      std::int32_t sample = 0;
      TimeValue64 appears = 0, stays = 0;
      OSErr error = shownAt((*source())->handler, time, &sample, &appears, &stays);
      if (error == noErr && times_.size() == mostSamples) error = tooLarge;
      if (error == noErr && isFirst && appears < time) {
        error = addNumberAt(time, sample, appears);
      } else {
        runs_.push_back({times_.size(), sample});
      }
      if (error != noErr) return error;
      times_.push_back({end_, end_});
      // The last one stays.
      const bool isLast = appears + stays >= edit.mediaEnd;
      // What is left of the sample: of one that appears at 0 and stays for 100, a cut at 40 leaves
      // 60.
      end_ = isLast ? end : std::min(end, end_ + appears + stays - time);
      time = appears + stays;
    }
  }
  return noErr;
}

OSErr PlannedTimeCode::addNumberAt(TimeValue64 time, std::int32_t sample, TimeValue64 appears) {
  OSErr error = noErr;
  Run run{times_.size(), sample, nullptr, OwnedHandle(QRMemNewHandle(0, &error))};
  if (error != noErr) return error;
  Big<std::uint32_t> number = 0;
  const std::optional<std::string> stored = read(sample, run.description);
  // When this is not a number of four bytes with a full description, the run gets no made data,
  // and the sample is copied as it is.
  if (stored && stored->size() == sizeof number &&
      QRMemGetHandleSize(run.description) >= Size{sizeof(TimeCodeDescription)}) {
    std::memcpy(&number, stored->data(), sizeof number);
    const auto& code = **reinterpret_cast<TimeCodeDescription**>(Handle{run.description});
    const std::int64_t frame = std::int64_t{code.frameDuration} * (*source())->timeScale;
    // A cut lies where its picture begins only as nearly as the film counts.
    const TimeValue64 rounding = (*source())->timeScale / std::max(movieScale_, 1) + 1;
    // With 25 frames a second and both film and media at 600, rounding is 2. A cut 47 units behind
    // the start gives 49 * 25 / 600 = 2 frames, where 47 alone would give 1.
    if (frame > 0 && code.timeScale > 0)
      number = static_cast<std::uint32_t>(number + (time - appears + rounding) * code.timeScale / frame);
    run.made = std::make_shared<const std::string>(reinterpret_cast<const char*>(&number), sizeof number);
  }
  runs_.push_back(std::move(run));
  return noErr;
}

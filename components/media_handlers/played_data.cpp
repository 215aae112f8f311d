/*
 * Works out which of a media's data its track plays, what of that is missing, and where the track
 * has a gap for it. Edits give media times, sampleNear turns these into sample numbers, and clipOf
 * finds the clip and so the data reference. The functions for a whole media gather this per data
 * reference, while the two media handler calls ask it for one moment. Sample numbers and data
 * references count from 1, the vectors from 0.
 */
#include "played_data.h"

#include <algorithm>
#include <functional>
#include <span>
#include <utility>

#include "handler.h"
#include "host/counting.h"
#include "host/grevel/regions.h"
#include "host/limited.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/coverage.h"
#include "kinemo/media.h"
#include "kinemo/media_data.h"
#include "kinemo/movie_time.h"
#include "kinemo/own_plug_ins/shown_moments.h"
#include "kinemo/tracks.h"
#include "render.h"
#include "shared/whole_call.h"

namespace {

// The last clip that begins at or before the sample: with clips from samples 1, 51 and 101, sample
// 60 gets index 1. The result is 0 even without clips, so whoever indexes with it needs at least
// one.
std::size_t clipOf(const std::vector<Clip>& clips, std::int64_t sampleNum) {
  const auto next = std::ranges::upper_bound(clips, sampleNum, {}, &Clip::firstSample);
  return static_cast<std::size_t>(std::max<std::ptrdiff_t>(next - clips.begin() - 1, 0));
}

// The sample that is shown at a time, or the nearest one.
std::int64_t sampleNear(Samples& samples, TimeValue64 mediaTime) {
  STSampleInfo info{};
  if (samples.findShown(mediaTime, &info, nullptr, nullptr) == noErr) return info.sampleNum;
  // Callers make sure that there are samples, since the last number would otherwise be 0.
  return mediaTime < samples.displayStart() ? 1 : samples.count();
}

// What the media shows around a time without coming to missing data, or to data that is there again.
MediaStretch stretchAround(MediaHandler* handler, TimeValue64 mediaTime) {
  Samples& samples = handler->samples();
  const std::vector<Clip>& clips = samples.clips();
  const std::size_t clip = clipOf(clips, sampleNear(samples, mediaTime));
  const auto isAlike = [&, isMissing = handler->data().isMissing(clips[clip].dataRef)](std::size_t other) {
    return handler->data().isMissing(clips[other].dataRef) == isMissing;
  };
  // With clips that are there, there, missing and there, clip 1 gives first 0 and end 2: no lower
  // limit, and an end where clip 2 is first displayed.
  std::size_t first = clip, end = clip + 1;
  while (first > 0 && isAlike(first - 1)) --first;
  while (end < clips.size() && isAlike(end)) ++end;
  return {first == 0 ? INT64_MIN : samples.displayTimeOf(clips[first].firstSample),
          end == clips.size() ? INT64_MAX : samples.displayTimeOf(clips[end].firstSample)};
}

// When the track comes to a gap, or to its end.
OSErr getNextSpatialChange(MediaHandler* handler, TimeValue* change) {
  *change = -1;
  const Display& display = handler->display;
  if (!display.track || handler->samples().count() == 0 || !handler->data().wasAnyMissing()) return noErr;
  const TimeValue now = GetMovieTime(GetTrackMovie(display.track), nullptr);
  const TimeValue64 mediaTime = TrackTimeToMediaDisplayTime(now, display.track);
  const MediaStretch stretch = mediaTime < 0 ? MediaStretch{} : stretchAround(handler, mediaTime);
  ShownMoments moments{};
  KMGetShownMoments(display.track, now, &stretch, 0, &moments);
  // Backwards the stretch is left at its first moment. What is not above 0 or does not fit a
  // TimeValue leaves the -1.
  const TimeValue64 next = display.rate < 0 ? moments.first : moments.end;
  if (next > 0 && next <= INT32_MAX) *change = static_cast<TimeValue>(next);
  return noErr;
}

// The region is all of the track.
OSErr getSpatialRegion(MediaHandler* handler, RgnHandle region, TimeValue mediaTime) {
  Samples& samples = handler->samples();
  // Without samples there is no clip to look up, so the count is asked first. Where there is no
  // gap the region stays as it was handed in.
  handler->display.hasGap = samples.count() > 0 && lacksDataOf(handler, sampleNear(samples, mediaTime));
  if (handler->display.hasGap) SetEmptyRgn(region);
  return noErr;
}

constexpr ComponentOperation playedDataCalls[] = {
    {MediaGetNextSpatialChangeSelector, receiveWhole<getNextSpatialChange>},
    {MediaGetSrcSpatialRgnSelector, receiveWhole<getSpatialRegion>},
};

}  // namespace

std::vector<bool> playedData(MediaHandler* handler) {
  const auto count = static_cast<std::size_t>(handler->data().count());
  Samples& samples = handler->samples();
  if (samples.count() == 0) return std::vector<bool>(count);
  std::vector<Clip> clips;
  if (count > 1) clips = samples.clips();
  // Differences instead of a loop over clips: an edit over clips 1 and 2 of three adds 1 at 1 and
  // takes it away at 3, so the running sum is 0, 1, 1. The extra element is for edits that reach
  // the last clip.
  std::vector<int> begins(clips.size() +
                          1);  // how many edits begin to play there, less those that end before
  const Track track = GetMediaTrack(handler->media);
  PlayedEdit edit{};
  for (TimeValue64 time = 0; KMGetPlayedEdit(track, time, &edit); time = edit.end) {
    if (edit.mediaStart < 0) continue;
    if (count == 1) return {true};  // no need to look through its samples
    const auto clipAt = [&](TimeValue64 moment) {
      return clipOf(clips, sampleNear(samples, KMGetPlayedMediaTime(&edit, moment)));
    };
    // The braces matter: minmax of a list returns values, that of two arguments references to
    // temporaries that would be gone.
    const auto [first, last] = std::minmax({clipAt(edit.start), clipAt(edit.end - 1)});
    ++begins[first];
    --begins[last + 1];
  }
  std::vector<bool> played(count);
  int edits = 0;
  for (std::size_t i = 0; i < clips.size(); ++i) {
    edits += begins[i];
    const auto place = static_cast<std::size_t>(clips[i].dataRef) - 1;
    if (edits > 0 && place < count) played[place] = true;
  }
  return played;
}

std::vector<PlayedTime> playedTimes(const std::vector<Media>& media, bool isSound) {
  std::vector<PlayedTime> times;
  for (const Media each : media) {
    const Track track = GetMediaTrack(each);
    PlayedEdit edit{};
    for (TimeValue64 time = 0; KMGetPlayedEdit(track, time, &edit); time = edit.end) {
      if (edit.mediaStart < 0) continue;
      // In the film's last moment a picture may begin, but sound goes on to its end.
      const auto [first, last] =
          std::minmax({KMGetPlayedMediaTime(&edit, edit.start),
                       KMGetPlayedMediaTime(&edit, isSound ? edit.end : edit.end - 1)});
      // Sound is asked at the exclusive end and then steps back one media unit. At a movie scale
      // of 600 and a media scale of 44100 one movie unit is 73.5 media units, which edit.end - 1
      // would leave out.
      times.push_back({first, isSound ? std::max(first, last - 1) : last});
    }
  }
  return times;
}

// The samples that are played of a clip, as long as they have one size. Then only marks on both sides of a cut tell where the next
// part lies once another program has written the file anew.
class SamplesOfOneSize {
 public:
  void add(const Run& run, std::int64_t count) {
    const SampleRow row{run.offset(), run.size(count), count};
    // Compares bytes per sample by cross products, so that no division rounds: 1200 bytes in 3
    // samples match 4000 in 10, as both products are 12000. One mismatch empties the rows for
    // good, and markCuts then marks nothing.
    haveOneSize_ &= rows_.empty() || limitedProduct(row.size, rows_.front().count) ==
                                         limitedProduct(rows_.front().size, count);
    if (!haveOneSize_) return rows_.clear();
    if (row.size > 0) rows_.push_back(row);
  }
  // Where more is left out than pictures between two pieces of sound.
  void markCuts(ClipMarks* marks) {
    constexpr std::size_t most = 3;  // others would take long to look at
    std::ranges::sort(rows_, {}, &SampleRow::start);
    std::vector<std::pair<std::int64_t, std::size_t>> gaps;
    std::int64_t sum = 0;
    for (std::size_t i = 1; i < rows_.size(); ++i) {
      const std::int64_t gap = limitedDifference(rows_[i].start, rows_[i - 1].end());
      if (gap <= 0) continue;
      gaps.push_back({gap, i});
      sum = limitedSum(sum, gap);
    }
    std::ranges::sort(gaps, std::greater());
    const auto count = static_cast<std::int64_t>(gaps.size());
    for (const auto& [gap, next] : std::span(gaps).first(std::min(most, gaps.size()))) {
      // The largest gaps come first, so the first small one ends the search. Gaps of 1000, 100 and
      // 100 average 400, which makes the limit 600, and just the first gets marks. A single gap
      // has nothing to be compared with and gets them anyway.
      if (count > 1 && gap < sum / count * 3 / 2) break;
      marks->addAtCut(rows_[next - 1].start, rows_[next - 1].end(), false);
      marks->addAtCut(rows_[next].start, rows_[next].end(), true);
    }
  }

 private:
  std::vector<SampleRow> rows_;
  bool haveOneSize_ = true;
};

std::vector<ClipMarks> marksOfPlayed(MediaHandler* handler, const std::vector<PlayedTime>& times) {
  struct Range {
    std::int64_t first, last;
  };
  std::vector<ClipMarks> marks(static_cast<std::size_t>(handler->data().count()));
  Samples& samples = handler->samples();
  if (samples.count() == 0) return marks;
  std::vector<Range> ranges;
  for (const PlayedTime& time : times) {
    const auto [first, last] = std::minmax({sampleNear(samples, time.first), sampleNear(samples, time.last)});
    // Pictures may build on each other up to the next sync sample.
    const std::int64_t next = last < samples.count() ? samples.syncSampleAtOrBehind(last + 1) : 0;
    // If samples 40 to 70 are shown and the sync samples there are 61 and 91, the range ends at
    // 90. Without a later sync sample it goes to the end of the media.
    ranges.push_back(
        {samples.holdSound() ? samples.soundStart(first) : samples.decodingStart(first, time.first),
         next == 0 ? samples.count() : next - 1});
  }
  std::ranges::sort(ranges, {}, &Range::first);
  const std::vector<Clip>& clips = samples.clips();
  std::vector<SamplesOfOneSize> alike(marks.size());
  std::int64_t seen = 0;
  for (const Range& range : ranges) {
    Run run;
    // Ranges may overlap. As they are sorted, it is enough to start behind the last sample seen:
    // after 1 to 90, a range of 31 to 120 adds from 91 on.
    std::int64_t number = std::max(range.first, seen + 1);
    if (number > range.last || samples.find(number, &run) != noErr) continue;
    do {
      const std::int64_t count = std::min(run.samplesLeft(), range.last + 1 - number);
      // A run has one description and thereby one data reference, so the clip of its first sample
      // holds for all of count.
      const auto place = static_cast<std::size_t>(clips[clipOf(clips, number)].dataRef) - 1;
      if (place < marks.size()) {
        marks[place].add(run.offset(), run.offset() + run.size(count));
        alike[place].add(run, count);
      }
      number += count;
    } while (number <= range.last && samples.next(&run));
    seen = range.last;
  }
  for (std::size_t i = 0; i < marks.size(); ++i) alike[i].markCuts(&marks[i]);
  return marks;
}

FoundData findPlayedData(MediaHandler* handler) {
  std::vector<bool> missing;
  for (const std::int16_t i : upTo(handler->data().count())) {
    handler->data().lookForClip(i);
    missing.push_back(handler->data().isMissing(i));
  }
  if (std::ranges::find(missing, true) == missing.end()) return FoundData::all;
  const std::vector<bool> played = playedData(handler);
  bool isAnyThere = false, isAnyMissing = false;
  for (std::size_t i = 0; i < played.size(); ++i) {
    if (played[i]) (missing[i] ? isAnyMissing : isAnyThere) = true;
  }
  // What is missing but not played does not count: with the first and third of three played and
  // just the second missing the answer is all, with the third missing too it is some.
  return !isAnyMissing ? FoundData::all : isAnyThere ? FoundData::some : FoundData::none;
}

static std::int16_t dataRefOf(MediaHandler* handler, std::int64_t sampleNum) {
  const std::vector<Clip>& clips = handler->samples().clips();
  return clips[clipOf(clips, sampleNum)].dataRef;
}

void lookForDataOf(MediaHandler* handler, std::int64_t sampleNum) {
  handler->data().lookForClip(dataRefOf(handler, sampleNum));
}

bool lacksDataOf(MediaHandler* handler, std::int64_t sampleNum) {
  const std::int16_t index = dataRefOf(handler, sampleNum);
  MediaData& data = handler->data();
  if (data.isMissing(index)) return true;
  // Of a film that was cut off itself the last whole picture stays.
  std::uint32_t attributes = 0;
  StoredSample sample;
  if (data.get(index, nullptr, nullptr, &attributes) != noErr || attributes & dataRefIsSelfReference ||
      !data.isCutShort(index))
    return false;
  // findSample fills in offset and size before it asks for the data, so endsBefore can use them.
  // Data that is still on its way gives another error than eofErr and is no gap.
  const OSErr error = findSample(handler, sampleNum, false, &sample);
  return error == eofErr || (error == noErr && data.endsBefore(index, sample.offset + sample.size));
}

constinit const Operations playedDataOperations = playedDataCalls;

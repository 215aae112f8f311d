#include "moviefile/flattening/planned_sound.h"

#include <algorithm>

#include "editing/empty_samples.h"
#include "editing/sample_formats.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sample_table.h"
#include "kinemo/sound_descriptions.h"
#include "movie/edits.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/valid.h"

bool PlannedSound::hasNormalSpeed(Track track) {
  return std::all_of(trackEdits(track), trackEdits(track) + (*track)->edits.count,
                     [](const TrackEditEntry& edit) {
                       return edit.mediaTime < 0 || edit.mediaRate == 0 || edit.mediaRate == fixedOne;
                     });
}

bool PlannedSound::canPlan(Track track) {
  const Media media = (*track)->media;
  if (!isMedia(media) || (*media)->mediaType != 'soun' || !(*media)->handler || !hasNormalSpeed(track))
    return false;
  const std::vector<SampleFormat> formats = sampleFormatsOf(media);
  return formats.size() > 1 && std::ranges::all_of(formats, [](const SampleFormat& format) {
           return format.sound.framesPerPacket > 1;
         });
}

OSErr PlannedSound::plan() {
  OSErr error = noErr;
  TimeValue64 start = 0;
  for (std::int32_t i = 0; error == noErr && i < (*from_)->edits.count; ++i) {
    const TrackEditEntry entry = trackEdits(from_)[i];
    const PlayedEdit edit{start,           start + entry.trackDuration,
                          entry.mediaTime, (*source())->displayEndTime,
                          fixedOne,        movieScale_,
                          scale_};
    start = edit.end;
    if (edit.start >= edit.end || (edits_.empty() && edit.mediaStart < 0)) continue;
    error = edit.mediaStart < 0 ? planSilence(edit.end) : planClip(edit);
    if (!edits_.empty()) {
      edits_[0].end = edit.end;
      end_ = inMedia(edits_[0], edit.end);
    }
  }
  if (error == noErr && times_.size() > mostSamples) error = tooLarge;
  if (!times_.empty()) end_ = std::max(end_, times_.back().decoded + 1);
  return error;
}

// What is left of the last packet may be so little that it is better left out: others play all of it.
void PlannedSound::dropShortEnd(TimeValue64 time) {
  while (times_.size() > 1 && runs_.back().begin + 1 < times_.size()) {
    const TimeValue64 last = times_.back().decoded, each = last - times_[times_.size() - 2].decoded;
    if (time - last >= each / 2) return;
    times_.pop_back();
  }
}

OSErr PlannedSound::planClip(const PlayedEdit& edit) {
  const ComponentInstance handler = (*source())->handler;
  TimeValue64 time = std::min(edit.mediaStart, edit.mediaEnd - 1), appears = 0, lasts = 0;
  std::int32_t first = 0;
  auto error = static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &time, &first, &appears, &lasts));
  if (error != noErr) return error;
  const TimeValue64 end = mediaTimeAt(edit, edit.end - 1) + 1;
  const bool isFirst = edits_.empty();
  if (isFirst) {
    // Decoders need the packet before, which the edit does not play.
    if (first > 1)
      error = static_cast<OSErr>(MediaSampleNumToDecodeTime(handler, --first, &appears, nullptr));
    edits_.push_back({edit.start, edit.end, time - appears});
  } else if (time - appears > lasts / 2) {
    ++first;
    appears += lasts;
  }
  const TimeValue64 later = inMedia(edits_[0], edit.start) - time;  // than in the source
  if (!isFirst) dropShortEnd(appears + later);
  const bool goesOn =
      !runs_.empty() && runs_.back().made.empty() &&
      runs_.back().first + static_cast<std::int32_t>(times_.size() - runs_.back().begin) == first;
  if (!goesOn) runs_.push_back({times_.size(), first, "", OwnedHandle(), false});
  while (error == noErr && appears < end) {
    Owned<KMSampleTable> table;
    constexpr std::int32_t most = 1 << 16;
    error = writer().getSamples(first, most, nullptr, &appears, table.out());
    if (error != noErr) return appears >= (*source())->decodeDuration ? OSErr{noErr} : error;
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      for (std::uint32_t i = 0; i < entry.numberOfSamples && appears < end; ++i, ++first) {
        if (times_.size() > mostSamples) return tooLarge;
        const TimeValue64 least = times_.empty() ? 0 : times_.back().decoded + 1;
        const TimeValue64 there = std::max(appears + later, least);
        times_.push_back({there, there});
        appears += entry.decodeDuration;
      }
    }
  }
  return error;
}

OSErr PlannedSound::planSilence(TimeValue64 until) {
  OSErr error = noErr;
  Run run{times_.size(), 0, "", OwnedHandle(QRMemNewHandle(0, &error)), false};
  if (error == noErr)
    error = GetMediaSampleDescription_priv(
        source(), 1, reinterpret_cast<SampleDescriptionHandle>(Handle{run.description}));
  AudioStreamBasicDescription format{};
  const auto description = reinterpret_cast<SoundDescriptionHandle>(Handle{run.description});
  if (error == noErr)
    error = KMSoundDescriptionGetProperty(description, 'sdes', 'asbd', sizeof format, &format, nullptr);
  if (error != noErr) return error;
  const auto rate = static_cast<TimeScale>(format.sampleRate);
  const SilentSample silence = silenceOf(description, rate);
  const TimeValue64 end = inMedia(edits_[0], until);
  constexpr TimeValue64 mostSeconds = 1 << 16;  // damaged films claim to have gaps of years
  if (silence.duration == 0 || end - end_ > mostSeconds * scale_) return noErr;
  run.made = silence.bytes;
  const TimeValue64 start = end_;
  dropShortEnd(start);
  run.begin = times_.size();
  runs_.push_back(std::move(run));
  for (TimeValue64 i = 0;; ++i) {
    const TimeValue64 time = start + i * silence.duration * scale_ / rate;
    if (time >= end) return noErr;
    times_.push_back({time, time});
  }
}

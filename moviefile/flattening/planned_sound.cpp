#include "moviefile/flattening/planned_sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>
#include <vector>

#include "editing/empty_samples.h"
#include "editing/sample_formats.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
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
  // Of plain sound, and in older formats, each frame is a sample.
  constexpr TimeValue64 shortestPacket = 16;
  std::int32_t count = 0;
  return MediaGetSampleCount((*media)->handler, &count) == noErr && count > 0 &&
         (*media)->decodeDuration / count >= shortestPacket;
}

OSErr PlannedSound::plan() {
  const std::vector<SampleFormat> formats = sampleFormatsOf(source());
  hasSeveralFormats_ = formats.size() > 1;
  isSpread_ = std::any_of(formats.begin(), formats.end(),
                          [](const SampleFormat& format) { return format.sound.format == '.mp3'; });
  OSErr error = noErr;
  for (const PlayedEdit& edit : playedEdits()) {
    if (edit.mediaStart < 0 && edits_.empty()) continue;
    if (error == noErr) error = edit.mediaStart < 0 ? planSilence(edit) : planClip(edit);
    if (error == noErr && times_.size() > mostSamples) error = tooLarge;
  }
  if (error != noErr || times_.empty()) return error;
  if (hasSeveralFormats_) endNear(end_);
  end_ = std::max(end_, times_.back().decoded + 1);
  return error;
}

// The last edit, which may go on with a pause or another clip.
void PlannedSound::playUntil(TimeValue64 end) {
  edits_.back().end = end;
  end_ = inMedia(edits_.back(), end);
  if (!times_.empty()) end_ = std::max(end_, times_.back().decoded + 1);
}

// Such a packet is only decoded.
void PlannedSound::hide() {
  times_.push_back({end_, end_});
  heard_ += packetLength_;
  ++end_;
}

double PlannedSound::lengthOf(SoundDescriptionHandle sound) const {
  AudioStreamBasicDescription format{};
  const OSErr error = KMSoundDescriptionGetProperty(sound, 'sdes', 'asbd', sizeof format, &format, nullptr);
  return error == noErr && format.sampleRate > 0 ? format.framesPerPacket * scale_ / format.sampleRate : 0;
}

// Some programs play one packet after the other, whatever their times are. By how much the last run comes too late then: all of
// it is made good in a pause, and a part where sound follows sound.
double PlannedSound::surplus() const {
  const Edit& edit = edits_.back();
  const TimeValue64 later = inMedia(edit, edit.end) - inMedia(edits_[0], edit.end);  // than in the film
  const double late = heard_ - packetLength_ - static_cast<double>(times_.back().decoded - later);
  return !runs_.back().made ? std::clamp(late, -packetLength_, packetLength_) / 2 : late;
}

// Lets the last run end where the next sound begins, as nearly as whole packets can.
void PlannedSound::endNear(TimeValue64 time) {
  while (times_.size() > runs_.back().begin + 1 &&
         static_cast<double>(time - times_.back().decoded) - surplus() < packetLength_ / 2) {
    times_.pop_back();
    heard_ -= packetLength_;
  }
}

// At a time of the source. Answers the first packet that takes time: those that it builds upon are only decoded. But at the
// beginning of a film others cut these off by their usual times.
OSErr PlannedSound::beginEdit(TimeValue64 start, TimeValue64 time, std::int32_t* first) {
  const ComponentInstance handler = (*source())->handler;
  constexpr TimeValue64 shortest = 1;
  TimeValue64 appears = 0, needed = 0, unused = 0;
  std::int32_t number = 0;
  const auto find = [&](TimeValue64 when, std::int32_t* packet) {
    return static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &when, packet, &appears, nullptr));
  };
  auto error = static_cast<OSErr>(
      MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(handler, &time, &shortest, &needed, &unused));
  if (error == noErr) error = find(needed, &number);
  *first = number;
  if (error == noErr && !edits_.empty()) error = find(time, first);
  if (error != noErr) return error;
  runs_.push_back({times_.size(), number, nullptr, OwnedHandle(), false});
  for (; number < *first; ++number) hide();
  edits_.push_back({start, start, end_ + time - appears});
  return noErr;
}

OSErr PlannedSound::planClip(const PlayedEdit& edit) {
  const ComponentInstance handler = (*source())->handler;
  TimeValue64 time = std::min(edit.mediaStart, edit.mediaEnd - 1), appears = 0, lasts = 0;
  std::int32_t first = 0;
  auto error = static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(handler, &time, &first, &appears, &lasts));
  if (error != noErr) return error;
  const double surplusBefore = hasSeveralFormats_ && !edits_.empty() ? surplus() : 0;
  if (static_cast<double>(time - appears) > static_cast<double>(lasts) / 2 - surplusBefore) {
    ++first;
    appears += lasts;
  }
  const bool follows = !edits_.empty() && edits_.back().end == edit.start;
  // Rounded times may part what plays on.
  const bool goesOn = follows && !runs_.back().made && std::abs(time - playedUntil_) <= 1;
  const TimeValue64 hardlyHeard = scale_ / 500;
  const bool beginsWithPacket = hasSeveralFormats_ || (!isSpread_ && std::abs(time - appears) <= hardlyHeard);
  const bool isJoined = follows && !goesOn && beginsWithPacket;
  if (!goesOn && !isJoined) error = beginEdit(edit.start, time, &first);
  if (error != noErr) return error;
  const TimeValue64 later = inMedia(edits_.back(), edit.start) - time;  // than in the source
  if (goesOn) first = runs_.back().first + static_cast<std::int32_t>(times_.size() - runs_.back().begin);
  if (isJoined) {
    endNear(appears + later);
    runs_.push_back({times_.size(), first, nullptr, OwnedHandle(), false});
  }
  playUntil(edit.end);
  playedUntil_ = end_ - later;
  return addPackets(first, later);
}

// Of the source, as far as the last edit plays them.
OSErr PlannedSound::addPackets(std::int32_t first, TimeValue64 later) {
  const TimeValue64 lastTime = std::min(end_ - later, (*source())->decodeDuration) - 1;
  std::int32_t last = 0;
  auto error = static_cast<OSErr>(
      MediaMediaDecodeTimeToSampleNum((*source())->handler, &lastTime, &last, nullptr, nullptr));
  const OwnedHandle description(error == noErr ? QRMemNewHandle(0, &error) : nullptr);
  while (error == noErr && first <= last && times_.size() <= mostSamples) {
    Owned<KMSampleTable> table;
    TimeValue64 appears = 0;
    error = writer().getSamples(first, last - first + 1, description, &appears, table.out());
    if (error != noErr) return error;
    packetLength_ = lengthOf(reinterpret_cast<SoundDescriptionHandle>(Handle{description}));
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      for (std::uint32_t i = 0; i < entry.numberOfSamples && first <= last; ++i, ++first) {
        const TimeValue64 least = times_.empty() ? 0 : times_.back().decoded + 1;
        const TimeValue64 there = std::max(appears + later, least);
        times_.push_back({there, there});
        heard_ += packetLength_;
        appears += entry.decodeDuration;
      }
    }
  }
  return error;
}

// One whose packets last for whole units of the media, if there is any: a pause of hours needs few entries in its tables then.
OSErr PlannedSound::findSilence(Run* run, TimeValue64* duration) const {
  const auto description = reinterpret_cast<SoundDescriptionHandle>(Handle{run->description});
  for (std::int32_t index = GetMediaSampleDescriptionCount_priv(source()); index > 0; --index) {
    AudioStreamBasicDescription format{};
    OSErr error = GetMediaSampleDescription_priv(source(), index,
                                                 reinterpret_cast<SampleDescriptionHandle>(description));
    if (error == noErr)
      error = KMSoundDescriptionGetProperty(description, 'sdes', 'asbd', sizeof format, &format, nullptr);
    if (error != noErr) return error;
    const auto rate = static_cast<TimeScale>(format.sampleRate);
    const SilentSample silence = silenceOf(description, rate);
    if (silence.duration == 0 || rate <= 0) continue;
    run->made = std::make_shared<const std::string>(silence.bytes);
    *duration = TimeValue64{silence.duration} * scale_ / rate;
    if (*duration * rate == TimeValue64{silence.duration} * scale_) return noErr;
  }
  return noErr;
}

OSErr PlannedSound::planSilence(const PlayedEdit& gap) {
  OSErr error = noErr;
  TimeValue64 duration = 0;
  Run run{times_.size(), 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false};
  if (error == noErr) error = findSilence(&run, &duration);
  constexpr TimeValue64 mostSeconds = 1 << 16;  // damaged films claim to have gaps of years
  const bool isKnown = duration > 0 && gap.end - gap.start <= mostSeconds * movieScale_;
  if (error != noErr || (!isKnown && !hasSeveralFormats_)) return error;
  const TimeValue64 start = end_;
  playUntil(gap.end);
  if (!isKnown || end_ - start < duration / 2) return noErr;
  packetLength_ = lengthOf(reinterpret_cast<SoundDescriptionHandle>(Handle{run.description}));
  runs_.push_back(std::move(run));
  // The first one still plays the end of the sound.
  for (TimeValue64 time = start; time < end_; time += time == start ? 1 : duration) {
    times_.push_back({time, time});
    heard_ += packetLength_;
  }
  endNear(end_);
  return noErr;
}

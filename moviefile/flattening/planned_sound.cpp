#include "moviefile/flattening/planned_sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>

#include "editing/empty_samples.h"
#include "editing/sample_formats.h"
#include "foundation/movies_error.h"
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
#include "moviefile/flattening/whole_mp3.h"

namespace {

AudioStreamBasicDescription formatOf(Handle description) {
  AudioStreamBasicDescription format{};
  const OSErr error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(description),
                                                    'sdes', 'asbd', sizeof format, &format, nullptr);
  return error == noErr ? format : AudioStreamBasicDescription{};
}

TimeValue64 lengthOfPacket(Handle description, TimeScale scale) {
  const AudioStreamBasicDescription format = formatOf(description);
  return format.sampleRate > 0 ? std::llround(format.framesPerPacket * scale / format.sampleRate) : 0;
}

}  // namespace

bool PlannedSound::hasNormalSpeed(Track track) {
  return std::all_of(trackEdits(track), trackEdits(track) + (*track)->edits.count,
                     [](const TrackEditEntry& edit) {
                       return edit.mediaTime < 0 || edit.mediaRate == 0 || edit.mediaRate == fixedOne;
                     });
}

bool PlannedSound::canPlan(Track track) {
  if (!plays(track, 'soun') || !hasNormalSpeed(track)) return false;
  const Media media = (*track)->media;
  // Of plain sound, and in older formats, each frame is a sample. The longest packets are too long to begin half of one
  // beside their pictures.
  constexpr TimeValue64 shortestPacket = 16, packetsInSecond = 15;
  std::int32_t count = 0;
  if (MediaGetSampleCount((*media)->handler, &count) != noErr || count <= 0) return false;
  const TimeValue64 length = (*media)->decodeDuration / count;
  return length >= shortestPacket && length * packetsInSecond <= (*media)->timeScale;
}

OSErr PlannedSound::plan() {
  OSErr error = isWhole() ? OSErr{noErr} : OSErr{tooLarge};  // fragments go on at the very time
  for (const PlayedEdit& edit : playedEdits()) {
    if (error == noErr && edit.mediaStart >= 0) error = planClip(edit);
  }
  return error;
}

OSErr PlannedSound::planClip(const PlayedEdit& edit) {
  const TimeValue64 time = std::min(edit.mediaStart, edit.mediaEnd - 1);
  Packet own{}, first{};
  if (beginsAtOnce_ && edits_.empty() && edit.start > 0) edits_.push_back({0, 0, 0});
  OSErr error = edits_.empty() ? OSErr{noErr} : planSilence(edit.start, time);
  if (!edits_.empty() && edits_.back().end == 0) edits_.clear();  // no silence is known
  if (error == noErr) error = find(time, &own);
  if (error != noErr) return error;
  const bool isJoined = !edits_.empty() && edits_.back().end == edit.start &&
                        end_ + packetLength_ > inMedia(edits_.back(), edit.start);
  if (isJoined) {
    error = join(inMedia(edits_.back(), edit.start) - time, time, &first);
  } else {
    error = find(own.number > 1 ? own.appears - 1 : time, &first);
  }
  // The packet before it can be the last one of a clip that was cut out long ago, and is gone. So can the one behind it.
  if (error == noErr && first.number < own.number && readIfThere(first.number).empty()) first = own;
  if (!isJoined) edits_.push_back({edit.start, edit.start, end_ + time - first.appears});
  edits_.back().end = edit.end;
  Packet ownLast{};
  if (error == noErr) error = find(std::max(time, mediaTimeAt(edit, edit.end) - rounding()), &ownLast);
  return error == noErr ? addPackets(first, ownLast, inMedia(edits_.back(), edit.end)) : error;
}

// Which packet goes on at the end, or in place of the last one.
OSErr PlannedSound::join(TimeValue64 later, TimeValue64 time, Packet* first) {
  TimeValue64 next = 0;
  if (next_ > 0 && MediaSampleNumToDecodeTime((*source())->handler, next_, &next, nullptr) == noErr &&
      std::abs(end_ - later - next) <= packetLength_ / 2 + rounding())
    return find(next, first);
  takeBack(time + later, later - packetLength_ / 2);
  const OSErr error = find(std::max<TimeValue64>(end_ - later, 0), first);
  if (end_ - later - first->appears > first->lasts / 2) {
    ++first->number;
    first->appears += first->lasts;
  }
  return error;
}

OSErr PlannedSound::find(TimeValue64 time, Packet* packet) const {
  return static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum((*source())->handler, &time, &packet->number,
                                                            &packet->appears, &packet->lasts));
}

// What would play at a time and behind it, as far as it does not begin before the earliest one.
void PlannedSound::takeBack(TimeValue64 time, TimeValue64 earliest) {
  while (end_ > time && !times_.empty() && times_.back().decoded >= earliest) {
    end_ = times_.back().decoded;
    times_.pop_back();
  }
  while (!runs_.empty() && runs_.back().begin >= times_.size()) runs_.pop_back();
}

// Memory for millions of packets takes seconds to get, so they are counted before they are planned.
bool PlannedSound::hasRoomFor(double packets) const {
  return packets + static_cast<double>(times_.size()) <= mostSamples;
}

OSErr PlannedSound::addPackets(Packet first, const Packet& ownLast, TimeValue64 end) {
  const TimeValue64 mediaEnd = std::min(first.appears + end - end_, (*source())->decodeDuration);
  Packet last{};
  OSErr error = noErr;
  if (mediaEnd > first.appears) error = find(mediaEnd - 1, &last);
  if (error != noErr || last.number < first.number) return error;
  if (last.number > ownLast.number && readIfThere(last.number).empty()) last = ownLast;
  if (!hasRoomFor(last.number - first.number)) return tooLarge;
  if (next_ != first.number) error = addWhole(&first);
  if (error != noErr) return error;
  runs_.push_back({times_.size(), first.number, nullptr, OwnedHandle(), false});
  const OwnedHandle description(QRMemNewHandle(0, &error));
  if (error != noErr) return error;
  for (next_ = first.number; next_ <= last.number;) {
    Owned<KMSampleTable> table;
    TimeValue64 appears = 0;
    error = writer().getSamples(next_, last.number - next_ + 1, description, &appears, table.out());
    if (error != noErr) return error;
    packetLength_ = lengthOfPacket(description, scale_);
    for (const KMSampleTableEntry& entry : EntryRange(table)) {
      for (std::uint32_t i = 0; i < entry.numberOfSamples && next_ <= last.number; ++i, ++next_) {
        times_.push_back({end_, end_});
        end_ += std::max<TimeValue64>(entry.decodeDuration, 1);
      }
    }
  }
  // The last one of a file may claim to be shorter.
  end_ = std::max(end_, times_.back().decoded + packetLength_);
  return noErr;
}

std::string PlannedSound::readIfThere(std::int32_t packet) const {
  MoviesErrorScope steps;
  const std::optional<std::string> bytes = read(packet);
  if (!bytes) steps.forget();
  return bytes.value_or("");
}

// Where a clip of MP3 begins, the packets before it are missing. So its first one gets what they have of it.
OSErr PlannedSound::addWhole(Packet* first) {
  OSErr error = noErr;
  Run run{times_.size(), 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false};
  Owned<KMSampleTable> table;
  TimeValue64 time = 0;
  if (error == noErr) error = writer().getSamples(first->number, 1, run.description, &time, table.out());
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{run.description});
  if (error != noErr || (*description)->format != '.mp3') return error;
  const auto packetAt = [&](std::int32_t number) { return PacketOfMP3(readIfThere(number)); };
  const PacketOfMP3 packet = packetAt(first->number);
  std::string before;
  for (std::int32_t number = first->number - 1; number > 0 && before.size() < packet.missing(); --number) {
    const std::string data = packetAt(number).data();
    if (data.empty()) break;
    before.insert(0, data);
  }
  const std::string whole = packet.withAll(before);
  if (whole.empty()) return noErr;
  run.made = std::make_shared<const std::string>(whole);
  packetLength_ = lengthOfPacket(run.description, scale_);
  runs_.push_back(std::move(run));
  times_.push_back({end_, end_});
  end_ += first->lasts;
  ++first->number;
  return noErr;
}

// From the last clip to the next one, which begins with this time of the source. Where no silence is known, another edit
// leaves it out.
OSErr PlannedSound::planSilence(TimeValue64 end, TimeValue64 first) {
  Edit& edit = edits_.back();
  const TimeValue64 time = inMedia(edit, end);
  if (edit.end == end && end_ + packetLength_ > time) return noErr;
  OSErr error = noErr;
  Run run{0, 0, nullptr, OwnedHandle(QRMemNewHandle(0, &error)), false};
  Owned<KMSampleTable> table;
  TimeValue64 unused = 0;
  // In the format of the last clip: at each change of that some programs lose a moment.
  if (error == noErr)
    error = writer().getSamples(std::max(next_ - 1, 1), 1, run.description, &unused, table.out());
  if (error != noErr) return error;
  const double rate = formatOf(run.description).sampleRate;
  const SilentSample silence = silenceOf(reinterpret_cast<SoundDescriptionHandle>(Handle{run.description}),
                                         static_cast<TimeScale>(rate));
  if (silence.duration == 0 || end - edit.end > longestSilence * movieScale_) return noErr;
  takeBack(inMedia(edit, edit.end), 0);
  edit.end = end;
  next_ = 0;
  const double length = silence.duration * scale_ / rate;
  packetLength_ = std::llround(length);
  run.made = std::make_shared<const std::string>(silence.bytes);
  run.begin = times_.size();
  // All last for the same whole number, or a pause of hours would need as many entries in its tables.
  const TimeValue64 start = end_, earliest = time - first - packetLength_ / 2;
  if (!hasRoomFor(static_cast<double>(std::max(time, earliest) - start) / length)) return tooLarge;
  for (int i = 1; end_ + packetLength_ <= time || end_ < earliest; ++i) {
    const TimeValue64 there = start + (i - 1) * static_cast<TimeValue64>(length);
    times_.push_back({there, there});
    end_ = start + std::llround(i * length);
  }
  if (run.begin < times_.size()) runs_.push_back(std::move(run));
  return noErr;
}

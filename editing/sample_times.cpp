#include "editing/sample_times.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/entry_range.h"
#include "kinemo/sound_descriptions.h"
#include "movie/time_scale.h"

namespace {

// The bytes of a frame of plain sound; 0 for sound in packets.
std::uint32_t frameSizeOf(SampleDescriptionHandle description) {
  AudioStreamBasicDescription format{};
  const OSErr error = KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(description),
                                                    'sdes', 'asbd', sizeof format, &format, nullptr);
  return error == noErr && format.framesPerPacket == 1 ? format.bytesPerPacket : 0;
}

// Whether sound can begin a little earlier or later. Packets can, but not frames, of which a sample may have
// many: they would be heard at another speed, or with clicks between the samples. The last packet may be short.
bool canBeRounded(KMSampleTable table, std::uint32_t frameSize, TimeScale before, TimeScale scale) {
  constexpr TimeValue64 shortest = 64;
  return std::ranges::all_of(EntryRange(table), [=](const KMSampleTableEntry& entry) {
    const TimeValue64 duration = TimeValue64{entry.decodeDuration} * scale;
    const std::uint32_t samples = std::max(entry.numberOfSamples, 1u);
    const TimeValue64 frames = frameSize > 0 ? entry.dataSize / samples / frameSize : 0;
    return duration % (before * std::max<TimeValue64>(frames, 1)) == 0 ||
           (frameSize == 0 && (samples == 1 || duration / before >= shortest));
  });
}

// Whether each sample can have a time of its own. Films can claim any number of them.
bool canBeListed(KMSampleTable table) {
  constexpr std::uint32_t most = 1 << 16;  // in a run; of samples as short as those of sound there are more
  std::int64_t left = 1 << 22;             // beside the first of each run, which takes its place in the film
  return std::ranges::all_of(EntryRange(table), [&](const KMSampleTableEntry& entry) {
    left -= entry.numberOfSamples - std::int64_t{1};
    return entry.numberOfSamples > 0 && entry.numberOfSamples <= most && left >= 0;
  });
}

}  // namespace

OSErr replaceEntries(KMSampleTable table, const std::vector<KMSampleTableEntry>& entries) {
  const OSErr error = KMSampleTableSetNumberOfEntries(table, 0);
  const auto count = static_cast<std::uint32_t>(entries.size());
  return error == noErr ? KMSampleTableAddEntries(table, count, entries.data(), nullptr) : error;
}

OSErr showLater(KMSampleTable table, TimeValue64 later) {
  if (later == 0) return noErr;
  std::vector<KMSampleTableEntry> entries;
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    entries.push_back(entry);
    entries.back().displayOffset += later;
  }
  return replaceEntries(table, entries);
}

OSErr shownAt(ComponentInstance handler, TimeValue64 time, std::int32_t* sample, TimeValue64* appears,
              TimeValue64* stays) {
  return static_cast<OSErr>(MediaMediaDisplayTimeToSampleNum(handler, &time, sample, appears, stays));
}

TimeValue64 retimed(TimeValue64 time, TimeScale from, TimeScale to, Fixed speed) {
  if (speed == fixedOne) return convertedToScale(time, from, to);
  return std::llround(static_cast<double>(time) * to / from * fixedOne / speed);
}

OSErr setTimeScale(KMSampleTable table, TimeValue64 start, TimeScale scale, SampleDescriptionHandle sound) {
  const TimeScale before = KMSampleTableGetTimeScale(table);
  if (before == scale) return noErr;
  const auto converted = [=](TimeValue64 time) { return convertedToScale(time, before, scale); };
  std::vector<KMSampleTableEntry> runs;
  TimeValue64 time = start, there = converted(start);
  if (sound && !canBeRounded(table, frameSizeOf(sound), before, scale)) return differentMediaTypes;
  if (!canBeListed(table)) return KMSampleTableSetTimeScale(table, scale);
  for (const KMSampleTableEntry& entry : EntryRange(table)) {
    KMSampleTableEntry one = entry;
    one.dataSize = entry.dataSize / entry.numberOfSamples;
    one.numberOfSamples = 1;
    for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) {
      const TimeValue64 next = std::max(converted(time + entry.decodeDuration), there + 1);
      one.decodeDuration = next - there;
      one.displayOffset = entry.displayOffset ? converted(time + entry.displayOffset) - there : 0;
      time += entry.decodeDuration;
      there = next;
      const bool goesOn = i > 0 && runs.back().decodeDuration == one.decodeDuration &&
                          runs.back().displayOffset == one.displayOffset;
      if (goesOn) {
        runs.back().dataSize += one.dataSize;
        ++runs.back().numberOfSamples;
      } else {
        runs.push_back(one);
      }
      one.dataOffset += one.dataSize;
    }
  }
  const OSErr error = KMSampleTableSetTimeScale(table, scale);
  return error == noErr ? replaceEntries(table, runs) : error;
}

// What a movie's sound is like when nothing of it is lost, and how long it is.
#include <algorithm>
#include <cmath>

#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/track_sound.h"
#include "output/channel_layouts.h"
#include "output/extraction/record.h"
#include "output/stream_formats.h"

namespace {

// Works out the format that keeps everything a movie's sound has, and the length of that sound in
// frames. findUsualFormat() walks the extracted tracks, takes the highest rate and sample size,
// and joins the tracks' layouts in an accumulator unless an insert on the whole mix dictates the
// layout. measure() turns track durations and insert latencies into totalFrames and primingFrames.
// isExtracted() decides for both which tracks count, and the preparation of the clone uses the
// same test, so the three agree.
constexpr AudioChannelLayout stereo{audioLayoutStereo, 0, 0};

struct AccumulatorEnd {
  void operator()(ChannelLayoutAccumulator* accumulator) const {
    ChannelLayoutAccumulatorDispose(accumulator);
  }
};
using OwnedAccumulator = std::unique_ptr<ChannelLayoutAccumulator, AccumulatorEnd>;

template <typename T>
bool read(Track track, OSType property, T* value) {
  return KMGetTrackProperty_priv(track, 'audi', property, sizeof *value, value, nullptr) == noErr;
}

// Copies the header alone, which is the whole of a layout without channel descriptions;
// discreteLayout() appends those itself.
std::vector<std::uint8_t> bytesOf(const AudioChannelLayout& layout) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&layout);
  return {bytes, bytes + sizeof layout};
}

std::vector<std::uint8_t> layoutOf(const MovieAudioExtractionRecord& extraction, Track track) {
  // An insert on the track decides before the track's own layout. Stereo is the last resort, also
  // for each discrete track without an insert.
  if (const ExtractionInsert* insert = extraction.insertFor((*track)->trackID)) return insert->layouts[1];
  std::vector<std::uint8_t> layout;
  if (!extraction.isDiscrete) layout = readLayout(track);
  return layout.empty() ? bytesOf(stereo) : layout;
}

}  // namespace

// A property that is missing, unreadable or malformed gives an empty vector, which callers take as
// no layout.
std::vector<std::uint8_t> readLayout(Track track) {
  std::uint32_t size = 0, flags = 0;
  if (KMGetTrackPropertyInfo_priv(track, 'audi', soundLayout, nullptr, &size, &flags) != noErr ||
      !(flags & propertyIsReadable)) {
    return {};
  }
  std::vector<std::uint8_t> layout(size);
  const bool isRead =
      KMGetTrackProperty_priv(track, 'audi', soundLayout, size, layout.data(), nullptr) == noErr;
  const auto* const read = reinterpret_cast<const AudioChannelLayout*>(layout.data());
  return isRead && ValidateAudioChannelLayout(read, size) ? layout : std::vector<std::uint8_t>{};
}

// Labels count up from first, so two channels from 3 on are discrete 3 and 4. Passing the number
// of channels already used keeps the labels of different tracks apart.
std::vector<std::uint8_t> discreteLayout(std::uint32_t channels, std::uint32_t first) {
  const AudioChannelLayout header{audioLayoutByDescriptions, 0, channels};
  std::vector<std::uint8_t> layout = bytesOf(header);
  for (std::uint32_t i = 0; i < channels; ++i) {
    const AudioChannelDescription channel{audioChannelDiscrete | (first + i), 0, {}};
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&channel);
    layout.insert(layout.end(), bytes, bytes + sizeof channel);
  }
  return layout;
}

bool isExtractable(Track track) {
  if (!GetTrackEnabled_priv(track) || !trackWantsAudioContext(track)) return false;
  bool canBe = false;
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  return handler && MediaHasCharacteristic(handler, 'earx', &canBe) == noErr && canBe;
}

bool isExtracted(Track track, Track onlyTrack) {
  // A track chosen by the client is taken whatever its usage says; without one, only tracks used
  // in the movie count.
  const bool isWanted = onlyTrack ? track == onlyTrack : GetTrackUsage_priv(track) & trackInMovie;
  return isWanted && isExtractable(track);
}

std::vector<std::uint8_t> layoutInMix(const MovieAudioExtractionRecord& extraction, Track track,
                                      std::uint32_t trackChannels, std::uint32_t channelsBefore) {
  std::vector<std::uint8_t> layout = layoutOf(extraction, track);
  if (!extraction.isDiscrete) return layout;
  // An insert can change the number of channels, so its layout is counted instead of the track's
  // format.
  const std::uint32_t channels =
      extraction.insertFor((*track)->trackID)
          ? GetAudioChannelCountFromLayout(reinterpret_cast<const AudioChannelLayout*>(layout.data()))
          : trackChannels;
  return discreteLayout(channels, channelsBefore);
}

// What all tracks together need; empty when none says anything.
OSErr copyLayout(ChannelLayoutAccumulator* all, std::vector<std::uint8_t>* layout) {
  if (ChannelLayoutAccumulatorGetNumChannels(all) == 0) return noErr;
  ChannelLayoutAccumulatorRemapMonoIfPossible(all);
  std::uint32_t size = ChannelLayoutAccumulatorGetLayoutSize(all);
  layout->resize(size);
  return ChannelLayoutAccumulatorGetLayout(all, &size, reinterpret_cast<AudioChannelLayout*>(layout->data()));
}

OSErr findUsualFormat(MovieAudioExtraction extraction) {
  const Movie movie = extraction->movie;
  const ExtractionInsert* const ofMix = extraction->insertFor(0);
  OwnedAccumulator all;
  // With an insert on the mix the tracks' layouts do not matter, but the loop still has to run for
  // rate and sample size.
  if (!ofMix) {
    ChannelLayoutAccumulator* made = nullptr;
    const OSErr error = ChannelLayoutAccumulatorCreate(&made);
    if (error != noErr) return error;
    all.reset(made);
  }
  double highestRate = 0;
  std::uint32_t sampleSize = 0;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (!isExtracted(track, extraction->track)) continue;
    std::uint32_t ownSize = 0;
    if (read(track, soundSampleSize, &ownSize)) sampleSize = std::max(sampleSize, ownSize);
    AudioStreamBasicDescription format{};
    if (!read(track, soundFormat, &format)) continue;
    highestRate = std::max(highestRate, format.sampleRate);
    if (!all) continue;
    const std::vector<std::uint8_t> layout = layoutInMix(*extraction, track, format.channelsPerFrame,
                                                         ChannelLayoutAccumulatorGetNumChannels(all.get()));
    ChannelLayoutAccumulatorAppend(all.get(), reinterpret_cast<const AudioChannelLayout*>(layout.data()));
  }
  std::vector<std::uint8_t> layout;
  if (ofMix) {
    layout = ofMix->layouts[1];
  } else if (const OSErr error = copyLayout(all.get(), &layout)) {
    return error;
  }
  extraction->layout = std::move(layout);
  extraction->sampleSize = sampleSize;
  return StreamBasicDescriptionSetCanonical(&extraction->format, highestRate,
                                            GetAudioChannelCountFromLayout(extraction->layoutOrNull()));
}

// Only ever raises the two counts. Callers zero totalFrames first, and primingFrames may already
// hold what the codecs need. It also calls the reset procedure of each insert it consults, which
// is the client's code.
void measure(MovieAudioExtraction extraction, Movie movie, Track onlyTrack) {
  const double rate = extraction->format.sampleRate;
  const auto latencyOf = [&](std::int32_t trackID) {
    double reserved = 0, latency = 0;
    const ExtractionInsert* const insert = extraction->insertFor(trackID);
    if (insert) insert->record.reset(insert->record.refCon, rate, framesPerPull, &reserved, &latency);
    // A latency that is negative, or an hour and more, counts as none.
    return latency >= 0 && latency < 3600 ? latency : 0;  // also for what is no number
  };
  // A frame that only rounding begins is none.
  const auto frames = [rate](double seconds) {
    constexpr double rounding = 1e-6;
    // A product of 4410.0000000005 gives 4410 frames, one of 4410.5 gives 4411. The cap at 9e15
    // keeps the value where a double still holds whole numbers exactly and the cast cannot
    // overflow.
    return static_cast<std::int64_t>(std::ceil(std::min(seconds * rate, 9e15) - rounding));
  };
  const double ofMix = latencyOf(0);
  // Each insert may have its client dispose of the movie.
  for (std::int32_t i = 0; *movie && i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (!isExtracted(track, onlyTrack)) continue;
    // 1200 units at 600 a second are 2 seconds; with 0.01 seconds of latency at 44100 Hz that
    // makes 88641 total frames and 441 to prime. The longest track decides.
    const double seconds = static_cast<double>(GetTrackDuration_priv(track)) / (*movie)->timeScale;
    const double latency = ofMix + latencyOf((*track)->trackID);
    extraction->totalFrames = std::max(extraction->totalFrames, frames(seconds + latency));
    extraction->primingFrames = std::max(extraction->primingFrames, frames(latency));
  }
}

// A start before zero counts as zero; 300 in a scale of 600 is frame 22050 at 44100 Hz.
std::int64_t startInFrames(const MovieAudioExtractionRecord& extraction) {
  TimeRecord start = extraction.start;
  ConvertTimeScale_priv(&start, static_cast<TimeScale>(std::clamp(extraction.format.sampleRate, 1.0, 2e9)));
  return std::max<std::int64_t>(start.value, 0);
}

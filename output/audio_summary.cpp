/*
 * Works out what a movie's enabled tracks need together (sample size, highest rate, mixing rate
 * and channel layout), stores it in the movie's `sound`, sets up the mixer and tells listeners
 * what changed. In one pass of updateOnce, measure reads device and tracks, configureMixer runs if
 * the mixing differs, keep stores the result, and tellListeners comes last because a listener may
 * end the movie. While `summaryDeferral` is above zero, updateAudioSummary only sets
 * `summaryPending`, and PrivateUpdateMovieAudioSummaryInfo repeats its pass as long as that is
 * set.
 */
#include "output/audio_summary.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "foundation/log.h"
#include "host/drop_error.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/properties.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/track_sound.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/expanded_layout.h"
#include "output/metering.h"

namespace {

constexpr AudioChannelLayout stereo{audioLayoutStereo, 0, 0};

// --- What is known of the device

struct Device {
  AudioStreamBasicDescription format{};
  OwnedLayout layout;
  std::uint32_t channels = 0;       // 0: not known
  std::uint32_t mixedChannels = 0;  // that come out of the movie's mixer
};

void acknowledgeNewDevice(Movie movie, KMAudioContext context) {
  std::uint8_t isNew = 0;
  if (sendToElement(context, audioDeviceIsNew, getsAudioValue, nullptr, &isNew) != noErr || !isNew) return;
  const bool plays = (*movie)->rate != 0;
  // A playing movie is stopped around the acknowledgement and then restarted at its current time;
  // at rate 0 neither happens.
  if (plays) KMAudioContextStop(context, 0, 1);
  KMAudioContextSendMessage(context, audioSettings, audioDeviceIsNew, setsAudioValue, nullptr, nullptr,
                            nullptr);
  if (plays) RestartAudioContextAtCurrentTime(movie, 0x31);
}

// What cannot be read keeps its default, so the users of a Device check its rate and counts for 0.
Device readDevice(KMAudioContext context) {
  Device device;
  AudioChannelLayout* layout = nullptr;
  std::uint32_t size = 0;
  if (KMAudioContextGetParentContextFormat_priv(context, &device.format, &layout, &size) == noErr) {
    device.layout.reset(layout);
    device.channels = GetAudioChannelCountFromLayout(layout);
  }
  constexpr AudioContextElement mixer{sizeof mixer, 1, 2, 0};
  AudioStreamBasicDescription mixed{};
  if (sendToElement(context, audioStreamFormat, getsAudioValue, &mixer, &mixed) == noErr)
    device.mixedChannels = mixed.channelsPerFrame;
  return device;
}

// --- What the tracks have

template <typename T>
bool read(Track track, OSType property, T* value) {
  return KMGetTrackProperty_priv(track, 'audi', property, sizeof *value, value, nullptr) == noErr;
}

bool isMonoLayout(const AudioChannelLayout& layout) {
  return layout.tag == audioLayoutMono || (layout.tag == audioLayoutByDescriptions && layout.count == 1 &&
                                           layout.descriptions()->label == audioChannelMono);
}

// Mono sound goes to both sides, and so does what does not say where it goes.
void appendLayout(Track track, const Device& device, ChannelLayoutAccumulator* accumulator) {
  // The first property that the track knows decides, 'tlai' before soundLayout. If its layout
  // turns out unusable, the other is not tried and the track counts as stereo.
  for (const OSType property : {OSType{'tlai'}, OSType{soundLayout}}) {
    std::uint32_t size = 0, flags = 0;
    if (KMGetTrackPropertyInfo_priv(track, 'audi', property, nullptr, &size, &flags) != noErr) continue;
    if (!(flags & propertyIsReadable) || size < sizeof(AudioChannelLayout)) break;
    const OwnedLayout layout(static_cast<AudioChannelLayout*>(std::calloc(1, size)));
    if (!layout || KMGetTrackProperty_priv(track, 'audi', property, size, layout.get(), &size) != noErr ||
        !ValidateAudioChannelLayout(layout.get(), size) || !ExpandedLayout(layout.get()).isKnown()) {
      break;
    }
    // On a device with two or more channels a mono track is added as stereo; with one channel, or
    // an unknown count of 0, it stays mono.
    ChannelLayoutAccumulatorAppend(accumulator,
                                   device.channels > 1 && isMonoLayout(*layout) ? &stereo : layout.get());
    return;
  }
  ChannelLayoutAccumulatorAppend(accumulator, &stereo);
}

// `layout` is a bare pointer without an owner of its own: updateOnce creates it, and keep hands it
// to the movie.
struct Summary {
  std::uint32_t sampleSize = 0;
  double highestRate = 0, mixingRate = 0;
  ChannelLayoutAccumulator* layout = nullptr;
};

std::vector<TrackSoundRate> readTracks(Movie movie, const Device& device, Summary* summary) {
  std::vector<TrackSoundRate> rates;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if (!GetTrackEnabled_priv(track) || !trackWantsAudioContext(track)) continue;
    std::uint32_t sampleSize = 0;
    // Each reading stands alone: a track whose format cannot be read still counts with its sample
    // size and its layout.
    if (read(track, soundSampleSize, &sampleSize))
      summary->sampleSize = std::max(summary->sampleSize, sampleSize);
    AudioStreamBasicDescription format{};
    if (read(track, soundFormat, &format)) {
      summary->highestRate = std::max(summary->highestRate, format.sampleRate);
      rates.push_back({format.sampleRate, format.channelsPerFrame});
    }
    appendLayout(track, device, summary->layout);
  }
  return rates;
}

// --- Telling the mixer

// Between the two messages the mixer takes a new format.
OSErr configureMixer(KMAudioContext context, const Device& device, const Summary& summary) {
  constexpr AudioContextElement all{sizeof all, 0, 0, 0};
  const std::uint32_t channels = ChannelLayoutAccumulatorGetNumChannels(summary.layout);
  // The order matters: the context is stopped, the mixer is uninitialized with 'unip', given its
  // format and initialized again with 'inip'. KMAudioContextStart at the end is also reached after
  // an error.
  KMAudioContextStop(context, 0, 1);
  OSErr error =
      KMAudioContextSendMessage(context, audioSettings, 'unip', setsAudioValue, nullptr, &all, nullptr);
  // Only logged: `error` is overwritten below, and the new format is tried anyway.
  if (error != noErr) {
    logTrouble("PrivateUpdateMovieAudioSummaryInfo: could not uninitialize Movie Mixer - %ld",
               static_cast<long>(error));
  }
  std::uint32_t size = ChannelLayoutAccumulatorGetLayoutSize(summary.layout);
  const OwnedLayout layout(static_cast<AudioChannelLayout*>(std::calloc(1, size)));
  error = layout ? ChannelLayoutAccumulatorGetLayout(summary.layout, &size, layout.get()) : OSErr{memFullErr};
  if (error == noErr) {
    std::uint8_t isStereo = layout->tag == audioLayoutStereo;
    dropError("a device that cannot tell takes what comes",
              sendToElement(context, 'stpr', setsAudioValue, nullptr, &isStereo));
    // With six channels in the summary and two in the device, the last field of the format names
    // the device's layout; otherwise both layouts are the summary's.
    const bool deviceHasFewer = device.layout && device.channels < channels;
    AudioChannelFormat format{{},
                              summary.mixingRate,
                              device.format.sampleRate,
                              layout.get(),
                              deviceHasFewer ? device.layout.get() : layout.get()};
    error = sendToElement(context, audioChannelFormat, setsAudioValue, nullptr, &format);
    if (error != noErr) {
      logTrouble("PrivateUpdateMovieAudioSummaryInfo: set Movie AudioContext format err %ld",
                 static_cast<long>(error));
    }
  }
  if (error == noErr) {
    error = KMAudioContextSendMessage(context, audioSettings, 'inip', setsAudioValue, nullptr, &all, nullptr);
    if (error != noErr) {
      logTrouble("PrivateUpdateMovieAudioSummaryInfo: could not initialize Movie Mixer - %ld",
                 static_cast<long>(error));
    }
  }
  KMAudioContextStart(context, nullptr, 0, 0x11);
  return error;
}

// --- The update

struct Findings {
  Device device;
  Summary summary;
  std::uint32_t channels = 0;
  bool hasOtherSound = false, hasOtherLayout = false, mixesOtherwise = false;

  bool knowsDevice() const { return device.format.sampleRate != 0; }
};

// For a movie with tracks, `found->summary.layout` must exist already, since readTracks appends to
// it. Without an audio context the device stays unknown and the mixing rate 0.
void measure(Movie movie, const Summary& old, Findings* found) {
  if (KMAudioContext const context = (*movie)->audioContext) {
    acknowledgeNewDevice(movie, context);
    found->device = readDevice(context);
  }
  const Device& device = found->device;
  Summary& summary = found->summary;
  const std::vector<TrackSoundRate> tracks = readTracks(movie, device, &summary);
  found->channels = ChannelLayoutAccumulatorGetNumChannels(summary.layout);
  if (found->knowsDevice() && summary.highestRate != 0) {
    // No more channels than the device has, where that is known: 6 against 2 gives 2. It serves
    // only when the mixer did not tell its own count.
    const std::uint32_t possible =
        device.channels ? std::min(found->channels, device.channels) : found->channels;
    summary.mixingRate =
        chooseMixingRate(tracks, device.format.sampleRate,
                         device.mixedChannels ? device.mixedChannels : possible, old.mixingRate);
  }
  found->hasOtherSound = found->channels != ChannelLayoutAccumulatorGetNumChannels(old.layout) ||
                         summary.highestRate != old.highestRate;
  found->hasOtherLayout = !ChannelLayoutAccumulatorsAreEquivalent(old.layout, summary.layout);
  // A new layout alone concerns the mixer only when there is a rate to mix at.
  found->mixesOtherwise = (summary.mixingRate != old.mixingRate && found->channels > 0) ||
                          (found->hasOtherLayout && summary.mixingRate != 0);
}

// From here the movie owns the accumulator. An unknown device leaves the old summaryFormat in
// place, so that a later pass can still compare with it.
void keep(Movie movie, const Findings& found) {
  MovieSound& sound = (*movie)->sound;
  sound.summarySampleSize = found.summary.sampleSize;
  sound.highestTrackRate = found.summary.highestRate;
  sound.summarySampleRate = found.summary.mixingRate;
  sound.channelLayoutAccumulator = found.summary.layout;
  if (found.knowsDevice()) sound.summaryFormat = found.device.format;
}

// Whoever listens may ask for the summary, or end the movie.
void tellListeners(Movie movie, const Summary& old, const AudioStreamBasicDescription& oldFormat,
                   const Findings& found) {
  const AudioStreamBasicDescription& format = found.device.format;
  const struct {
    OSType property;
    bool hasChanged;
  } properties[] = {
      {'dasd', found.knowsDevice() && (format.sampleRate != oldFormat.sampleRate ||
                                       format.channelsPerFrame != oldFormat.channelsPerFrame)},
      {'sasd', found.hasOtherSound},
      {'clay', found.hasOtherLayout},
      {'mssz', found.summary.sampleSize != old.sampleSize},
  };
  for (const auto& each : properties) {
    // Asked again before each notice, as an earlier one may have ended the movie. `found` and the
    // old values are the caller's locals and outlive it.
    if (each.hasChanged && isMovie(movie)) notifyMovieListeners(movie, 'audi', each.property);
  }
}

OSErr updateOnce(Movie movie) {
  MovieSound& sound = (*movie)->sound;
  // Takes the accumulator out of the movie, so that this pass alone owns the old one until it is
  // disposed of below.
  const Summary old{sound.summarySampleSize, sound.highestTrackRate, sound.summarySampleRate,
                    std::exchange(sound.channelLayoutAccumulator, nullptr)};
  const AudioStreamBasicDescription oldFormat = sound.summaryFormat;
  KMAudioContext const context = (*movie)->audioContext;
  Findings found;
  Summary& summary = found.summary;
  OSErr error = (*movie)->trackCount > 0 ? ChannelLayoutAccumulatorCreate(&summary.layout) : OSErr{noErr};
  // Whatever goes wrong, the summary is updated again the next time.
  const OSErr measured = withoutExceptions([&]() -> OSErr {
    measure(movie, old, &found);
    return context && error == noErr && found.mixesOtherwise ? configureMixer(context, found.device, summary)
                                                             : OSErr{noErr};
  });
  if (error == noErr) error = measured;
  // The comparisons in measure are done by now. `old.layout` must not be read after this;
  // tellListeners uses only the sample size in `old`.
  ChannelLayoutAccumulatorDispose(old.layout);
  if (found.channels == 0 || error != noErr)
    ChannelLayoutAccumulatorDispose(std::exchange(summary.layout, nullptr));
  keep(movie, found);
  // Lowered before the restart and the listeners, so that an update they ask for runs at once
  // unless a DeferredAudioSummary still holds it back.
  --(*movie)->sound.summaryDeferral;

  // The movie's place in its sound is counted in samples of the device.
  const bool hasNewRate = found.knowsDevice() && oldFormat.sampleRate != 0 &&
                          found.device.format.sampleRate != oldFormat.sampleRate;
  // The first rate learned is no change, since the old one is 0 then. A known device also means
  // that `context` is not null.
  if (hasNewRate && (*movie)->rate != 0) {
    KMAudioContextStop(context, 0, 1);
    RestartAudioContextAtCurrentTime(movie, 0x31);
  }
  // Whoever asks for the channels of a movie that has none has the summary made once more.
  if ((*movie)->sound.channelLayoutAccumulator) updateFrequencyMetering(movie);
  tellListeners(movie, old, oldFormat, found);
  return error;
}

}  // namespace

// Weighs the device's rate against one rate from the tracks by the channels that would need
// converting. With the device at 48000 and two mixed channels, two stereo tracks at 44100 make 4 >
// 2, so the mix runs at 44100. One such track makes 2 == 2: 44100 again, unless the previous rate
// was 48000, which then stays.
double chooseMixingRate(std::span<const TrackSoundRate> tracks, double deviceRate,
                        std::uint32_t mixedChannels, double previousRate) {
  std::vector<TrackSoundRate> rates;
  double highest = 0;
  for (const TrackSoundRate& track : tracks) {
    highest = std::max(highest, track.rate);
    const auto same = std::find_if(rates.begin(), rates.end(),
                                   [&](const TrackSoundRate& each) { return each.rate == track.rate; });
    if (same == rates.end()) {
      rates.push_back(track);
    } else {
      same->channels += track.channels;
    }
  }
  if (highest == deviceRate) return deviceRate;
  std::uint32_t atDeviceRate = 0;
  TrackSoundRate best{0, 0};
  // Above the device's rate the most channels win, and on a tie the lower rate. A rate below the
  // device's is taken only if it is the highest of all.
  for (const TrackSoundRate& each : rates) {
    if (each.rate == deviceRate) {
      atDeviceRate = each.channels;
    } else if (each.rate > deviceRate) {
      if (each.channels > best.channels || (each.channels == best.channels && each.rate < best.rate))
        best = each;
    } else if (each.rate == highest) {
      best = each;
    }
  }
  // Mixing at `best` means converting the mixer's output and the tracks already at the device's
  // rate. The sum is made in 64 bits so that it cannot wrap.
  const std::uint64_t changed = std::uint64_t{mixedChannels} + atDeviceRate;
  if (best.channels > changed) return best.rate;
  // A tie goes to `best` only below the device's rate: one stereo track at 96000 against two mixed
  // channels leaves a 48000 device at 48000. previousRate prevents a switch away from the device's
  // rate on a mere tie.
  if (best.channels == changed && best.rate < deviceRate && deviceRate != previousRate) return best.rate;
  return deviceRate;
}

// While the summary is worked out, other calls only note that it has to be done once more.
OSErr PrivateUpdateMovieAudioSummaryInfo(Movie movie) {
  if (!isValid(movie)) return invalidMovie;
  OSErr error = noErr;
  do {
    // updateOnce takes this back. The pending mark is cleared before the pass, so that a request
    // made during it brings another.
    ++(*movie)->sound.summaryDeferral;
    (*movie)->sound.summaryPending = false;
    error = updateOnce(movie);
  } while (isMovie(movie) && (*movie)->sound.summaryPending);
  return error;
}

// The movie is not checked here before it is used, so it must be valid. For a deferred request
// noErr means only that it was noted.
OSErr updateAudioSummary(Movie movie) {
  if ((*movie)->sound.summaryDeferral <= 0) return PrivateUpdateMovieAudioSummaryInfo(movie);
  (*movie)->sound.summaryPending = true;
  return noErr;
}

DeferredAudioSummary::DeferredAudioSummary(Movie movie) : movie_(movie) {
  ++(*movie_)->sound.summaryDeferral;
}
DeferredAudioSummary::~DeferredAudioSummary() {
  // The movie may have ended in the meantime. Only the count goes down here; a pending request
  // stays noted and is not run.
  if (isMovie(movie_)) --(*movie_)->sound.summaryDeferral;
}

// What a movie's sound tracks are mixed to: the channels and the rate that they need, as far as the device
// goes.
#pragma once

#include <span>

#include "kinemo/types.h"

// Renews the summary, or notes that it is due while somebody holds it back.
[[nodiscard]] OSErr updateAudioSummary(Movie movie);

// Holds it back for as long as it lives. The movie may end meanwhile.
class DeferredAudioSummary {
 public:
  explicit DeferredAudioSummary(Movie movie);
  ~DeferredAudioSummary();
  DeferredAudioSummary(const DeferredAudioSummary&) = delete;
  DeferredAudioSummary& operator=(const DeferredAudioSummary&) = delete;

 private:
  const Movie movie_;
};

// Starts the movie's context at the movie's time, with the component's own flags.
void RestartAudioContextAtCurrentTime(Movie movie, std::uint32_t flags);

// Something has changed at the movie's audio context; 'devc': it has another device.
void AudioContextReconfigCallback(OSType notificationClass, OSType notification, Movie movie);

struct TrackSoundRate {
  double rate;
  std::uint32_t channels;
};
// The rate at which the tracks are mixed so that few channels change their rate. `mixedChannels` is how many
// come out of the mixer, `previousRate` what was chosen before.
double chooseMixingRate(std::span<const TrackSoundRate> tracks, double deviceRate,
                        std::uint32_t mixedChannels, double previousRate);

// What is mixed for a tree: every movie with its tracks, as their contexts are set.
#include <algorithm>
#include <utility>

#include "tree.h"

namespace {

// The channels of the left become softer when the balance moves to the right, and the other way round.
float balanceGain(std::uint32_t label, float balance) {
  // Balance goes from -1 to 1. At 0.5 the left gets 0.5 and the right min(1, 1.5) = 1, so no side
  // is ever raised. Labels in neither list, such as the center's 3, are left alone.
  constexpr std::uint32_t left[] = {1, 5, 7, 10, 33, 35}, right[] = {2, 6, 8, 11, 34, 36};
  if (std::count(std::begin(left), std::end(left), label)) return std::min(1.0f, 1 - balance);
  if (std::count(std::begin(right), std::end(right), label)) return std::min(1.0f, 1 + balance);
  return 1;
}

// Climbs from the channel to its parents. A movie counts as part of itself.
bool isPartOf(const Channel& channel, const Channel& movie) {
  const Channel* top = &channel;
  while (top->parent && top != &movie) top = top->parent;
  return top == &movie;
}

// Replaced and not altered when the gains differ, because an earlier mix can still share the old
// one.
void keepFader(std::shared_ptr<Fader>* fader, const std::vector<float>& gains) {
  if (!*fader || !(*fader)->isFor(gains)) *fader = std::make_shared<Fader>(gains);
}

// The channels can be others than those of the last mix.
void keepLevels(std::shared_ptr<Levels>* levels, std::uint32_t channels) {
  if (!*levels || (*levels)->channels() != channels) *levels = std::make_shared<Levels>(channels);
}

// All that a context does to how loud each channel of the device is.
void applySettings(const Channel& channel, const AudioChannelLayout* layout, std::vector<float>* gains) {
  const std::uint32_t places = countChannels(layout);
  // The gains lie row by row, one row for each place: from 6 sources to 2 places there are 12, and
  // those of the right are 6 to 11. No places means no rows, and nothing is divided by 0.
  const std::size_t sources = places ? gains->size() / places : 0;
  for (std::uint32_t place = 0; place < places; ++place) {
    // A layout without descriptions is taken to be in the order of the labels, so place 0 is label
    // 1, the left.
    const std::uint32_t label =
        layout->tag == audioLayoutByDescriptions ? layout->descriptions()[place].label : place + 1;
    const float gain = channel.isMute ? 0 : channel.volume * balanceGain(label, channel.balance);
    for (std::size_t i = 0; i < sources; ++i) (*gains)[place * sources + i] *= gain;
  }
}

}  // namespace

// A movie's own layout counts only while it has as many channels as the device, since the gains
// are made for exactly `channels_` places. The answer points into the movie's or the tree's bytes
// and is good until those change.
const AudioChannelLayout* SoundTree::deviceLayout(const Channel& movie) const {
  const auto* const own = reinterpret_cast<const AudioChannelLayout*>(movie.outputLayout.data());
  if (!movie.outputLayout.empty() && countChannels(own) == channels_) return own;
  return reinterpret_cast<const AudioChannelLayout*>(layout_.data());
}

void SoundTree::keepReader(Channel& track, const Channel& movie) const {
  // What a track does not say about itself is taken from the device.
  const double rate = track.sampleRate > 0 ? track.sampleRate : sampleRate_;
  const AudioChannelLayout* const layout = track.layoutOrNull();
  const std::uint32_t channels = layout ? countChannels(layout) : channels_;
  // At speed 2 a movie that keeps its pitch is read at 1, and `SteadyPitch` does the rest; another
  // is read at 2 and needs none. At speed 1 neither kind needs it.
  const double speed = movie.keepsPitch ? 1 : movie.speed;
  if (!track.reader || !track.reader->isFor(rate, sampleRate_, speed, channels))
    track.reader = std::make_shared<TrackReader>(rate, sampleRate_, speed, channels);
  if (speed == movie.speed) {
    track.steadyPitch.reset();
  } else if (!track.steadyPitch || !track.steadyPitch->isFor(sampleRate_, channels)) {
    track.steadyPitch = std::make_shared<SteadyPitch>(sampleRate_, channels);
  }
}

TrackMix SoundTree::mixOf(Channel& track, const Channel& movie, const AudioChannelLayout* to,
                          std::uint32_t toChannels) {
  const AudioChannelLayout* layout = track.layoutOrNull();
  std::uint32_t channels = layout ? countChannels(layout) : channels_;
  keepReader(track, movie);
  TrackMix mix{track.supplier,
               track.reader,
               track.steadyPitch,
               track.insert,
               {},
               nullptr,
               track.isMute ? 0 : track.volume,
               {},
               nullptr};
  mix.tone = toneOf(track.bass, track.treble);
  // The filter is first made when the tone is not flat. From then on it stays, also for a flat
  // tone, and only another number of channels replaces it.
  if (track.toneFilter ? track.toneFilter->channels() != channels : mix.tone != Tone{})
    track.toneFilter = std::make_shared<ToneFilter>(channels);
  mix.toneFilter = track.toneFilter;
  if (track.insert) {
    // The insert's input is matched to the track's layout first. After that layout and channels
    // are those it puts out, and levels and gains below must use them.
    mix.insertGains = track.insert->gainsFrom(layout, channels);
    layout = track.insert->outputLayout();
    channels = track.insert->outputChannels();
  }
  if (track.metersMovie) keepLevels(&track.levels, channels);
  if (track.metersMovie) mix.levels = track.levels;
  mix.gains = AudioMixingGains(layout, channels, to, toChannels);
  // When the movie itself supplies sound, its settings are applied by the caller, and here they
  // would count twice.
  if (&track != &movie) applySettings(track, to, &mix.gains);
  return mix;
}

// Usually the tracks are added to the device's channels directly.
MovieMix SoundTree::mixOf(Channel& movie) {
  MovieMix mix{movie.transport, movie.part, movie.speed, movie.isMute ? 0 : movie.volume, movie.playhead};
  mix.transport.runs = movie.plays && !movie.isPaused;
  // The device asks for nothing then, and hears of each track while a film gets ready to play. Only what takes long to
  // make is made already.
  if (hasDevice_ && !mix.transport.runs) {
    for (Channel* each : all_) {
      if (each->supplier.procedure && isPartOf(*each, movie)) keepReader(*each, movie);
    }
    return mix;
  }
  // These need the movie's sound by itself, so its tracks are first added up in channels of its
  // own, and only the sum goes to the device.
  const bool isSeparate = movie.insert || movie.analyzer || movie.metersMovie || movie.metersDevice;
  // The movie's volume is the tracks' then, or its own: nothing fades from one to the other.
  const bool isOther = std::exchange(movie.isSeparate, isSeparate) != isSeparate;
  if (isOther) movie.movieFader.reset();
  const AudioChannelLayout* layout = isSeparate ? movie.layoutOrNull() : nullptr;
  if (!layout) layout = deviceLayout(movie);
  std::uint32_t channels = countChannels(layout);
  for (Channel* each : all_) {
    if (!isPartOf(*each, movie)) continue;
    // Comes before the test of the supplier, so a channel that has only frames is found too.
    if (movie.sendsFrames && each->frames.procedure) mix.frames = each->frames;
    if (!each->supplier.procedure) continue;
    mix.tracks.push_back(mixOf(*each, movie, layout, channels));
    // Without a sum of its own, the movie's settings go into each track's gains: a track at 0.5 in
    // a movie at 0.5 ends at 0.25. A separate movie gets them once, below.
    if (!isSeparate) applySettings(movie, layout, &mix.tracks.back().gains);
    if (isOther) each->fader.reset();
    // Only now are the gains final, and the fader is compared with them.
    keepFader(&each->fader, mix.tracks.back().gains);
    mix.tracks.back().fader = each->fader;
  }
  if (!isSeparate) return mix;
  // Made for the channels before the insert, which can change their number below.
  mix.processing = std::make_shared<MovieProcessing>(channels, channels_);
  if (movie.metersMovie) keepLevels(&movie.levels, channels);
  if (movie.metersDevice) keepLevels(&movie.deviceLevels, channels_);
  if (movie.metersMovie) mix.levels = movie.levels;
  if (movie.metersDevice) mix.deviceLevels = movie.deviceLevels;
  if (movie.insert) {
    mix.insert = movie.insert;
    mix.insertGains = movie.insert->gainsFrom(layout, channels);
    layout = movie.insert->outputLayout();
    channels = movie.insert->outputChannels();
  }
  // It hears what the insert puts out, or the plain sum without one. Layout and channels stay as
  // they are after it, as its output does not go on to the device.
  if (movie.analyzer) {
    mix.analyzer = movie.analyzer;
    mix.analyzerGains = movie.analyzer->gainsFrom(layout, channels);
  }
  mix.gains = AudioMixingGains(layout, channels, deviceLayout(movie), channels_);
  applySettings(movie, deviceLayout(movie), &mix.gains);
  keepFader(&movie.movieFader, mix.gains);
  mix.fader = movie.movieFader;
  return mix;
}

// Raises the version when the readers of running movies are others than last time, or in another
// order. The pointers are only compared, never followed.
void SoundTree::noteWhatIsHeard(Mix* mix) {
  std::vector<const TrackReader*> heard;
  for (const MovieMix& movie : mix->movies) {
    for (const TrackMix& track : movie.tracks) {
      if (movie.transport.runs) heard.push_back(track.reader.get());
    }
  }
  if (heard != heard_) ++version_;
  heard_ = std::move(heard);
  mix->version = version_;
}

std::unique_ptr<const Mix> SoundTree::makeMix() {
  auto mix = std::make_unique<Mix>();
  mix->sampleRate = sampleRate_;
  mix->channels = channels_;
  for (Channel* each : all_) {
    // The root has no parent and a movie's parent is the root; anything deeper is a track and
    // comes in through its movie.
    const bool isMovie = each->parent && !each->parent->parent;
    // While a movie owns the device, the others are left out of the mix.
    if (isMovie && (!owner_ || owner_ == each)) mix->movies.push_back(mixOf(*each));
  }
  noteWhatIsHeard(mix.get());
  return mix;
}

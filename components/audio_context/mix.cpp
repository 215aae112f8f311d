#include "mix.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

namespace {

// Where the movie is at this block, and how many of its frames still lie before the start.
struct Place {
  double position;
  std::uint32_t skipped = 0;
  bool isNew = true;  // it does not follow the block before
  AudioPlayedPart part = wholeMovie;
  double speed = 1;
  MovieJoint* joint = nullptr;
};

Place findPlace(const Mix& mix, const MovieMix& movie, double clock, std::uint32_t frames) {
  const Transport& transport = movie.transport;
  const double passed = (clock - transport.clock) * mix.sampleRate / 1e6;  // in frames
  const auto exact = [&](double since) {
    const double position = transport.time + since * movie.speed;
    return movie.speed == 1 ? std::round(position) : position;
  };
  Playhead& playhead = *movie.playhead;
  const bool isOtherPart = !(playhead.part == movie.part);
  if (isOtherPart) {
    const double position = inFirstRound(playhead.part, mix.sampleRate, playhead.position);
    playhead.position = movie.speed == 1 ? std::round(position) : position;
    playhead.part = movie.part;
  }
  const bool isNew = playhead.count != transport.count;
  // A device that asks a little late for the first samples gets them all the same.
  constexpr double longestDelay = 0.02;
  if (isNew && passed < longestDelay * mix.sampleRate) {
    const double skipped = std::clamp(std::round(-passed), 0.0, double(frames));
    return {exact(0), static_cast<std::uint32_t>(skipped), true, movie.part};
  }
  // From one block to the next not a sample is lost, unless the device stood still in between. One that only
  // asks late once, and then for several blocks, has not. Another part may play on where the sound has gone
  // round already, since it is ahead.
  constexpr double longestSlip = 0.05, smallestJump = 0.02, weight = 0.05;
  const double expected = exact(passed);
  const double slip = distance(movie.part, mix.sampleRate, playhead.position, expected);
  playhead.slip += (slip - playhead.slip) * weight;
  const bool jumps = isNew || (isOtherPart && std::abs(slip) > smallestJump * mix.sampleRate);
  if (!jumps && std::abs(playhead.slip) < longestSlip * mix.sampleRate)
    return {playhead.position, 0, false, movie.part};
  playhead.slip = 0;
  return {expected, 0, true, movie.part};
}

// From the channels of one sound to those of another.
void addSteps(const ChannelSteps& steps, std::size_t count, const std::vector<float>& gains,
              ChannelSteps* to) {
  if (count == 0 || count > steps.size()) return;
  for (std::size_t i = 0; i < std::min(gains.size() / count, to->size()); ++i) {
    for (std::size_t from = 0; from < count; ++from) (*to)[i] += gains[i * count + from] * steps[from];
  }
}

// What a sound that begins here does by itself is seen beside the frame before it; NULL when that is not at hand.
const std::vector<float>* frameBefore(const TrackMix& track, const Place& place) {
  const SteadyPitch* const steady = track.steadyPitch.get();
  if (steady && steady->before()) return steady->before();
  const double before = place.position - (steady ? 1 : place.speed);
  return track.reader->readOne(track.supplier, place.part, before) ? &track.reader->one() : nullptr;
}

// Answers whether the track was late. `onset`, which may be NULL, gets what its sound does at this place.
bool addTrack(const TrackMix& track, const Mix& mix, const Place& place, std::uint32_t frames,
              float* const* to, std::uint32_t channels, std::uint32_t offset, ChannelSteps* onset) {
  SteadyPitch* const steady = track.steadyPitch.get();
  if (steady && place.isNew) steady->begin(place.part, place.position);
  const std::vector<float>* const before = onset && !track.insert ? frameBefore(track, place) : nullptr;
  const std::uint32_t flags = steady ? steady->read(*track.reader, track.supplier, place.part, place.position,
                                                    place.speed, frames, place.joint)
                                     : track.reader->read(track.supplier, place.part, place.position, frames);
  const ChannelBuffers* sound = steady ? &steady->output() : &track.reader->output();
  if (before) {
    ChannelSteps steps{};
    for (std::size_t i = 0; i < std::min(before->size(), steps.size()); ++i)
      steps[i] = sound->samples()[i][0] - (*before)[i];
    addSteps(steps, before->size(), track.gains, onset);
  }
  const bool isSilent = flags & audioIsSilent;
  if (track.toneFilter && (place.isNew || isSilent)) track.toneFilter->begin(track.tone);
  if (track.toneFilter && !isSilent) track.toneFilter->process(*sound, track.tone, mix.sampleRate, frames);
  if (track.insert) sound = &track.insert->process(*sound, track.insertGains, place.position, frames);
  if (track.levels) track.levels->add(sound->samples(), frames, mix.sampleRate, track.volume);
  // What changes in a pause is there when the sound begins again.
  if (place.isNew || (isSilent && !track.insert)) track.fader->begin(track.gains);
  if (!isSilent || track.insert) track.fader->add(*sound, track.gains, frames, to, channels, offset);
  return flags & audioIsLate;
}

void processMovie(const MovieMix& movie, const Mix& mix, const Place& place, std::uint32_t frames,
                  float* const* to) {
  MovieProcessing& processing = *movie.processing;
  const ChannelBuffers* sound = &processing.sound;
  if (movie.levels) movie.levels->add(sound->samples(), frames, mix.sampleRate, movie.volume);
  if (movie.insert) sound = &movie.insert->process(*sound, movie.insertGains, place.position, frames);
  if (movie.analyzer) movie.analyzer->process(*sound, movie.analyzerGains, place.position, frames);
  if (place.isNew) movie.fader->begin(movie.gains);
  if (!movie.deviceLevels) {
    movie.fader->add(*sound, movie.gains, frames, to, mix.channels, place.skipped);
    return;
  }
  processing.heard.clear(frames);
  movie.fader->add(*sound, movie.gains, frames, processing.heard.samples(), mix.channels);
  movie.deviceLevels->add(processing.heard.samples(), frames, mix.sampleRate, 1);
  for (std::uint32_t i = 0; i < mix.channels; ++i)
    AudioAddSamples(to[i] + place.skipped, processing.heard.samples()[i], frames, 1);
}

}  // namespace

double distance(const AudioPlayedPart& part, double sampleRate, double from, double to) {
  const double round = (part.end - part.start) * sampleRate;
  return part.loops && round >= 1 ? std::remainder(to - from, round) : to - from;
}

double inFirstRound(const AudioPlayedPart& part, double sampleRate, double position) {
  const double round = (part.end - part.start) * sampleRate, end = part.end * sampleRate;
  if (!part.loops || round < 1 || position < end) return position;
  return end - round + std::fmod(position - end, round);
}

Rendered renderMix(const Mix& mix, double clock, double position, std::uint32_t frames,
                   float* const* channels) {
  Rendered rendered;
  for (const MovieMix& movie : mix.movies) {
    Place place{position};
    if (clock != 0) {
      if (!movie.transport.runs) continue;
      place = findPlace(mix, movie, clock, frames);
      if (place.isNew && rendered.jump != place.skipped) {
        rendered.jump = place.skipped;
        rendered.onset = {};
      }
      place.speed = movie.speed;
    }
    place.joint = &movie.playhead->joint;
    const std::uint32_t count = frames - place.skipped;
    if (count == 0) continue;
    movie.playhead->count = movie.transport.count;
    movie.playhead->position = place.position + count * movie.speed;
    MovieProcessing* const processing = movie.processing.get();
    if (processing) processing->sound.clear(count);
    ChannelSteps onset{};
    const bool mayHaveOnset = clock != 0 && place.isNew && !movie.insert;
    for (const TrackMix& track : movie.tracks) {
      rendered.late += addTrack(track, mix, place, count, processing ? processing->sound.samples() : channels,
                                processing ? processing->sound.channels() : mix.channels,
                                processing ? 0 : place.skipped, mayHaveOnset ? &onset : nullptr);
    }
    if (processing) {
      processMovie(movie, mix, place, count, channels);
      addSteps(onset, processing->sound.channels(), movie.gains, &rendered.onset);
    } else {
      std::ranges::transform(onset, rendered.onset, rendered.onset.begin(), std::plus());
    }
  }
  return rendered;
}

// Frames follow each other; only after a jump the sound begins with another one.
void renderFrame(const Mix& mix, double clock, void* frame, std::uint32_t* size) {
  constexpr double samplesInFrame = 1536;
  const std::uint32_t room = std::exchange(*size, 0);
  for (const MovieMix& movie : mix.movies) {
    if (!movie.frames.procedure || !movie.transport.runs || movie.speed != 1) continue;
    const double passed = (clock - movie.transport.clock) * mix.sampleRate / 1e6;
    const double exact = (movie.transport.time + passed) / samplesInFrame;
    std::int64_t& next = movie.playhead->nextFrame;
    if (std::abs(exact - static_cast<double>(next)) > 1) next = std::llround(exact);
    *size = room;
    movie.frames.procedure(movie.frames.refCon, next++, frame, size);
    return;
  }
}

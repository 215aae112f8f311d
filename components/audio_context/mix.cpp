#include "mix.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Where the movie is at this block, and how many of its frames still lie before the start.
struct Place {
  double position;
  std::uint32_t skipped;
};

Place findPlace(const Mix& mix, const MovieMix& movie, double clock, std::uint32_t frames) {
  const Transport& transport = movie.transport;
  const double passed = (clock - transport.clock) * mix.sampleRate / 1e6;  // in frames
  const auto exact = [&](double since) {
    const double position = transport.time + since * movie.speed;
    return movie.speed == 1 ? std::round(position) : position;
  };
  if (passed < 0) {
    return {exact(0), static_cast<std::uint32_t>(std::min(std::round(-passed), double(frames)))};
  }
  // From one block to the next not a sample is lost, unless the device stood still in between.
  constexpr double longestSlip = 0.05;
  const Playhead& playhead = *movie.playhead;
  const double expected = exact(passed);
  const bool goesOn = playhead.count == transport.count &&
                      std::abs(playhead.position - expected) < longestSlip * mix.sampleRate;
  return {goesOn ? playhead.position : expected, 0};
}

// Answers whether the track was late.
bool addTrack(const TrackMix& track, const Mix& mix, double position, std::uint32_t frames, float* const* to,
              std::uint32_t channels, std::uint32_t offset) {
  const std::uint32_t flags = track.reader->read(track.supplier, position, frames);
  const ChannelBuffers* sound = &track.reader->output();
  if (track.insert) sound = &track.insert->process(*sound, track.insertGains, position, frames);
  if (track.levels) track.levels->add(sound->samples(), frames, mix.sampleRate, track.volume);
  if (!(flags & audioIsSilent) || track.insert) addSound(*sound, track.gains, frames, to, channels, offset);
  return flags & audioIsLate;
}

void processMovie(const MovieMix& movie, const Mix& mix, double position, std::uint32_t frames,
                  float* const* to, std::uint32_t offset) {
  MovieProcessing& processing = *movie.processing;
  const ChannelBuffers* sound = &processing.sound;
  if (movie.levels) movie.levels->add(sound->samples(), frames, mix.sampleRate, movie.volume);
  if (movie.insert) sound = &movie.insert->process(*sound, movie.insertGains, position, frames);
  if (movie.analyzer) movie.analyzer->process(*sound, movie.analyzerGains, position, frames);
  if (!movie.deviceLevels) {
    addSound(*sound, movie.gains, frames, to, mix.channels, offset);
    return;
  }
  processing.heard.clear(frames);
  addSound(*sound, movie.gains, frames, processing.heard.samples(), mix.channels);
  movie.deviceLevels->add(processing.heard.samples(), frames, mix.sampleRate, 1);
  for (std::uint32_t i = 0; i < mix.channels; ++i)
    AudioAddSamples(to[i] + offset, processing.heard.samples()[i], frames, 1);
}

}  // namespace

std::uint32_t renderMix(const Mix& mix, double clock, double position, std::uint32_t frames,
                        float* const* channels) {
  std::uint32_t late = 0;
  for (const MovieMix& movie : mix.movies) {
    Place place{position, 0};
    if (clock != 0) {
      if (!movie.transport.runs) continue;
      place = findPlace(mix, movie, clock, frames);
    }
    const std::uint32_t count = frames - place.skipped;
    if (count == 0) continue;
    movie.playhead->count = movie.transport.count;
    movie.playhead->position = place.position + count * movie.speed;
    MovieProcessing* const processing = movie.processing.get();
    if (processing) processing->sound.clear(count);
    for (const TrackMix& track : movie.tracks) {
      late +=
          addTrack(track, mix, place.position, count, processing ? processing->sound.samples() : channels,
                   processing ? processing->sound.channels() : mix.channels, processing ? 0 : place.skipped);
    }
    if (processing) processMovie(movie, mix, place.position, count, channels, place.skipped);
  }
  return late;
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

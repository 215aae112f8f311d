// All that is heard on one device, as its thread sees it.
#pragma once

#include <array>
#include <memory>

#include "insert.h"
#include "levels.h"
#include "smooth.h"
#include "steady_pitch.h"
#include "tone.h"

struct TrackMix {
  AudioSupplier supplier;
  std::shared_ptr<TrackReader> reader;
  std::shared_ptr<SteadyPitch> steadyPitch;  // none where the pitch follows the speed
  std::shared_ptr<Insert> insert;
  std::vector<float> insertGains;
  std::shared_ptr<Levels> levels;
  float volume;              // as the levels see it
  std::vector<float> gains;  // to the channels of the movie, or of the device when the movie is not separate
  std::shared_ptr<Fader> fader;
  Tone tone;
  std::shared_ptr<ToneFilter> toneFilter;  // none until bass or treble are set
};

// When a movie's sound started, and where: in frames of the device, and in microseconds of its clock.
struct Transport {
  bool runs = false;
  double time = 0, clock = 0;
  std::uint32_t count = 0;  // of the starts, so that each is noticed
};

// Where a movie is. Only the device's thread uses it.
struct Playhead {
  std::uint32_t count = 0;            // of the start that it belongs to
  double position = 0;                // it goes on growing while a loop is played
  AudioPlayedPart part = wholeMovie;  // of which loop
  double slip = 0;                    // how far that is from where the clock sees it, on the average
  std::int64_t nextFrame = 0;         // that goes over the wire
  MovieJoint joint;
};

// Something is done with the sound of a whole movie before it joins the others.
struct MovieProcessing {
  MovieProcessing(std::uint32_t channels, std::uint32_t deviceChannels)
      : sound(channels, largestBlock), heard(deviceChannels, largestBlock) {}
  ChannelBuffers sound, heard;
};

struct MovieMix {
  Transport transport;
  AudioPlayedPart part;
  double speed = 1;
  float volume = 1;
  std::shared_ptr<Playhead> playhead;
  std::vector<TrackMix> tracks;

  std::shared_ptr<MovieProcessing> processing;  // none when the tracks go to the device directly
  std::shared_ptr<Insert> insert, analyzer;
  std::vector<float> insertGains, analyzerGains, gains;
  std::shared_ptr<Fader> fader;
  std::shared_ptr<Levels> levels, deviceLevels;

  AudioFrameSupplier frames;  // for the wire
};

struct Mix {
  double sampleRate = 0;
  std::uint32_t channels = 0;
  std::vector<MovieMix> movies;
  std::uint32_t version = 0;  // another one when other tracks are heard
};

// Its times are below 0 then.
constexpr bool goesBack(const AudioPlayedPart& part) { return part.start < 0; }
// From one place in the sound of a movie to another, in frames. Whole rounds of a loop do not count.
double distance(const AudioPlayedPart& part, double sampleRate, double from, double to);
// The same place in the first round of a loop.
double inFirstRound(const AudioPlayedPart& part, double sampleRate, double position);

// How much changes in each channel from one frame to the next; 0 beyond so many channels.
using ChannelSteps = std::array<float, 64>;

struct Rendered {
  std::uint32_t late = 0;  // tracks
  // A movie begins at this frame, or plays something else from there on than what followed.
  std::optional<std::uint32_t> jump;
  // What the sound itself does there, such as a drum that is hit at once.
  ChannelSteps onset{};
};

// Adds at most `largestBlock` frames to the channels of the device. `clock` is when the first one is heard; 0
// asks for the sound at `position`, whatever plays.
Rendered renderMix(const Mix& mix, double clock, double position, std::uint32_t frames,
                   float* const* channels);

// Writes the compressed frame that goes over the wire at this time, for a device with such a stream.
void renderFrame(const Mix& mix, double clock, void* frame, std::uint32_t* size);

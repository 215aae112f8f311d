// Starting and stopping the sound of a movie.
#include <cmath>

#include "context.h"
#include "host/clock.h"

namespace {

// Of calls that begin or end playing. Without it they only let the sound pause and go on where it would be.
constexpr std::uint32_t beginsOrEnds = 0x4;

// Where the sound is at a moment of the host's clock.
void place(AudioContext* context, const AudioStartTime& start) {
  std::uint64_t now = 0;
  Microseconds(&now);
  Transport& transport = context->channel.transport;
  transport.time = goesBack(context->channel.part) ? -start.time : start.time;
  transport.clock = static_cast<double>(start.hostTimeIsValid ? start.hostTime : now) +
                    static_cast<double>(context->tree->soundClock().ahead);
  ++transport.count;
}

// Whether the sound has come there by itself, as in each new round of a loop.
bool isThere(const Channel& channel, const Transport& before, double sampleRate) {
  constexpr double tolerance = 0.001;
  const double passed = (channel.transport.clock - before.clock) * sampleRate / 1e6;
  const double expected = before.time + passed * channel.speed;
  // Before the part there is no round that it could have gone.
  return expected >= (channel.part.start - tolerance) * sampleRate &&
         std::abs(distance(channel.part, sampleRate, expected, channel.transport.time)) <
             tolerance * sampleRate;
}

}  // namespace

OSErr startContext(AudioContext* context, Word, std::uint32_t) { return context->tree->start(); }

OSErr stopContext(AudioContext* context, Word, std::uint32_t flags) {
  if (!context->parent) return context->tree->stop();
  return context->tree->change([&] {
    if (flags & beginsOrEnds) context->channel.plays = false;
    context->channel.isPaused = !(flags & beginsOrEnds);
    return noErr;
  });
}

OSErr startAt(AudioContext* context, const AudioStartTime* start, Word, std::uint32_t flags) {
  return context->tree->change([&] {
    Channel& channel = context->channel;
    if (start) {
      place(context, *start);
    } else if (!channel.plays) {
      place(context, {0, 0, false});
    } else if (channel.isPaused) {
      ++channel.transport.count;  // it goes on where it would be
    }
    if (flags & beginsOrEnds) channel.plays = true;
    channel.isPaused = false;
    return noErr;
  });
}

OSErr resetTo(AudioContext* context, const AudioTimeStamp* time, std::uint32_t) {
  return context->tree->change([&] {
    if (!time) return noErr;
    const Transport before = context->channel.transport;
    place(context, {time->sampleTime, time->hostTime, (time->flags & hostTimeIsValid) != 0});
    if (isThere(context->channel, before, context->tree->sampleRateLocked()))
      context->channel.transport.count = before.count;
    return noErr;
  });
}

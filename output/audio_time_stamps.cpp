/*
 * Turns the time stamps given for one side of a stream into stamps for the other side, which run
 * on by their own frame counts and take over gaps scaled by the rate. Both public kinds share one
 * Generator and differ in where the rate comes from: push reads it from the stamp, pull gets it as
 * an argument. For each stretch a time is added, a stamp is generated, and the position is then
 * advanced if another number of frames was really used. A null generator is accepted throughout.
 */
#include "kinemo/audio_time_stamps.h"

#include <algorithm>
#include <new>

namespace {

// What both kinds do.
class Generator {
 public:
  // Returns to the state of a new generator, but the choice to start at zero is a setting and
  // outlives the run.
  void reset() {
    const bool startsAtZero = startsAtZero_;
    *this = {};
    startsAtZero_ = startsAtZero;
  }
  bool startsAtZero() const { return startsAtZero_; }
  void startAtZero(bool startsAtZero) { startsAtZero_ = startsAtZero; }

  void add(const AudioTimeStamp& time, double frames, double rate) {
    given_ = time;
    rate_ = rate;
    // The first time has no predecessor, so it cannot have a gap. next_ is taken from it only
    // here: startAtZero() must come before the first add() of a run to matter.
    if (isFirst_) {
      gap_ = 0;
      if (!startsAtZero_) next_ = time.sampleTime;
    } else {
      // With 1512 expected, a time of 1612 leaves a gap of 100. An earlier time, say 1500, counts
      // as none, so the generated times never jump back because of it.
      gap_ = std::max(time.sampleTime - expected_, 0.0);
    }
    isFirst_ = false;
    expected_ = time.sampleTime + frames;
  }

  AudioTimeStamp* generate(double frames, AudioTimeStamp* time) {
    if (!time) return nullptr;
    // The gap is in given frames: 100 of them at rate 2 move the result on by 50. At rate 0 there
    // is nothing to divide by and the gap is dropped.
    if (gap_ != 0 && rate_ != 0) next_ += gap_ / rate_;
    gap_ = 0;
    *time = given_;
    // Host time, rate, word clock and SMPTE time pass through if they were valid. The sample time
    // is replaced, so its flag is set whatever came in.
    time->flags &= hostTimeIsValid | rateScalarIsValid | wordClockTimeIsValid | smpteTimeIsValid;
    time->flags |= sampleTimeIsValid;
    time->sampleTime = made_ = next_;
    next_ += frames;
    return time;
  }
  // Corrects the guess of generate(), counting from the stamp made last: after a stamp at 1000 for
  // 512 frames, advancing by 500 puts the next at 1500, not 1512.
  void advance(double frames) { next_ = made_ + frames; }

 private:
  AudioTimeStamp given_{};
  double made_ = 0, next_ = 0;
  double expected_ = 0;  // where the next given time should be
  double gap_ = 0;
  double rate_ = 1;
  bool isFirst_ = true, startsAtZero_ = true;
};

}  // namespace

struct AudioPushTimeStampGenerator : Generator {};
struct AudioPullTimeStampGenerator : Generator {};

AudioPushTimeStampGenerator* AudioPushTimeStampGeneratorCreate() {
  return new (std::nothrow) AudioPushTimeStampGenerator;
}
void AudioPushTimeStampGeneratorDispose(AudioPushTimeStampGenerator* generator) { delete generator; }
void AudioPushTimeStampGeneratorReset(AudioPushTimeStampGenerator* generator) {
  if (generator) generator->reset();
}
void AudioPushTimeStampGeneratorSetStartOutputAtZero(AudioPushTimeStampGenerator* generator,
                                                     std::uint32_t startsAtZero) {
  if (generator) generator->startAtZero(startsAtZero != 0);
}
std::uint32_t AudioPushTimeStampGeneratorGetStartOutputAtZero(AudioPushTimeStampGenerator* generator) {
  return generator && generator->startsAtZero();
}
void AudioPushTimeStampGeneratorAddInputTime(AudioPushTimeStampGenerator* generator,
                                             const AudioTimeStamp* time, double frames) {
  if (generator && time)
    generator->add(*time, frames, time->flags & rateScalarIsValid ? time->rateScalar : 1);
}
AudioTimeStamp* AudioPushTimeStampGeneratorGenerateOutputTime(AudioPushTimeStampGenerator* generator,
                                                              double frames, double, AudioTimeStamp* time) {
  return generator ? generator->generate(frames, time) : nullptr;
}
void AudioPushTimeStampGeneratorAdvanceOutputTime(AudioPushTimeStampGenerator* generator, double frames) {
  if (generator) generator->advance(frames);
}

AudioPullTimeStampGenerator* AudioPullTimeStampGeneratorCreate() {
  return new (std::nothrow) AudioPullTimeStampGenerator;
}
void AudioPullTimeStampGeneratorDispose(AudioPullTimeStampGenerator* generator) { delete generator; }
void AudioPullTimeStampGeneratorReset(AudioPullTimeStampGenerator* generator) {
  if (generator) generator->reset();
}
void AudioPullTimeStampGeneratorSetStartInputAtZero(AudioPullTimeStampGenerator* generator,
                                                    std::uint32_t startsAtZero) {
  if (generator) generator->startAtZero(startsAtZero != 0);
}
std::uint32_t AudioPullTimeStampGeneratorGetStartInputAtZero(AudioPullTimeStampGenerator* generator) {
  return generator && generator->startsAtZero();
}
void AudioPullTimeStampGeneratorAddOutputTime(AudioPullTimeStampGenerator* generator,
                                              const AudioTimeStamp* time, double frames, double rate) {
  if (!generator || !time) return;
  AudioTimeStamp given = *time;
  // The stamp's own rate and the given one multiply: 0.5 with 2 becomes 1. A stamp without a valid
  // rate takes the given one alone.
  if (rate != 1) {
    given.rateScalar = given.flags & rateScalarIsValid ? given.rateScalar * rate : rate;
    given.flags |= rateScalarIsValid;
  }
  generator->add(given, frames, rate);
}
AudioTimeStamp* AudioPullTimeStampGeneratorGenerateInputTime(AudioPullTimeStampGenerator* generator,
                                                             double frames, double, AudioTimeStamp* time) {
  return generator ? generator->generate(frames, time) : nullptr;
}
void AudioPullTimeStampGeneratorAdvanceInputTime(AudioPullTimeStampGenerator* generator, double frames) {
  if (generator) generator->advance(frames);
}

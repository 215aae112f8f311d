/*
 * Checks the generators that turn given audio time stamps into output times (push) or input times
 * (pull). The push tests feed input times with add and fetch output times with next. A generator
 * carries its position from call to call, so the order of the calls decides the expected numbers.
 */
#include "kinemo/audio_time_stamps.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

using Push = std::unique_ptr<AudioPushTimeStampGenerator, decltype(&AudioPushTimeStampGeneratorDispose)>;
using Pull = std::unique_ptr<AudioPullTimeStampGenerator, decltype(&AudioPullTimeStampGeneratorDispose)>;
Push newPush() { return {AudioPushTimeStampGeneratorCreate(), AudioPushTimeStampGeneratorDispose}; }

// A rate of 0 means that the stamp has none, and its flag stays clear.
AudioTimeStamp at(double sampleTime, double rate = 0) {
  AudioTimeStamp time{};
  time.sampleTime = sampleTime;
  time.rateScalar = rate;
  time.flags = sampleTimeIsValid;
  if (rate != 0) time.flags |= rateScalarIsValid;
  return time;
}
void add(const Push& push, const AudioTimeStamp& time, double frames = 512) {
  AudioPushTimeStampGeneratorAddInputTime(push.get(), &time, frames);
}
double next(const Push& push, double frames = 512) {
  AudioTimeStamp time{};
  EXPECT_EQ(AudioPushTimeStampGeneratorGenerateOutputTime(push.get(), frames, 0, &time), &time);
  return time.sampleTime;
}

}  // namespace

TEST(AudioTimeStamps, GoOnWithoutJumps) {
  const Push push = newPush();
  add(push, at(1000));
  EXPECT_EQ(next(push), 0);
  EXPECT_EQ(next(push), 512);
  AudioPushTimeStampGeneratorAdvanceOutputTime(push.get(), 100);
  // The 100 frames take the place of the 512 asked for last: 512 + 100 = 612, not 1024 or 1124.
  EXPECT_EQ(next(push), 612);
  AudioPushTimeStampGeneratorReset(push.get());
  // With this turned off the output begins at the input's own 1000 instead of 0. It is set after
  // the reset and before the first input time.
  AudioPushTimeStampGeneratorSetStartOutputAtZero(push.get(), 0);
  add(push, at(1000));
  EXPECT_EQ(next(push), 1000);
}

TEST(AudioTimeStamps, CarryGapsOver) {
  const Push push = newPush();
  add(push, at(1000, 2));
  EXPECT_EQ(next(push), 0);
  // The first input ends at 1000 + 512 = 1512, so 88 frames are absent before 1600. At rate 2 they
  // count as 88 / 2 = 44 output frames.
  add(push, at(1600, 2));
  EXPECT_EQ(next(push), 512 + 44);
  EXPECT_EQ(next(push), 1024 + 44);
  // The previous input reaches to 2112. An overlap does not pull the output back, which goes on by
  // 512 as usual.
  add(push, at(1700, 2));  // overlaps the one before
  EXPECT_EQ(next(push), 1536 + 44);
}

TEST(AudioTimeStamps, HoldWhatTheGivenOnesHold) {
  const Pull pull(AudioPullTimeStampGeneratorCreate(), AudioPullTimeStampGeneratorDispose);
  AudioTimeStamp given = at(10), made{};
  // Reads given by reference, so changes made to it between the calls take effect.
  const auto flagsAtRate = [&](double rate) {
    AudioPullTimeStampGeneratorAddOutputTime(pull.get(), &given, 1, rate);
    AudioPullTimeStampGeneratorGenerateInputTime(pull.get(), 1, 0, &made);
    return made.flags;
  };
  EXPECT_EQ(flagsAtRate(1), std::uint32_t{sampleTimeIsValid});
  EXPECT_EQ(flagsAtRate(2), std::uint32_t{sampleTimeIsValid | rateScalarIsValid});
  EXPECT_EQ(made.rateScalar, 2);
  given = at(12, 0.5);
  given.hostTime = 99;
  given.flags |= hostTimeIsValid;
  EXPECT_EQ(flagsAtRate(2), std::uint32_t{sampleTimeIsValid | hostTimeIsValid | rateScalarIsValid});
  // The given rate of 0.5 times the 2 passed in gives 1, and the flag stays set because the given
  // stamp had a rate.
  EXPECT_EQ(made.rateScalar, 1);
  EXPECT_EQ(made.hostTime, 99u);
  EXPECT_EQ(AudioPullTimeStampGeneratorGenerateInputTime(nullptr, 1, 0, &made), nullptr);
  EXPECT_EQ(AudioPullTimeStampGeneratorGenerateInputTime(pull.get(), 1, 0, nullptr), nullptr);
}

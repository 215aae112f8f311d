// Time stamps across a stage that changes the rate of sound: from those on one side come those on the other,
// without jumps. When the given side skips something, the other side skips as much, at its own rate.
//
// A push generator is given the stamps of what goes in and makes those of what comes out, a pull generator
// the other way round. Each call takes NULL for the generator and then does nothing.
#pragma once

#include "host/audio_buffers.h"

struct AudioPushTimeStampGenerator;
struct AudioPullTimeStampGenerator;

extern "C" {

AudioPushTimeStampGenerator* AudioPushTimeStampGeneratorCreate();
void AudioPushTimeStampGeneratorDispose(AudioPushTimeStampGenerator* generator);
void AudioPushTimeStampGeneratorReset(AudioPushTimeStampGenerator* generator);
// Whether the made times begin at 0, as they do at first, or with the first given one.
void AudioPushTimeStampGeneratorSetStartOutputAtZero(AudioPushTimeStampGenerator* generator,
                                                     std::uint32_t startsAtZero);
std::uint32_t AudioPushTimeStampGeneratorGetStartOutputAtZero(AudioPushTimeStampGenerator* generator);
// So many frames go in at this time. The stamp's own rate scalar is the rate.
void AudioPushTimeStampGeneratorAddInputTime(AudioPushTimeStampGenerator* generator,
                                             const AudioTimeStamp* time, double frames);
// So many frames come out: answers `time`, or NULL.
AudioTimeStamp* AudioPushTimeStampGeneratorGenerateOutputTime(AudioPushTimeStampGenerator* generator,
                                                              double frames, double ignored,
                                                              AudioTimeStamp* time);
// The frames that came out last were so many after all.
void AudioPushTimeStampGeneratorAdvanceOutputTime(AudioPushTimeStampGenerator* generator, double frames);

AudioPullTimeStampGenerator* AudioPullTimeStampGeneratorCreate();
void AudioPullTimeStampGeneratorDispose(AudioPullTimeStampGenerator* generator);
void AudioPullTimeStampGeneratorReset(AudioPullTimeStampGenerator* generator);
void AudioPullTimeStampGeneratorSetStartInputAtZero(AudioPullTimeStampGenerator* generator,
                                                    std::uint32_t startsAtZero);
std::uint32_t AudioPullTimeStampGeneratorGetStartInputAtZero(AudioPullTimeStampGenerator* generator);
void AudioPullTimeStampGeneratorAddOutputTime(AudioPullTimeStampGenerator* generator,
                                              const AudioTimeStamp* time, double frames, double rate);
AudioTimeStamp* AudioPullTimeStampGeneratorGenerateInputTime(AudioPullTimeStampGenerator* generator,
                                                             double frames, double ignored,
                                                             AudioTimeStamp* time);
void AudioPullTimeStampGeneratorAdvanceInputTime(AudioPullTimeStampGenerator* generator, double frames);

}  // extern "C"

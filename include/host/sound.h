// The older sound manager, and where the audio hardware tells what happens to it.
#pragma once

#include "host/mirel/run_loop.h"
#include "host/types.h"

// Major, minor and bug-fix revision, stage and non-release revision; 0: there is no such manager.
std::uint32_t SndSoundManagerVersion();

// The run loop on which the audio hardware tells what happens to it, and the mode in which it does. The
// caller owns the reference; NULL when it needs none, and tells on the thread that caused it.
MRRunLoopRef AudioHardwareCopyRunLoop();
extern const MRStringRef audioHardwareRunLoopMode;

// A channel to the sound manager.
struct SndChannel;
struct SndCommand;
using SndCallBackUPP = void (*)(SndChannel* channel, SndCommand* command);
// `synthesizer` is the kind of sound, 0 for any. Into NULL behind `channel` goes a new one.
// Sound is played through the devices of host/sound_devices.h only, so this always answers -201.
OSErr SndNewChannel(SndChannel** channel, std::int16_t synthesizer, std::int32_t options,
                    SndCallBackUPP procedure);

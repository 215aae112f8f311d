// The messages that an audio context answers, see kinemo/audio_contexts.h. Each sets or reads a value, as its flags say.
#pragma once

#include "host/types.h"

inline constexpr OSType audioSettings = 'aelp';  // its device, format, sources and parts
inline constexpr OSType audioLevels = 'aelc';    // volume, balance and tones of a sound

enum AudioSetting : OSType {
  audioDeviceRuns = 'drun',  // whether the device runs; nobody has to wait without one
  audioClock = 'aepc',       // the clock that it plays by
  audioDeviceName = 'adid',  // which stays the context's
  audioTimesLate = 'adov',   // how often sound came too late
  audioSampleRate = 'nsrt',
  audioStreamFormat = 'sfmt',  // of what is mixed: floats, side by side
  audioOutputLayout = 'ovly',
  audioDeviceIsNew = 'devc',  // since this was last set
  audioFormatIsNew = 'cnfg',  // of the same device; only told
  audioSupply = 'supp',  // AudioSupplier: who renders; set by media, read from a context without a device
  audioFrameSupply = 'frms',    // AudioFrameSupplier: sound that only the device decodes
  audioPassesFrames = 'ac3e',   // the device gets such frames, and nothing else is heard
  audioChannelFormat = 'cfmt',  // AudioChannelFormat
  audioPlayedPart = 'part',     // AudioPlayedPart
  audioIsMetered = 'metr',
  audioInsert = 'isrt',  // AudioInsert that is there; audioNewInsert sets one
  audioNewInsert = 'istr',
  audioAnalyzer = 'aess',      // AudioInsert that only listens
  audioAddsListener = 'addl',  // AudioContextListener
  audioRemovesListener = 'reml',
  audioQuality = 'qual',
};

enum AudioLevel : OSType {
  audioSpeed = 0,
  audioVolume = 14,
  audioMute = 'aecm',
  audioBalance = 'aecb',
  audioBass = 'aebs',
  audioTreble = 'aetr',
  audioPitch = 'vpit',
  audioAverages = 'aeap',  // levels, of a metered context
  audioPeaks = 'aeph',
};

// What the records of movies and tracks keep of their output: the visual context and the sound.
#pragma once

#include "host/audio_formats.h"
#include "host/mirel/string.h"
#include "kinemo/types.h"

// Where pictures and sound go.
struct MovieOutput {
  bool usesVisualContext;
  bool audioContextGiven, portGiven;  // by the options of its creation
  bool ownsAudioContext;
  bool audioSetupDisabled;
  struct MovieVisualState* visualState;
};

// How the movie sounds, and what its tracks are mixed to.
struct MovieSound {
  float preferredVolumeGain;  // this and `mute` are applied anew on activation
  bool mute;
  float balance;     // -1 left, 1 right
  float soundCheck;  // decibels that bring the movie to the loudness of others
  std::uint32_t quality;
  bool pitchControl, rateFixed;  // rateFixed: rate changes are not sent to the audio context
  float pitch;
  KMIdleManager idleManager;  // paces the service of the root audio context
  bool preferAC3PlayThrough, preferAC3Mirroring, ac3PlayThroughEngaged;
  MRStringRef ac3DeviceUID;
  double ac3Level;
  struct ChannelLayoutAccumulator* channelLayoutAccumulator;
  std::uint32_t summarySampleSize;
  double summarySampleRate;  // at which the tracks are mixed; 0 when nobody knows
  double highestTrackRate;
  AudioStreamBasicDescription summaryFormat;
  std::int32_t summaryDeferral;  // above 0: the summary waits, and `summaryPending` says that it is due
  bool summaryPending;
  struct {  // metering: the tracks are those that it goes through when there is no audio context
    std::uint8_t volumeKinds;  // 1 'dcly', 2 'clay'
    Track volumeTrack;
    OSType frequencyKind;  // 0: off
    Track frequencyTrack;
    struct AudioAnalyzer* analyzer;
  } metering;
  struct MovieAudioExtractionRecord* extraction;
};

// How the track takes part in that.
struct TrackSound {
  bool hasSubContext;
  bool wantsContext, wantsContextKnown;
  Handle localization;

  // Another media handler may want something else.
  void handlerChanged() { wantsContextKnown = false; }
};

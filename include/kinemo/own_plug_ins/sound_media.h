// How the library knows the sound of a track: properties of class 'audi' that its media handler has.
#pragma once

#include "host/types.h"

enum SoundMediaProperty : OSType {
  soundFormat = 'strf',  // AudioStreamBasicDescription
  soundSampleSize = 'mssz',
  soundLayout = 'tlay',  // AudioChannelLayout
  soundIsMetered = 'mtre',
  soundAverages = 'mtra',  // levels
  soundPeaks = 'mtrp',
  soundInsert = 'regt',          // AudioInsert
  soundIsSynchronous = 'sync',   // it is read when it is wanted, not ahead
  soundExtractionTime = 'extm',  // where an extraction begins
  soundGoesOn = 'mtts',          // after a jump: two times, that of the movie and that of its sound
};

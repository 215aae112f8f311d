// What exporters hear of the film behind their data: properties of class 'spit'. They need not know them.
#pragma once

#include "host/types.h"

enum ExportSource : OSType {
  exportedMovie = 'kmmv',
  exportedTrack = 'ottr',       // the only one, or NULL
  exportedSoundIsFine = 'hrau'  // it may have more than two channels and 16 bits
};

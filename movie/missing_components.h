// What the media of a movie need and do not have.
#pragma once

#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "kinemo/types.h"

struct MissingComponentsReport {
  bool considersAllTracks;  // also disabled ones
  MRDataRef ignored;        // of MissingComponent, or NULL
  MRMutableArrayRef found;  // made when there is something to say
};

// Adds what one media says to the report. Always 0.
[[nodiscard]] OSErr getMediaMissingComponents(Media media, Word report);

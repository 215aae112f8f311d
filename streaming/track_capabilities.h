// What it takes to send a track.
#pragma once

#include "kinemo/stream_components.h"

// Whether another track of the movie has its chapters in this one.
bool isChapterTrack(Track track);
void findCapabilities(Track track, KMSPacketizerSearchInfo* info);
// The user holds it down to get all packetizers.
bool isOptionKeyDown();

// Media that share the samples of another track's media, which they know by that track's number.
#pragma once

#include "kinemo/types.h"

// The media is no longer what it was: its clones keep the samples that they have, and have no source.
void leaveClones(Media media);
// Before the media's track gets another number.
void renumberCloneSource(Media media, std::int32_t trackID);

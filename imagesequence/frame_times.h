// When a frame is to be drawn that waits for its time.
#pragma once

#include "imagesequence/sequence.h"

// The client's record as far as it reaches.
ICMFrameTimeRecord readFrameTime(const ICMFrameTimeRecord& given);

// Whether a frame can wait. Those that do must share a clock and come in its order, unless the codec sorts
// them.
[[nodiscard]] OSErr checkFrameTime(ICMSequence root, const ICMFrameTimeRecord& next);

// A session shows its frames itself, and needs them before it is time.
void comeEarlier(const SessionDestination& session, ICMFrameTimeRecord* time);

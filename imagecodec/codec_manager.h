// Starting and stopping the image codec manager.
#pragma once

#include "host/types.h"

// Sets the codec manager up once; does nothing when that is done, or under way on this thread.
OSErr InitCodecManager();
OSErr CodecManagerVersion(std::uint32_t* version);
void CloseCodecManager();

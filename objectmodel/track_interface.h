// What a track says of itself as a scriptable object.
#pragma once

#include "kinemo/messages.h"
#include "kinemo/types.h"

// Answers a question for a property of class 'intf' or 'pnfo'. What the track's media handler says of itself belongs to
// it, too.
[[nodiscard]] OSErr describeTrack(ComponentMessage message, Track track, OSType propertyClass,
                                  OSType property);

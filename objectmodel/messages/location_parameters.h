// Places and sizes in messages, each as one aspect of a rectangle: 'top ' 'left' 'botm' 'rght' 'hght' 'widt'
// are numbers, 'loc ' 'topl' 'btrt' 'dims' points, and 'rect' is all of it.
#pragma once

#include "host/types.h"
#include "kinemo/messages.h"

// noSuchProperty for another aspect.
[[nodiscard]] OSErr KMMessageGetLocationProperty(ComponentMessage message, OSType name, const Rect& rect,
                                                 OSType aspect);
// Sides and corners move the rectangle; its size stays the same. After an error it is as it was.
[[nodiscard]] OSErr KMMessageSetLocationProperty(ComponentMessage message, OSType name, Rect* rect,
                                                 OSType aspect);

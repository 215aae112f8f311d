// Any effect's picture of others, made as a movie makes it.
#pragma once

#include "effect.h"

// The sources have the size of the picture. The values get the effect's progress.
[[nodiscard]] OSErr renderEffect(OSType effect, KMAtomContainer values, std::span<const Frame> sources,
                                 double progress, Frame* picture);

// Media whose stored tables contradict each other. They play as far as their samples have a place, and the tables
// are stored again as they are, for who can repair them, until there are other samples.
#pragma once

#include "host/types.h"

// For MediaGetPrivateInfo: whether samples would be lost if the media is stored over its old tables (`value` 0) or
// its samples are copied into a film that takes the place of this one (1). `second value` is the address of a bool.
inline constexpr OSType mediaLosesSamples = 'lose';

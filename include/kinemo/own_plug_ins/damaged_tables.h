// Media of films in which something is damaged that tells of their samples. They play as far as these have a place.
// Tables that contradict each other are stored again as they are, for who can repair them, until there are other
// samples.
#pragma once

#include "host/types.h"

// For MediaGetPrivateInfo and MediaSetPrivateInfo.
//
// Get: whether samples would be lost if the movie is stored in the place of the old one (`value` 0), or a film that
// has copies of the samples takes its place (1). `second value` is the address of a bool.
// Set: the film has samples that the media has not got.
inline constexpr OSType mediaLosesSamples = 'lose';

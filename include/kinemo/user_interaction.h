// Whether the library may ask the user something. Whoever opens a movie without the user lets nothing be
// shown while it is opened and played.
#pragma once

#include "host/types.h"

extern "C" {

// Between these two the calling thread shows nothing. End gets what Begin answered, so that they may nest.
std::int32_t KMBeginUserInteractionSuppression();
void KMEndUserInteractionSuppression(std::int32_t before);

// Asked before every dialog. False also in programs that run in the background and on threads that only use
// what is thread-safe; the second call does not ask what kind of program and thread it is.
bool KMIsUserInteractionAllowed();
bool KMIsUserInteractionAllowed2();

}  // extern "C"

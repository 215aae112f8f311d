// The view classes that host a movie in a window.
#pragma once

#include "host/types.h"

// Calls are counted: the first registers the classes, the last one takes them away. -2209 without a
// registration.
OSErr UXMovieViewRegister();
OSErr UXMovieViewUnregister();

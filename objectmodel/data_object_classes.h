// The classes of data objects that are objects for scripts too: 'movq' and 'imag'. They are registered before any of a
// client's.
#pragma once

#include "host/errors.h"

[[nodiscard]] OSErr KMRegisterMovieDataObject();
[[nodiscard]] OSErr KMRegisterImageDataObject();

// Movie atoms in compressed form.
#pragma once

#include "host/types.h"

// Compresses the movie atom in the handle, which stays as it is after an error, and when it says so little that readers
// would take it for damaged. The reader of movie atoms reads either.
[[nodiscard]] OSErr compressMovieResource(Handle movie);

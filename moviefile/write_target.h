// Where stored movies are written to.
#pragma once

#include "kinemo/stored_movies.h"

// Prepares a write state. Put into it before, and nothing else:
//   a handle          the handle as the buffer, or NULL for a new one
//   a resource        the resource as the buffer; `isResource`
//   a file            the file reference and the start position
//   a data handler    the same, with the handler and the file reference -1
// The buffer of the last two, and a new handle, is the caller's to dispose of. A limit may be set afterwards.
[[nodiscard]] OSErr SetUpPutPartials_priv(PublicMovieWriteState* state, bool isResource,
                                          std::int16_t fileReference);
// Writes out what is buffered.
[[nodiscard]] OSErr CleanupPutPartials_priv(PublicMovieWriteState* state);

// Where stored movies are written to.
#pragma once

#include "kinemo/stored_movies.h"

// Prepares a write state. With a file reference of 0 the bytes go to its buffer, or to a new one when it has
// none; as a resource, to the resource that it has there.
OSErr SetUpPutPartials_priv(PublicMovieWriteState* state, bool asResource, std::int16_t fileReference);
// Writes out what is buffered.
OSErr CleanupPutPartials_priv(PublicMovieWriteState* state);

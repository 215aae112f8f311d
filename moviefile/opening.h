// Opening stored movies.
#pragma once

#include "kinemo/types.h"

// A new movie from what the data reference names. The ID, which may be NULL, is that of the movie's resource.
OSErr NewMovieFromDataRef_priv(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                               OSType dataRefType);

// Stores a copy as the place where the data of new media goes.
OSErr SetMovieDefaultDataRef_priv(Movie movie, Handle dataRef, OSType type);

// Tells a client that wanted to know it that the movie has its tracks now.
void callMovieStructureAvailableCallbackIfNecessary(Movie movie);

// A copy of the data reference that the movie was opened from, else of its default one; NULL without either.
// Every address may be NULL.
OSErr GetMovieAnchorDataRef_priv(Movie movie, Handle* dataRef, OSType* type, std::uint32_t* flags);

// Opening another movie than the one whose atom is being read.
#pragma once

#include "kinemo/stored_movies.h"

// Whether the client's security policy lets the movie that is read lead to this data.
[[nodiscard]] OSErr askPolicy(const PublicMovieReadState& state, Handle dataRef, OSType type);

// Opens the movie that is to be had instead, when the policy allows it. It is the state's `openedMovie`, or
// goes into its `existingMovie`.
[[nodiscard]] OSErr openInstead(PublicMovieReadState* state, Movie beingRead, Handle dataRef, OSType type);

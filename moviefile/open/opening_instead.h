// Opening another movie than the one whose atom is being read.
#pragma once

#include "kinemo/stored_movies.h"

// Around trying one movie after the other: there is an end to all that these lead to, and to waiting for their servers.
class OpeningOthers {
 public:
  OpeningOthers();
  ~OpeningOthers();
  OpeningOthers(const OpeningOthers&) = delete;
  OpeningOthers& operator=(const OpeningOthers&) = delete;
  bool areEnough() const;
};

// Opens the movie that is to be had instead, if that may be used. It is the state's `openedMovie`, or
// goes into its `existingMovie`.
[[nodiscard]] OSErr openInstead(PublicMovieReadState* state, Movie beingRead, Handle dataRef, OSType type);

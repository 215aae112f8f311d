// Atoms of a movie or track that the library does not know, such as those that say where a camera was, or that
// its pictures show all directions. They stay with the film when it is saved again.
#pragma once

#include "host/memory.h"
#include "kinemo/types.h"

// Puts a copy into the place of another. For a film elsewhere these are only those of type 'uuid': others may say
// where in their own file something lies.
[[nodiscard]] OSErr copyOtherAtoms(Handle from, Handle* to);

// Whether tracks of the movie could not be read, whose atoms it keeps.
bool lacksTracks(Movie movie);

// Whether anything that could not be read is gone when the movie is stored in the place of the old one, or when
// another one is that was copied from it.
bool losesSamplesWhenSaved(Movie movie);
bool isLostInCopies(Movie movie);

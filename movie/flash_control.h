// Whether Flash content of a movie may reach the network.
//
// The movie's property 'moov' 'flsc' says how that stands. An importer that comes upon Flash content while
// the movie is opened sets it to `flashWasFound`.
#pragma once

#include "kinemo/types.h"

enum FlashControlState : std::uint32_t {
  flashIsNotControlled = 0,
  movieIsBeingOpened = 1,
  flashWasFound = 2,
  flashIsControlled = 3,
};

// Around the opening of a movie: the first notes that it goes on, the second settles what was found.
[[nodiscard]] OSErr initializeFlashSecurityControlState(Movie movie);
[[nodiscard]] OSErr updateFlashSecurityControlState(Movie movie);

// What the user prefers. There is nothing to choose.
std::int32_t getFlashControlPreference();
void updateFlashControlPreference();

// Movies whose data comes more slowly than they play.
#pragma once

#include "kinemo/types.h"

// What is there of a movie from its present time on, as its status says ('moov'/'supl').
enum class Supply : std::int32_t {
  neverComes = -1,  // more
  none,             // but more will come
  little,
  enough,  // to play for some seconds, or to the end
};
Supply supplyOf(Movie movie);

// Goes back to where the data ends, when the movie has played on for a moment.
void goBackToData(Movie movie);

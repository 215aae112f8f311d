// Movies whose data comes more slowly than they play.
#pragma once

#include "kinemo/types.h"

// What is there of a movie from its present time on, when it plays at this rate.
enum class Supply {
  enough,  // to play for some seconds, or to the end
  little,
  none,        // but more will come
  neverComes,  // more
};
Supply supplyOf(Movie movie, Fixed rate);

// Goes back to where the data ends, when the movie has played on for a moment.
void goBackToData(Movie movie);

// Movies whose data comes more slowly than they play.
#pragma once

#include "kinemo/own_plug_ins/supply.h"
#include "kinemo/types.h"

Supply supplyOf(Movie movie);

// Until when a movie that plays had its data, as seen in its turns.
class SeenData {
 public:
  // There is something from its present time on.
  void isThere(Movie movie);
  // Nothing is: goes back to where the data ended, if the movie has played on between two turns.
  void goBackToEnd(Movie movie) const;

 private:
  bool isKnown_ = false;
  TimeValue time_ = 0;    // of the last turn
  std::uint32_t at_ = 0;  // ticks
};

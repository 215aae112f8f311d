// What a client wishes of a download.
#pragma once

#include <cstdint>

struct Wishes {
  std::uint32_t secondsToWait = 0;  // for a server that says nothing; 0: as usual
  bool isKept = true;               // for others who want the same later
  bool isNew = false;               // what came earlier will do only if the server says so
  bool staysOnSite = false;         // no other server may have the data
};

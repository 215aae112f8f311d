// Regions that live as long as a scope.
#pragma once

#include <memory>

#include "host/grevel/regions.h"

struct DisposesRgn {
  void operator()(RgnHandle region) const { DisposeRgn(region); }
};
using OwnedRgn = std::unique_ptr<RegionRecord*, DisposesRgn>;

// Puts another region, or none, into the place of one that a record keeps.
inline void replaceRegion(RgnHandle* kept, RgnHandle region) {
  if (*kept) DisposeRgn(*kept);
  *kept = region;
}

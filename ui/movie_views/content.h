// The view of the pictures. They go to the window's port, or through a visual context onto a surface of the
// graphics processor, where the host has one.
#pragma once

#include "ui/movie_views/records.h"

struct UXMovieContentViewRecord : KeptRecord {
  UXViewRef view = nullptr;
  UXMovieViewRecord* owner = nullptr;
  UXPoint lastOrigin{};  // in the window
  UXRect clipRect{};     // what can be seen of it
  bool needsBoxUpdate = true;
};

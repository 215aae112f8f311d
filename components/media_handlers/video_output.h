// A device that shows the pictures of a movie beside the movie's port.
#pragma once

#include <optional>

#include "host/components.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/ports.h"
#include "host/matrix.h"
#include "kinemo/types.h"

// Where a media draws.
struct DrawingPlace {
  CGrafPtr port;
  GDHandle device;
  MatrixRecord matrix;  // from the track to the port
  RgnHandle clip;       // NULL: no limit
};

class VideoOutput {
 public:
  // NULL: none.
  void set(ComponentInstance output) { output_ = output; }
  bool isSet() const { return output_ != nullptr; }
  // The place there that is like this one in the movie's port: the movie's box is as large as fits, in the
  // middle. Nothing when the device has no port, or has gone. The next call ends the region.
  std::optional<DrawingPlace> placeLike(const DrawingPlace& inMovie, Movie movie);

 private:
  ComponentInstance output_ = nullptr;
  OwnedRgn clip_;
};

// What of a track is seen, as its movie tells it: black pixels are, white ones are not.
#pragma once

#include "picture.h"

class TrackMatte {
 public:
  // Keeps a copy; NULL: the whole track is seen.
  [[nodiscard]] OSErr set(PixMapHandle matte);
  bool isSet() const { return pixels_.world(); }
  // The matte of a track of that size; NULL when there is none, or no memory for it. What lies beside the
  // pixels that were set is not seen.
  const Picture* ofTrack(std::int16_t width, std::int16_t height);

 private:
  Picture pixels_, whole_;
  Rect place_{};  // of the pixels in the track
};

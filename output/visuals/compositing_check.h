// Whether the compositor puts a movie's tracks together, or the movie draws them as into a port.
#pragma once

#include "movie/records.h"

enum VisualReasons : std::uint32_t { reasonContent = 1, reasonUnavailable = 2, reasonForced = 4 };

// Media that the compositor does not take by themselves, and are allowed there all the same.
struct AllowedMedia {
  bool all, panoramas, text, sprites, flash, movies, tweens, gv3d, mpeg, timeCode, streams;
};

// What is decided by whom: a client that forces a compositor is heard first, then what this process can do,
// then the tracks.
struct CompositorChoice {
  std::uint32_t forcedCompositor = 0;
  bool withoutCompositor = false, withoutMediaContexts = false;  // never, whatever the tracks
  AllowedMedia allowed{};
  // The second is there only with the first: a client can switch it off.
  bool hasPictora = false, usesPictora = false;
  bool canAccelerate = false;
  bool isStillImage = false, userDataChanged = true;  // the first is out of date while the second holds
  std::uint32_t reasons = 0;                          // VisualReasons that hold now
  std::uint32_t reasonMask = 0, toldReasons = 0;      // as clients read them, and as they heard of them
  std::int32_t holds = 0;                             // above 0: listeners do not hear of other reasons
};

bool isComposited(Track track);
// Whether the movie is larger than the images that its context can take.
bool isBoxTooLarge(Movie movie);
// Whether the movie must draw into a port, and why. `state.reasons` keeps that.
bool movieVisualContextHardwareCompositingCheck(Movie movie);
void tellReasons(Movie movie);

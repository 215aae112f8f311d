// How the pictures of a movie's tracks come to the compositor.
#pragma once

#include "host/grevel/worlds.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/visual_contexts.h"
#include "kinemo/visual_units.h"
#include "movie/records.h"

// A track whose images the compositor gets.
struct TrackVisuals {
  bool takesContexts = false, reportsDrawing = false;  // what its media handler can do
  Owned<KMVisualContext> compositorPort;
  OwnedInstance fieldUnit;            // leads there
  Owned<KMVisualContext> fieldInput;  // where the images of the track arrive
  OwnedInstance queue;                // over a world, for a handler that can only draw
  Owned<VIPixelBufferRef> matte;
};

struct TrackActiveState {
  bool inActiveEdit = false;  // its media plays at the current time
  std::uint32_t offscreenChanges = 0;
};

// Gives the compositor what there is to know of a track, and leads its images there.
[[nodiscard]] OSErr showTrack(Movie movie, Track track);
// The track's images come no more, and it draws with its movie again.
void hideTrack(Movie movie, Track track);
void hideAllTracks(Movie movie);
TrackActiveState& activeStateOf(Track track);

// --- track_offscreen.cpp

// Lets a media handler that takes no context draw into a world of its own.
[[nodiscard]] OSErr trackVisualContextUpdateOffscreen(Track track, TrackVisuals* visuals);
[[nodiscard]] OSErr trackMediaDidDraw(Word info, Track track);
struct OffscreenForm {
  OSType pixelFormat;
  std::int32_t width, height;
};
// Makes the queue's world that large. Answers whether it is another one than before.
[[nodiscard]] OSErr prepareQueueWorld(ComponentInstance queue, OffscreenForm form, bool reportsDrawing,
                                      GWorldPtr* world, bool* hasChanged);

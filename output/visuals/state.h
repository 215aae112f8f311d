// What a movie keeps of how its pictures are shown, and what the files of this folder share.
//
// A movie draws into a port, or is bound to a client's visual context. Then a chain of visual units leads
// there: a compositor, which puts the tracks' images together or owns a world that the movie draws into, and
// behind it the unit that adjusts the colours. The chain is built anew whenever something that it depends on
// has changed.
//
// Units, contexts and media handlers are foreign code, and a client that hears of an image may change or even
// dispose of the movie: whoever calls them looks whether the movie is still there.
#pragma once

#include <map>
#include <memory>

#include "output/visual_context.h"
#include "output/visuals/adjustments.h"
#include "output/visuals/background.h"
#include "output/visuals/binding.h"
#include "output/visuals/compositing_check.h"
#include "output/visuals/delays.h"
#include "output/visuals/masks.h"
#include "output/visuals/picture_time.h"
#include "output/visuals/statistics.h"
#include "output/visuals/track_visuals.h"

struct MovieVisualState {
  ColorAdjustments adjustments;
  MovieBackground background;
  CompositorChoice compositing;
  PictureTime pictureTime;
  VisualCounts counts{};

  MovieViewer* viewer = nullptr;
  GWorldPtr placeholder = nullptr;  // what a movie with a context has for a port
  CGrafPtr drawnPort = nullptr;     // where it has drawn last
  bool drawsInThreadsPort = false;  // see takePortOfThread
  RetiredVisuals* pass = nullptr;   // of the pass that is under way
  bool hasNewLayout = false;        // the compositor makes other images now, and the context is to hear of it
  bool compositorPassesOn = false, adjustmentPassesOn = false;

  // A context without a binding is never there; a binding without a context is that of a movie that had one.
  Owned<KMVisualContext> context;
  std::shared_ptr<MovieVisualBinding> binding;
  std::uint32_t lastBindingNumber = 0;
  DelayedBindings delayed;

  std::map<Track, std::unique_ptr<TrackVisuals>> tracks;
  std::map<Track, TrackActiveState> activeStates;

  TrackVisuals* visualsOf(Track track) const;
};

inline MovieVisualState* visualsOf(Movie movie) { return (*movie)->output.visualState; }
// The binding of a movie that shows its pictures in a context now; else NULL.
MovieVisualBinding* activeBinding(Movie movie);

// Disconnects a unit and closes it, at the end of a pass that may still need it.
void retire(MovieVisualState* state, OwnedInstance unit);

// What the world's owner draws in no more goes, if there is a queue.
void releasePreviousWorld(ComponentInstance queue);

// --- ports.cpp

// Lets the movie draw elsewhere, whatever its context.
[[nodiscard]] OSErr SetMovieGWorldPriv(Movie movie, CGrafPtr port, GDHandle device);
// The movie's own small world, which nobody sees.
GWorldPtr placeholderOf(Movie movie);

// What a unit does not know, it does without.
template <typename Value>
OSErr setUnitProperty(ComponentInstance unit, OSType propertyClass, OSType property, const Value& value) {
  return static_cast<OSErr>(KMSetComponentProperty(unit, propertyClass, property, sizeof value, &value));
}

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
#include <vector>

#include "host/grevel/worlds.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/visual_contexts.h"
#include "kinemo/visual_units.h"
#include "movie/owned_rgn.h"
#include "movie/records.h"
#include "output/visual_context.h"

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

enum class RenderPath : std::uint8_t { automatic, consistent, accelerated };

// Exists from the first visual context until the movie draws into a client's port again, without a context to
// come back to.
struct MovieVisualBinding {
  std::uint32_t number = 0;    // no other binding of the movie has it
  bool drawsIntoPort = false;  // the compositor that was chosen last: the movie draws into a queue's world
  bool isSuspended = false;    // the movie draws into a client's port for now
  bool isRunning = false;      // the chain is being built
  bool isTargetTold = false;   // the context knows how large the movie is
  bool needsPlaceholder = true;
  bool isPending = false;   // the chain is to be built
  std::int32_t delays = 0;  // above 0: later
  Rect lastBox{};
  std::int32_t largestTexture = 0;  // 0: no limit
  OwnedInstance adjustment;         // leads to the client's context
  Owned<KMVisualContext> adjustmentInput;
  ComponentInstance connected = nullptr;  // the unit that leads to it
  OwnedInstance compositor, portQueue;    // one of both
  RenderPath renderPath = RenderPath::automatic;
};

enum VisualReasons : std::uint32_t { reasonContent = 1, reasonUnavailable = 2, reasonForced = 4 };

// Media that the compositor does not take by themselves, and are allowed there all the same.
struct AllowedMedia {
  bool all, panoramas, text, sprites, flash, movies, tweens, gv3d, mpeg, timeCode, streams;
};

struct MovieVisualState {
  float hue = 0, saturation = 1, brightness = 0, contrast = 1;
  std::uint32_t forcedCompositor = 0;
  GWorldPtr placeholder = nullptr;  // what a movie with a context has for a port
  bool usesPictora = false, hasPictora = false, canAccelerate = false;
  bool userDataChanged = true, isStillImage = false;
  std::uint32_t reasons = 0;                      // VisualReasons that hold now
  std::uint32_t reasonMask = 0, toldReasons = 0;  // as clients read them, and as they heard of them
  std::int32_t holds = 0;                         // above 0: listeners do not hear of other reasons
  bool needsBackground = true;
  bool hasNewLayout = false;        // the compositor makes other images now, and the context is to hear of it
  bool hasBackgroundColor = false;  // set by the client
  bool wasOpaque = true;            // as listeners know it
  OwnedRgn displayBounds;
  ARGBColor backgroundColor{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF}, boxColor{};
  bool drawsBox = false;
  RetiredVisuals* pass = nullptr;  // of the pass that is under way

  // Where the movie was after its last pass, or its last jump; and the time of the picture that was seen
  // before that, as the context has it.
  TimeRecord lastTime{};
  Owned<MRTypeRef> pictureBeforeJump;

  bool withoutCompositor = false, withoutMediaContexts = false;
  AllowedMedia allowed{};
  bool compositorPassesOn = false, adjustmentPassesOn = false;

  struct Counts {
    std::uint32_t recalcs, portsToNone, contextsToNone, ports, contexts, suspensions, restorations,
        compositorsBuilt, portCompositorsConnected, offscreenChanges;
  } counts{};

  Owned<KMVisualContext> context;
  std::shared_ptr<MovieVisualBinding> binding;
  std::uint32_t lastBindingNumber = 0;
  std::vector<std::uint32_t> delayed;  // by the brackets that are open: numbers of bindings, 0 for none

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
OSErr SetMovieGWorldPriv(Movie movie, CGrafPtr port, GDHandle device);
// The movie's own small world, which nobody sees.
GWorldPtr placeholderOf(Movie movie);

// --- binding.cpp

OSErr openUnit(OSType subtype, OwnedInstance* unit);
// Binds the movie to a context, or to none.
OSErr movieVisualContextSet(Movie movie, KMVisualContext context);
// Takes the chain down.
OSErr disableVisuals(Movie movie);
// One delay of the binding less: with the last one the chain is built, if it has to be.
OSErr endDelay(Movie movie);
// The queue that the movie draws into goes; the movie draws into its placeholder.
void releasePortQueue(Movie movie);

// --- compositing_check.cpp

bool isComposited(Track track);
// Whether the movie is larger than the images that its context can take.
bool isBoxTooLarge(Movie movie);
// Whether the movie must draw into a port, and why. `state.reasons` keeps that.
bool movieVisualContextHardwareCompositingCheck(Movie movie);
void tellReasons(Movie movie);

// --- track_visuals.cpp

// Gives the compositor what there is to know of a track, and leads its images there.
OSErr showTrack(Movie movie, Track track);
// The track's images come no more, and it draws with its movie again.
void hideTrack(Movie movie, Track track);
void hideAllTracks(Movie movie);
TrackActiveState& activeStateOf(Track track);

// --- track_offscreen.cpp

// Lets a media handler that takes no context draw into a world of its own.
OSErr trackVisualContextUpdateOffscreen(Track track, TrackVisuals* visuals);
OSErr trackMediaDidDraw(Word info, Track track);
struct OffscreenForm {
  OSType pixelFormat;
  std::int32_t width, height;
};
// Makes the queue's world that large. Answers whether it is another one than before.
OSErr prepareQueueWorld(ComponentInstance queue, OffscreenForm form, bool reportsDrawing, GWorldPtr* world,
                        bool* hasChanged);

// --- masks.cpp

// What is inside the region, or in the pixels of the matte: a buffer of alpha values, or none.
Owned<VIPixelBufferRef> newMask(std::int32_t width, std::int32_t height, RgnHandle region, PixMapHandle matte,
                                Point origin);
// Where the movie's tracks are inside its box; none when they fill it.
Owned<VIPixelBufferRef> movieMask(Movie movie);

// --- background.cpp

bool isBoxOpaque(Movie movie);
// Whether the tracks cover all of the movie's box.
bool fillsBox(Movie movie);
// The movie's port erases in that colour from now on.
void setPortBackground(Movie movie, const ARGBColor& color);
void movieVisualContextMovieBoxBackgroundRecalcRedraw(Movie movie);

template <typename Value>
OSErr setUnitProperty(ComponentInstance unit, OSType propertyClass, OSType property, const Value& value) {
  return static_cast<OSErr>(KMSetComponentProperty(unit, propertyClass, property, sizeof value, &value));
}

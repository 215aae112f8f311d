// The visual context that a movie is bound to, and the chain of visual units that leads there.
#pragma once

#include <memory>

#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/visual_contexts.h"
#include "kinemo/visual_units.h"
#include "movie/records.h"

enum class RenderPath : std::uint8_t { automatic, consistent, accelerated };

// Exists from the first visual context until the movie draws into a client's port again, without a context to
// come back to. A suspended one has no units; a chain that is to be built waits while another one is being
// built, and for the end of all delays.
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

[[nodiscard]] OSErr openUnit(OSType subtype, OwnedInstance* unit);
// Binds the movie to a context, or to none.
[[nodiscard]] OSErr movieVisualContextSet(Movie movie, KMVisualContext context);
// Takes the chain down.
[[nodiscard]] OSErr disableVisuals(Movie movie);
// The queue that the movie draws into goes; the movie draws into its placeholder.
void releasePortQueue(Movie movie);
// An attribute of the context, if it has that type; else NULL. It stays the context's.
MRTypeRef attributeOf(KMVisualContext context, MRStringRef key, MRTypeID type);

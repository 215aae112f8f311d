// Building the chain of visual units that leads to a movie's context.
#include <utility>

#include "host/grevel/port_state.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "kinemo/calls/visual_context.h"
#include "movie/coverage.h"
#include "movie/movie_regions.h"
#include "movie/tasking/pass.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

// One building of the chain. The movie must have a visual state and a binding, which
// movieVisualContextRecalc sees to. Steps of the run can call code that disposes of the movie, so
// after them isOver has to be asked before the movie or state_ is used again.
class Recalc {
 public:
  explicit Recalc(Movie movie) : movie_(movie), state_(*visualsOf(movie)), kept_(state_.binding) {
    ++state_.counts.recalcs;
  }
  OSErr run();

 private:
  OSErr build();
  OSErr compose();
  OSErr openCompositor();
  OSErr showTracks();
  OSErr drawIntoQueue();
  OSErr drawInto(GWorldPtr world);
  OSErr connect(ComponentInstance unit);
  void tellTarget();
  bool isOver() const { return isGone(movie_); }

  const Movie movie_;
  MovieVisualState& state_;
  // Keeps the binding alive to the end of the run, even if the state lets go of it meanwhile. It
  // has to be declared before binding_, which is initialised from it.
  const std::shared_ptr<MovieVisualBinding> kept_;
  MovieVisualBinding& binding_ = *kept_;
};

OSErr Recalc::run() {
  // What this changes in the movie would have the chain built again: once is enough, if the movie knows first
  // how large it is.
  binding_.isRunning = true;
  CheckCoverage_priv(movie_, -1);
  if (isOver()) return invalidMovie;
  const OSErr error = binding_.adjustmentInput ? withoutExceptions([&] { return build(); }) : OSErr{noErr};
  // Requests that came during the build have only set isPending, and they end here as served. The
  // binding may be written before isOver is asked, because kept_ holds it; state_ may not.
  binding_.isPending = binding_.isRunning = false;
  if (isOver()) return invalidMovie;
  state_.background.needsDrawing = true;
  // The reason is added to reasons, and the mask then takes over all of reasons, not just this one
  // bit.
  if (isBoxTooLarge(movie_)) state_.compositing.reasonMask = state_.compositing.reasons |= reasonContent;
  // Clients hear nothing while the movie finds out what its tracks cover, but after the next pass.
  if (!(*movie_)->space.inCheckCoverage) tellReasons(movie_);
  return error;
}

OSErr Recalc::build() {
  binding_.drawsIntoPort = movieVisualContextHardwareCompositingCheck(movie_);
  return binding_.drawsIntoPort ? drawIntoQueue() : compose();
}

// Another unit leads to the context now.
OSErr Recalc::connect(ComponentInstance unit) {
  // The old unit lets go of the context before the new one gets it. If that fails, connected stays
  // empty, so the next run tries again instead of returning at the first line.
  if (binding_.connected == unit) return noErr;
  if (binding_.connected) KMVUSetOutputVisualContext(binding_.connected, nullptr);
  binding_.connected = nullptr;
  const auto error = static_cast<OSErr>(KMVUSetOutputVisualContext(unit, binding_.adjustmentInput.get()));
  if (error == noErr) binding_.connected = unit;
  return error;
}

void Recalc::tellTarget() {
  const Rect& box = (*movie_)->space.movieBox;
  const std::pair<MRStringRef, std::int32_t> sizes[] = {
      {kKMVisualContextTargetDimensions_WidthKey, box.right - box.left},
      {kKMVisualContextTargetDimensions_HeightKey, box.bottom - box.top}};
  const Owned<MRMutableDictionaryRef> dimensions(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : sizes) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &value));
    if (!dimensions || !number) return;
    MRDictionarySetValue(dimensions, key, number);
  }
  // Reached only with both numbers in the dictionary. If one couldn't be made, the flag stays
  // false and a later run tells the size again.
  binding_.isTargetTold = true;
  KMVisualContextSetAttribute(state_.context, kKMVisualContextInternalTargetDimensionsKey, dimensions.get());
}

// --- The compositor gets the images of the tracks

OSErr Recalc::openCompositor() {
  // A compositor is kept from one run to the next. A new one gets its settings from the state and
  // moves into the binding only when it has them all, so a failed opening leaves the binding as it
  // was.
  if (binding_.compositor) return noErr;
  OwnedInstance unit;
  if (const OSErr error = openUnit('vcom', &unit)) return error;
  ++state_.counts.compositorsBuilt;
  setUnitProperty(unit, 'vunt', 'psth', state_.compositorPassesOn);
  setUnitProperty(unit, 'visu', 'vuci', state_.compositing.usesPictora);
  setUnitProperty(unit, 'visu', 'bclr', state_.background.color);
  setUnitProperty(unit, 'visu', 'mbxc', state_.background.boxColor);
  setUnitProperty(unit, 'visu', 'mbxd', state_.background.drawsBox);
  const Owned<VIPixelBufferRef> mask = movieMask(movie_);
  setUnitProperty(unit, 'vcom', 'mclp', mask.get());
  binding_.compositor = std::move(unit);
  return noErr;
}

// The first error ends the loop, and the tracks after it stay as they were.
OSErr Recalc::showTracks() {
  for (std::int32_t i = 0; i < (*movie_)->trackCount; ++i) {
    Track track = (*movie_)->tracks[i];
    if (!isComposited(track)) {
      hideTrack(movie_, track);
    } else if (const OSErr error = showTrack(movie_, track)) {
      return error;
    }
  }
  return noErr;
}

OSErr Recalc::compose() {
  releasePortQueue(movie_);
  const Rect box = (*movie_)->space.movieBox;
  // Told again only when it was never told, was made invalid by drawInto, or the box is another
  // one.
  if (!binding_.isTargetTold || binding_.lastBox != box) tellTarget();
  binding_.lastBox = box;
  OSErr error = noErr;
  // The flag is cleared even if the placeholder can't be had; the error then ends the run before a
  // compositor is opened.
  if (std::exchange(binding_.needsPlaceholder, false)) error = usePlaceholder(movie_);
  if (error == noErr) error = openCompositor();
  if (error == noErr) error = connect(binding_.compositor);
  if (error != noErr) return error;
  ComponentInstance compositor = binding_.compositor;
  VisualCompositorVUBeginConfiguration(compositor);
  setUnitProperty(compositor, 'vcom', 'mbox', box);
  error = showTracks();
  // Comes after a failure of showTracks too, so that each begun configuration is also committed.
  VisualCompositorVUCommitConfiguration(compositor);
  state_.hasNewLayout = true;
  return error;
}

// --- The movie draws into a world, and copies of that go on

// The world has the place of the movie's box.
void setOrigin(GWorldPtr world, Point origin) {
  const SavedWorld saved;
  SetGWorld(world, nullptr);
  SetOrigin(origin.h, origin.v);
}

// The other way round from compose: the compositor and the images of the tracks go, and the movie
// draws into a world of the queue. The queue is opened once and then kept.
OSErr Recalc::drawIntoQueue() {
  hideAllTracks(movie_);
  if (binding_.compositor) {
    // retire takes the context away from the compositor itself. If connected still named it,
    // connect would later call a unit that may be closed.
    if (binding_.connected == binding_.compositor) binding_.connected = nullptr;
    retire(&state_, std::move(binding_.compositor));
  }
  if (!binding_.portQueue) {
    if (const OSErr error = openUnit('gviq', &binding_.portQueue)) return error;
  }
  const Rect& box = (*movie_)->space.movieBox;
  GWorldPtr world = nullptr;
  bool hasChanged = false;
  OSErr error = prepareQueueWorld(binding_.portQueue, {32, box.right - box.left, box.bottom - box.top}, false,
                                  &world, &hasChanged);
  // The movie changes its port only if the queue has given another world or the movie draws
  // elsewhere. A box from 10 to 330 across and 20 to 260 down needs a world of 320 by 240.
  if (error == noErr && (hasChanged || (*movie_)->port != world)) error = drawInto(world);
  if (error != noErr) return error;
  // Done in each run, since a box can move without changing its size, and then the world stays the
  // same.
  setOrigin(world, {box.top, box.left});
  if (!binding_.isTargetTold) tellTarget();
  if (binding_.connected == binding_.portQueue) return noErr;
  ++state_.counts.portCompositorsConnected;
  return connect(binding_.portQueue);
}

OSErr Recalc::drawInto(GWorldPtr world) {
  ++state_.counts.offscreenChanges;
  if (const OSErr error = SetMovieGWorldPriv(movie_, world, nullptr)) return error;
  // The new world makes the size told before invalid, so drawIntoQueue tells it again right after
  // this.
  binding_.isTargetTold = binding_.needsPlaceholder = false;
  setPortBackground(movie_, state_.background.color);
  GRAdoduQueueVUEraseOffscreen(binding_.portQueue);
  // During a pass the previous world has to last until the end of the pass, where the destructor
  // of MovieVisualUse releases it.
  if (!state_.pass) releasePreviousWorld(binding_.portQueue);
  return noErr;
}

}  // namespace

void releasePreviousWorld(ComponentInstance queue) {
  if (queue) GRAdoduQueueVUReleasePreviousOffscreen(queue);
}

// The request is noted before the tests, so it isn't forgotten when the chain can't be built now.
// Without a binding there is nothing to build, which is no error.
OSErr movieVisualContextRecalc(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding* const binding = state ? state->binding.get() : nullptr;
  if (!binding) return noErr;
  binding->isPending = true;
  if (binding->isSuspended || binding->isRunning || binding->delays > 0) return noErr;
  return Recalc(movie).run();
}

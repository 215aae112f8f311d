// The visual context that a movie is bound to, and when the chain that leads there is built anew.
#include <cstring>
#include <utility>

#include "host/drop_error.h"
#include "host/mirel/data.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/error_numbers.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/tasking/pass.h"
#include "movie/valid.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

// Binds a movie to a client's visual context, taking down the chain of units that led to the old
// one. movieVisualContextSet makes the binding if there is none; changeContext then drops the old
// units, keeps the new context and calls useContext, which reads the context's wishes, opens the
// adjustment unit and asks for a recalculation. A delay count holds the building back until
// endDelay, and a hold count keeps listeners quiet until tellReasons. releasePortQueue and
// disableVisuals need a binding, since they dereference it unchecked.
void readRenderPath(MovieVisualState* state) {
  const MRTypeRef wanted = attributeOf(state->context, kKMVisualContextRenderPathKey, MRStringGetTypeID());
  // ForceAccelerated stands for automatic, which leaves the decision to the compositing check. The
  // other two make that check answer at once that the movie need not draw.
  const std::pair<MRStringRef, RenderPath> paths[] = {
      {kKMVisualContextRenderPath_ForceAccelerated, RenderPath::automatic},
      {kKMVisualContextRenderPath_ForceConsistency, RenderPath::consistent},
      {kKMVisualContextRenderPath_PreferAccelerated, RenderPath::accelerated}};
  for (const auto& [name, path] : paths) {
    if (wanted && MREqual(wanted, name)) state->binding->renderPath = path;
  }
  if (state->binding->renderPath != RenderPath::automatic) {
    state->compositing.hasPictora = state->compositing.usesPictora = state->compositing.canAccelerate = true;
  }
}

// Tells those who decompress for the context which buffers it wants.
OSErr setBuffersForSessions(const MovieVisualState& state) {
  MRTypeRef buffers = nullptr, fixesMatrix = nullptr;
  OSErr error =
      KMVisualContextGetAttribute(state.context, kKMVisualContextPixelBufferAttributesKey, &buffers);
  if (error == noErr) {
    error =
        KMVisualContextGetAttribute(state.context, kKMVisualContextFixColorMatrixInCodecKey, &fixesMatrix);
  }
  if (error != noErr) return error;
  Owned<MRMutableDictionaryRef> wanted;
  if (buffers && MRGetTypeID(buffers) == MRDictionaryGetTypeID()) {
    // A copy, since the dictionary stays the context's and entries are changed below.
    wanted = Owned<MRMutableDictionaryRef>(
        MRDictionaryCreateMutableCopy(nullptr, static_cast<MRDictionaryRef>(buffers)));
    if (!wanted) return memFullErr;
    // The adjustment unit brings images to their gamma, unless a client relies on the one in the buffers.
    if (state.compositing.usesPictora && !MRDictionaryGetValue(wanted, MRLiteral("VCShaderWarning"))) {
      MRDictionaryRemoveValue(wanted, kVIImageBufferGammaLevelKey);
    }
    if (fixesMatrix && MRGetTypeID(fixesMatrix) == MRBooleanGetTypeID()) {
      MRDictionarySetValue(wanted, kKMVisualContextFixColorMatrixInCodecKey, fixesMatrix);
    }
  }
  // If the context gave no dictionary, wanted is still null, and null is what gets set.
  return KMVisualContextSetAttribute(
      state.context, kKMVisualContextDecompressionSessionPixelBufferAttributesKey, wanted.get());
}

OSErr openAdjustment(MovieVisualState* state) {
  MovieVisualBinding& binding = *state->binding;
  if (binding.adjustment) return noErr;
  OwnedInstance unit;
  OSErr error = openUnit('vadj', &unit);
  if (error == noErr) error = static_cast<OSErr>(KMVUSetOutputVisualContext(unit, state->context.get()));
  if (error == noErr) {
    error = static_cast<OSErr>(KMVUCreateInputVisualContext(unit, binding.adjustmentInput.out()));
  }
  if (error == noErr) error = setUnitProperty(unit, 'vunt', 'psth', state->adjustmentPassesOn);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vuci', state->compositing.usesPictora);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vhue', state->adjustments.hue);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vsat', state->adjustments.saturation);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vbrt', state->adjustments.brightness);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vcon', state->adjustments.contrast);
  if (error != noErr) {
    binding.adjustmentInput.reset();
    return error;
  }
  binding.adjustment = std::move(unit);
  return noErr;
}

OSErr useContext(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  readRenderPath(state);
  OSErr error = setBuffersForSessions(*state);
  if (error == noErr) error = openAdjustment(state);
  if (error != noErr) return error;
  MovieVisualBinding& binding = *state->binding;
  // Reset first, so that the limit of an earlier context does not outlive it.
  binding.largestTexture = 0;
  const auto largest = static_cast<MRNumberRef>(
      attributeOf(state->context, kKMVisualContextMaximumTextureSizeKey, MRNumberGetTypeID()));
  if (largest) MRNumberGetValue(largest, kMRNumberSInt32, &binding.largestTexture);
  MRTypeRef forced = nullptr;
  KMVisualContextGetAttribute(state->context, MRLiteral("VisualContextForceMediaHandlersToTargetGWorld"),
                              &forced);
  // Only the presence of the attribute counts, not its value.
  if (forced) state->compositing.withoutMediaContexts = state->compositing.withoutCompositor = true;
  return movieVisualContextRecalc(movie);
}

OSErr changeContext(Movie movie, KMVisualContext context) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  // The same context keeps the whole chain, and at most the adjustment unit is linked to it again.
  // A suspended binding has no units, so it goes the long way and gets them anew.
  if (context == state->context && !binding.isSuspended) {
    // Another movie may have used the context meanwhile.
    if (!context || !binding.adjustment) return noErr;
    return static_cast<OSErr>(KMVUSetOutputVisualContext(binding.adjustment, context));
  }
  // The old units go while state->context still holds the context they lead to.
  dropError("what was connected goes in any case", disableVisuals(movie));
  state->context = Owned<KMVisualContext>::retained(context);
  if (binding.isSuspended) binding.needsPlaceholder = true;
  binding.isTargetTold = binding.isSuspended = false;
  return context ? useContext(movie) : OSErr{noErr};
}

}  // namespace

MRTypeRef attributeOf(KMVisualContext context, MRStringRef key, MRTypeID type) {
  MRTypeRef value = nullptr;
  const OSErr error = KMVisualContextGetAttribute(context, key, &value);
  // A value of another type is treated like none, which is what makes the static casts of callers
  // valid.
  return error == noErr && value && MRGetTypeID(value) == type ? value : nullptr;
}

OSErr openUnit(OSType subtype, OwnedInstance* unit) {
  OwnedInstance opened;
  OSErr error = OpenADefaultComponent('kmvu', subtype, opened.out());
  if (error == noErr) error = static_cast<OSErr>(KMVUInitialize(opened));
  if (error == noErr) *unit = std::move(opened);
  return error;
}

OSErr movieVisualContextSet(Movie movie, KMVisualContext context) {
  MovieVisualState* const state = visualsOf(movie);
  if (!state) return memFullErr;
  const auto kept = Owned<KMVisualContext>::retained(context);
  if (!state->binding) {
    state->binding = std::make_shared<MovieVisualBinding>();
    // Tells this binding from a later one of the same movie; delays.cpp uses 0 for having none.
    state->binding->number = ++state->lastBindingNumber;
    state->binding->drawsIntoPort = state->compositing.withoutCompositor;
  }
  ++state->compositing.holds;
  ++state->counts.contexts;
  if (!context) ++state->counts.contextsToNone;
  // From 0 this goes to 1, so the chain waits until endDelay below counts back to 0 and builds
  // what is pending. Inside an outer bracket it goes from 1 to 2 and back to 1, and the building
  // waits for that bracket.
  ++state->binding->delays;
  // An exception must not get past this line, or delays and holds would stay raised.
  OSErr error = withoutExceptions([&] { return changeContext(movie, context); });
  (*movie)->output.usesVisualContext = true;
  const OSErr built = endDelay(movie);
  // The state must not be touched once the movie is gone, so holds is not counted down on this way
  // out.
  if (isGone(movie)) return invalidMovie;
  if (error == noErr) error = built;
  // The binding is tested again because the steps above may have removed it.
  if (state->binding && std::exchange(state->binding->needsPlaceholder, false)) {
    const OSErr drawn = usePlaceholder(movie);
    if (error == noErr) error = drawn;
  }
  --state->compositing.holds;
  tellReasons(movie);
  return error;
}

OSErr SetMovieVisualContext_priv(Movie movie, KMVisualContext context) {
  if (!isValid(movie)) return invalidMovie;
  const OSErr error = movieVisualContextSet(movie, context);
  // Setting the context may have ended the movie, hence the new test before its viewer is asked
  // for.
  MovieViewer* const viewer = isMovie(movie) ? viewerOf(movie) : nullptr;
  if (viewer) viewer->movieDrawsElsewhere();
  return recorded(error);
}

OSErr GetMovieVisualContext_priv(Movie movie, KMVisualContext* context) {
  if (!isValid(movie)) return invalidMovie;
  if (!context) return paramErr;
  *context = nullptr;
  if (!activeBinding(movie)) return movieDrawsIntoPort;
  *context = visualsOf(movie)->context;
  return noErr;
}

void releasePortQueue(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  if (!binding.portQueue) return;
  // The movie moves to its placeholder before the queue goes, so that it is not left drawing into
  // the world of a retired queue.
  dropError("without memory it draws nothing for a while", usePlaceholder(movie));
  // This is a bare pointer and must not outlast the queue that it refers to.
  if (binding.connected == binding.portQueue) binding.connected = nullptr;
  binding.needsPlaceholder = true;
  retire(state, std::move(binding.portQueue));
}

OSErr disableVisuals(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  // The tracks are hidden while the units still exist. Then the chain is taken down towards the
  // client's context: compositor, port queue and last the adjustment unit, whose input context is
  // let go just before it.
  hideAllTracks(movie);
  retire(state, std::move(binding.compositor));
  releasePortQueue(movie);
  binding.connected = nullptr;
  binding.needsPlaceholder = true;
  binding.adjustmentInput.reset();
  retire(state, std::move(binding.adjustment));
  return noErr;
}

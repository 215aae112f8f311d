// The visual context that a movie is bound to, and when the chain that leads there is built anew.
#include <algorithm>
#include <cstring>
#include <utility>

#include "host/mirel/data.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "kinemo/calls/visual_context.h"
#include "movie/coverage.h"
#include "movie/handles.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/tasking/pass.h"
#include "movie/valid.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

constexpr OSErr noVisualContext = -9458;

MRTypeRef attribute(KMVisualContext context, MRStringRef key, MRTypeID type) {
  MRTypeRef value = nullptr;
  const OSErr error = KMVisualContextGetAttribute(context, key, &value);
  return error == noErr && value && MRGetTypeID(value) == type ? value : nullptr;
}

void readRenderPath(MovieVisualState* state) {
  const MRTypeRef wanted = attribute(state->context, kKMVisualContextRenderPathKey, MRStringGetTypeID());
  const std::pair<MRStringRef, RenderPath> paths[] = {
      {kKMVisualContextRenderPath_ForceAccelerated, RenderPath::automatic},
      {kKMVisualContextRenderPath_ForceConsistency, RenderPath::consistent},
      {kKMVisualContextRenderPath_PreferAccelerated, RenderPath::accelerated}};
  for (const auto& [name, path] : paths) {
    if (wanted && MREqual(wanted, name)) state->binding->renderPath = path;
  }
  if (state->binding->renderPath != RenderPath::automatic) {
    state->hasPictora = state->usesPictora = state->canAccelerate = true;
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
    wanted = Owned<MRMutableDictionaryRef>(
        MRDictionaryCreateMutableCopy(nullptr, static_cast<MRDictionaryRef>(buffers)));
    if (!wanted) return memFullErr;
    // The adjustment unit brings images to their gamma, unless a client relies on the one in the buffers.
    if (state.usesPictora && !MRDictionaryGetValue(wanted, MRLiteral("VCShaderWarning"))) {
      MRDictionaryRemoveValue(wanted, kVIImageBufferGammaLevelKey);
    }
    if (fixesMatrix && MRGetTypeID(fixesMatrix) == MRBooleanGetTypeID()) {
      MRDictionarySetValue(wanted, kKMVisualContextFixColorMatrixInCodecKey, fixesMatrix);
    }
  }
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
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vuci', state->usesPictora);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vhue', state->hue);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vsat', state->saturation);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vbrt', state->brightness);
  if (error == noErr) error = setUnitProperty(unit, 'visu', 'vcon', state->contrast);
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
  binding.largestTexture = 0;
  const auto largest = static_cast<MRNumberRef>(
      attribute(state->context, kKMVisualContextMaximumTextureSizeKey, MRNumberGetTypeID()));
  if (largest) MRNumberGetValue(largest, kMRNumberSInt32, &binding.largestTexture);
  MRTypeRef forced = nullptr;
  KMVisualContextGetAttribute(state->context, MRLiteral("VisualContextForceMediaHandlersToTargetGWorld"),
                              &forced);
  if (forced) state->withoutMediaContexts = state->withoutCompositor = true;
  return movieVisualContextRecalc(movie);
}

OSErr changeContext(Movie movie, KMVisualContext context) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  if (context == state->context && !binding.isSuspended) return noErr;
  disableVisuals(movie);
  state->context = Owned<KMVisualContext>::retained(context);
  if (binding.isSuspended) binding.needsPlaceholder = true;
  binding.isTargetTold = binding.isSuspended = false;
  return context ? useContext(movie) : OSErr{noErr};
}

}  // namespace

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
    state->binding->number = ++state->lastBindingNumber;
    state->binding->drawsIntoPort = state->withoutCompositor;
  }
  ++state->holds;
  ++state->counts.contexts;
  if (!context) ++state->counts.contextsToNone;
  ++state->binding->delays;
  OSErr error = withoutExceptions([&] { return changeContext(movie, context); });
  (*movie)->output.usesVisualContext = true;
  const OSErr built = endDelay(movie);
  if (isGone(movie)) return invalidMovie;
  if (error == noErr) error = built;
  if (state->binding && std::exchange(state->binding->needsPlaceholder, false)) {
    const OSErr drawn = usePlaceholder(movie);
    if (error == noErr) error = drawn;
  }
  --state->holds;
  tellReasons(movie);
  return error;
}

OSErr SetMovieVisualContext_priv(Movie movie, KMVisualContext context) {
  if (!isValid(movie)) return invalidMovie;
  const OSErr error = movieVisualContextSet(movie, context);
  RSetMoviesError_priv(error);
  return error;
}

OSErr GetMovieVisualContext_priv(Movie movie, KMVisualContext* context) {
  if (!isValid(movie)) return invalidMovie;
  if (!context) return paramErr;
  *context = nullptr;
  if (!activeBinding(movie)) return noVisualContext;
  *context = visualsOf(movie)->context;
  return noErr;
}

void releasePortQueue(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  if (!binding.portQueue) return;
  usePlaceholder(movie);
  if (binding.connected == binding.portQueue) binding.connected = nullptr;
  binding.needsPlaceholder = true;
  retire(state, std::move(binding.portQueue));
}

OSErr disableVisuals(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding& binding = *state->binding;
  hideAllTracks(movie);
  retire(state, std::move(binding.compositor));
  releasePortQueue(movie);
  binding.connected = nullptr;
  binding.needsPlaceholder = true;
  binding.adjustmentInput.reset();
  retire(state, std::move(binding.adjustment));
  return noErr;
}

// --- Brackets

OSErr endDelay(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  MovieVisualBinding* const binding = state ? state->binding.get() : nullptr;
  if (!binding || binding->delays == 0 || --binding->delays > 0 || !binding->isPending) return noErr;
  const std::uint32_t number = binding->number;
  const OSErr error = movieVisualContextRecalc(movie);
  if (!isGone(movie) && state->binding && state->binding->number == number) binding->isPending = false;
  return error;
}

void movieVisualContextBeginDelayRecalc(Movie movie, bool isPending) {
  MovieVisualState* const state = isMovie(movie) ? visualsOf(movie) : nullptr;
  if (!state) return;
  state->delayed.push_back(state->binding ? state->binding->number : 0);
  if (!state->binding) return;
  state->binding->isPending |= isPending;
  ++state->binding->delays;
}

// A binding that came in between has not been delayed by this bracket.
void movieVisualContextEndDelayRecalc(Movie movie) {
  MovieVisualState* const state = isMovie(movie) ? visualsOf(movie) : nullptr;
  if (!state || state->delayed.empty()) return;
  const std::uint32_t delayed = state->delayed.back();
  state->delayed.pop_back();
  if (state->binding && state->binding->number == delayed) endDelay(movie);
}

void movieVisualContextBeginSpatialChanges(Movie movie) { movieVisualContextBeginDelayRecalc(movie, true); }

OSErr movieVisualContextEndSpatialChanges(Movie movie) {
  movieVisualContextEndDelayRecalc(movie);
  if (!isMovie(movie) || !visualsOf(movie) || activeBinding(movie)) return noErr;
  visualsOf(movie)->needsBackground = true;
  movieVisualContextMovieBoxBackgroundRecalcRedraw(movie);
  return noErr;
}

// --- What others tell and ask

void movieVisualContextDisplayBoundsRgnChanged(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  RgnHandle bounds = (*movie)->space.displayBoundsRgn;
  if (!state || AreRegionsEqual_priv(state->displayBounds.get(), bounds)) return;
  state->displayBounds.reset(CloneRgn_priv(bounds));
  state->needsBackground = true;
}

void movieVisualContextMovieUserDataChanged(Movie movie) {
  if (isMovie(movie) && visualsOf(movie)) visualsOf(movie)->userDataChanged = true;
}

namespace {

MRTypeRef timeOfLastPicture(Movie movie) {
  return attribute(visualsOf(movie)->context, kKMVisualContextLastImageBufferMovieTimeKey, MRDataGetTypeID());
}

// Whether the movie has come nearer to the picture since its last pass. Otherwise it goes round in a loop.
bool isAhead(Movie movie, const TimeRecord& picture) {
  const auto seconds = [](const TimeRecord& time) {
    return time.scale > 0 ? static_cast<double>(time.value) / time.scale : 0;
  };
  TimeRecord time{};
  GetMovieTime_priv(movie, &time);
  const double now = seconds(time), before = seconds(visualsOf(movie)->lastTime);
  return (seconds(picture) - now) * (now - before) >= 0;
}

}  // namespace

void movieVisualContextTimeChanged(Movie movie) {
  if (!activeBinding(movie) || !visualsOf(movie)->context) return;
  GetMovieTime_priv(movie, &visualsOf(movie)->lastTime);
  visualsOf(movie)->pictureBeforeJump = Owned<MRTypeRef>::retained(timeOfLastPicture(movie));
}

OSErr movieVisualContextGetLastMovieTime(Movie movie, TimeRecord* time) {
  constexpr OSErr nobodyKnows = -1;
  if (!activeBinding(movie) || !visualsOf(movie)->context) return nobodyKnows;
  MRTypeRef last = nullptr;
  const OSErr error = KMVisualContextGetAttribute(visualsOf(movie)->context,
                                                  kKMVisualContextLastImageBufferMovieTimeKey, &last);
  if (error != noErr) return error;
  if (!last || MRGetTypeID(last) != MRDataGetTypeID() || last == visualsOf(movie)->pictureBeforeJump) {
    return nobodyKnows;
  }
  const auto data = static_cast<MRDataRef>(last);
  if (MRDataGetLength(data) < static_cast<MRIndex>(sizeof *time)) return nobodyKnows;
  std::memcpy(time, MRDataGetBytes(data), sizeof *time);
  return isAhead(movie, *time) ? noErr : nobodyKnows;
}

// How the images of single tracks reach the compositor.
#include <algorithm>
#include <utility>

#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/time_bases.h"
#include "movie/coverage.h"
#include "movie/edits.h"
#include "movie/layers.h"
#include "movie/movie_time.h"
#include "movie/time_base.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "output/visual_context.h"
#include "output/visuals/state.h"

namespace {

// Play hints of pictures that consist of two fields.
constexpr std::uint32_t showsOneField = 0x100000, mixesFields = 0x4000000;

// The type of the value fixes the size that is handed over, hence the explicit types at the calls,
// such as std::int32_t for the layer. The result is dropped, so a property that the compositor
// refuses stops nothing.
template <typename Value>
void setOnPort(ComponentInstance compositor, KMVisualContext port, OSType property, const Value& value) {
  KMVUPortSetProperty(compositor, port, 'vcom', property, sizeof value, &value);
}

ComponentInstance handlerOf(Track track) { return (*(*track)->media)->handler; }

// A handler that can't tell its mode is treated as having mode 0.
void tellTransfer(ComponentInstance compositor, const TrackVisuals& visuals, ComponentInstance handler) {
  std::int32_t mode = 0;
  RGBColor color{};
  if (MediaGetGraphicsMode(handler, &mode, &color) != noErr) mode = 0;
  setOnPort(compositor, visuals.compositorPort, 'vxfr', TrackTransfer{mode, color});
}

// Shared by adding and removing in watch, so that both act on the same pairs.
constexpr std::pair<OSType, OSType> watchedProperties[] = {{'imag', 'oclr'}, {'imag', 'tmod'}};

// Hears from a track's media handler that the track mixes otherwise.
void mvcTrackPropertyListener(Word, OSType, OSType, Word refCon) {
  // The track itself was registered as refCon. The notice may come when it is no longer valid,
  // shown or bound, so each of these is tested before the compositor is told.
  const auto track = refCon.to<Track>();
  if (!isTrack(track) || !(*track)->media) return;
  const MovieVisualState* const state = visualsOf((*track)->movie);
  const TrackVisuals* const visuals = state ? state->visualsOf(track) : nullptr;
  if (!visuals || !state->binding) return;
  tellTransfer(state->binding->compositor, *visuals, handlerOf(track));
}

void watch(Track track, bool isWatched) {
  const auto call = isWatched ? KMAddComponentPropertyListener : KMRemoveComponentPropertyListener;
  // Removal names the same listener and the same track as the registration did, so that it finds
  // it.
  const KMComponentPropertyListenerUPP listener = mvcTrackPropertyListener;
  for (const auto& [propertyClass, property] : watchedProperties) {
    call(handlerOf(track), propertyClass, property, listener, track);
  }
}

// A caption shows what it is told to, others what their edits say.
bool isSeen(Track track) {
  bool isDisplayed = false;
  if ((*(*track)->media)->mediaType == 'clcp' &&
      KMGetTrackProperty_priv(track, 'clcp', 'disp', sizeof isDisplayed, &isDisplayed, nullptr) == noErr) {
    return isDisplayed;
  }
  return activeStateOf(track).inActiveEdit;
}

void describe(ComponentInstance compositor, Track track, TrackVisuals* visuals) {
  // Must come first, since the matrix sent below is read from displayMatrix.
  refreshDisplayMatrix(track);
  const TrackType& record = **track;
  const KMVisualContext port = visuals->compositorPort;
  setOnPort(compositor, port, 'vtid', record.trackID);
  setOnPort(compositor, port, 'vmtx', MatrixRecord{record.space.displayMatrix});
  setOnPort(compositor, port, 'vwid', Fixed{record.width});
  setOnPort(compositor, port, 'vhit', Fixed{record.height});
  setOnPort(compositor, port, 'vlay', std::int32_t{record.layer});
  tellTransfer(compositor, *visuals, handlerOf(track));
  // The mask is made afresh from the present clip and matte at each call. With neither, the port
  // is given a null mask.
  visuals->matte.reset();
  if ((*track)->space.clipRgn || (*track)->space.matte) {
    visuals->matte = newMask(FixRound((*track)->width), FixRound((*track)->height), (*track)->space.clipRgn,
                             (*track)->space.matte, {});
  }
  setOnPort(compositor, port, 'vmat', visuals->matte.get());
  // The host time 0 means that the activity holds from now on.
  setOnPort(compositor, port, 'vcia', TrackActivity{0, isSeen(track)});
}

// The unit that puts the two fields of an image together, before the compositor.
OSErr openFieldUnit(TrackVisuals* visuals) {
  // Needs the compositor's port, which showTrack creates beforehand. The unit is stored only after
  // its output and input are both connected, so a failed attempt is made again at the next call.
  if (visuals->fieldUnit) return noErr;
  OwnedInstance unit;
  OSErr error = openUnit('dint', &unit);
  if (error == noErr)
    error = static_cast<OSErr>(KMVUSetOutputVisualContext(unit, visuals->compositorPort.get()));
  if (error == noErr) {
    error = static_cast<OSErr>(KMVUCreateInputVisualContext(unit, visuals->fieldInput.out()));
  }
  if (error == noErr) visuals->fieldUnit = std::move(unit);
  return error;
}

void chooseFields(const TrackVisuals& visuals, std::uint32_t playHints) {
  // Blending needs mixesFields alone. 0x4000000 enables the unit and blends, 0x100000 or both bits
  // together (0x4100000) enable it without blending, and neither bit turns it off.
  const std::uint32_t hints = playHints & (showsOneField | mixesFields);
  setUnitProperty(visuals.fieldUnit, 'dint', 'enbl', hints != 0);
  setUnitProperty(visuals.fieldUnit, 'dint', 'blnd', hints == mixesFields);
}

// The handler gives its images to a context, or draws into a world whose copies go there.
OSErr leadImages(MovieVisualState* state, Track track, TrackVisuals* visuals) {
  ComponentInstance handler = handlerOf(track);
  if (visuals->takesContexts) {
    // With a context the handler draws into no world, so reports of drawing are taken back before
    // the context is offered.
    if (visuals->reportsDrawing) MediaSetDidDrawCallback(handler, nullptr, nullptr);
    if (!state->compositing.withoutMediaContexts &&
        MediaSetVisualContext(handler, visuals->fieldInput.get()) == noErr) {
      // Reached only if the handler has accepted the context. If it refuses, or compositing
      // forbids contexts for media, the way through a world below is taken.
      retire(state, std::move(visuals->queue));
      return noErr;
    }
  }
  if (visuals->reportsDrawing) {
    const MediaDidDrawCallback callback = [](Word info, Word track) {
      return trackMediaDidDraw(info, track.to<Track>());
    };
    MediaSetDidDrawCallback(handler, callback, track);
  }
  // Takes back any context from an earlier call before the handler gets a world.
  if (visuals->takesContexts) MediaSetVisualContext(handler, nullptr);
  if (const OSErr error = trackVisualContextUpdateOffscreen(track, visuals)) return error;
  MediaSetForceSrcCopyTransferMode(handler, true);
  // Closes the path: the handler draws into the world, the queue sends copies to fieldInput, and
  // the field unit passes them to the compositor's port.
  return static_cast<OSErr>(KMVUSetOutputVisualContext(visuals->queue, visuals->fieldInput.get()));
}

bool playsAt(Track track, TimeValue time) {
  // The end of the movie lies just behind its last edit, so nothing would play there. With a
  // duration of 600, the time 600 is looked up as 599 and the last picture stays. Time 0 is left
  // alone, which keeps an empty movie from asking for -1.
  if (time != 0 && time == (*(*track)->movie)->duration) --time;
  return TrackTimeToMediaTime_priv(time, track) >= 0;
}

// When the movie comes to a time, by the host's clock; 0: now.
std::uint64_t hostTimeAt(Movie movie, TimeValue time) {
  if (time == 0) return 0;
  TimeBase base = (*movie)->timeBase;
  const double rate = GetTimeBaseEffectiveRate_priv(base) / 65536.0;
  // A movie that stands still never reaches another time, and the rate is a divisor below.
  if (rate == 0) return 0;
  TimeRecord now{};
  GetTimeBaseTime_priv(base, 0, &now);
  // With a time of 1200 at scale 600, a time base at 0.5 seconds and a rate of 2.0, this is (2.0 -
  // 0.5) / 2.0 = 0.75 seconds. Backwards, difference and rate are both negative for a time still
  // to come, so the wait is positive again.
  const double seconds = (static_cast<double>(time) / (*movie)->timeScale -
                          static_cast<double>(now.value) / std::max(now.scale, 1)) /
                         rate;
  // Times already past give no wait, and the upper limit keeps the product small enough for the
  // conversion to an integer.
  const double wait = std::clamp(seconds, 0.0, 1e6) * VIGetHostClockFrequency();
  return VIGetCurrentHostTime() + static_cast<std::uint64_t>(wait);
}

}  // namespace

// Needs a binding with a compositor. It may be called again for a track already shown: entry, port
// and field unit are kept, while description, field settings and the way of the images are
// renewed. After an error the entry stays, so a later call goes on from there and hideTrack can
// clear it away.
OSErr showTrack(Movie movie, Track track) {
  MovieVisualState* const state = visualsOf(movie);
  ComponentInstance handler = handlerOf(track), compositor = state->binding->compositor;
  TrackVisuals* known = state->visualsOf(track);
  if (!known) {
    known = state->tracks.emplace(track, std::make_unique<TrackVisuals>()).first->second.get();
    // Only for a new entry, so that one registration stands against the one removal in hideTrack.
    watch(track, true);
    // From now on the handler hears from here where it draws, and how.
    (*track)->coverage.mediaCallsSuspended = 1;
    coverageChanged(movie);
  }
  TrackVisuals& visuals = *known;
  if (!visuals.compositorPort) {
    const auto error =
        static_cast<OSErr>(KMVUCreateInputVisualContext(compositor, visuals.compositorPort.out()));
    if (error != noErr) return error;
  }
  describe(compositor, track, &visuals);
  if (const OSErr error = openFieldUnit(&visuals)) return error;
  chooseFields(visuals, (*(*track)->media)->playHints);
  // Both answers must be there before leadImages, which chooses by them. hideTrack later uses them
  // to undo only what the handler knows.
  visuals.reportsDrawing = CallComponentCanDo(handler, MediaSetDidDrawCallbackSelector);
  visuals.takesContexts = CallComponentCanDo(handler, MediaSetVisualContextSelector);
  (*track)->coverage.drawsDirectly = true;
  return leadImages(state, track, &visuals);
}

void hideTrack(Movie movie, Track track) {
  MovieVisualState* const state = visualsOf(movie);
  // A track that mixes with others is drawn again with all of them.
  (*track)->coverage.redrawPending = (*movie)->coverage.fullRedraw = true;
  const auto found = state->tracks.find(track);
  if (found == state->tracks.end()) return;
  // Taken out of the map before the handler is called, so a callback or listener that comes in
  // meanwhile finds no visuals and returns.
  const std::unique_ptr<TrackVisuals> visuals = std::move(found->second);
  state->tracks.erase(found);
  (*track)->coverage.mediaCallsSuspended = 0;
  (*track)->space.matrixChangePending = true;
  coverageChanged(movie);

  // The track may have lost its media; then there is no handler to reset, but the units still have
  // to go.
  ComponentInstance handler = (*track)->media ? handlerOf(track) : nullptr;
  if (handler) {
    if (visuals->takesContexts) MediaSetVisualContext(handler, nullptr);
    MediaSetForceSrcCopyTransferMode(handler, false);
    if (visuals->reportsDrawing) MediaSetDidDrawCallback(handler, nullptr, nullptr);
    if (visuals->queue) MediaSetMatteReference(handler, (*track)->space.matte);
    watch(track, false);
  }
  // Taken down from the handler's side towards the compositor: queue, input, field unit and port
  // last. retire keeps the units to the end of a pass that may still need them.
  retire(state, std::move(visuals->queue));
  visuals->fieldInput.reset();
  retire(state, std::move(visuals->fieldUnit));
  // The compositor must be told while it still exists; without one, only the reference to the port
  // is dropped.
  if (visuals->compositorPort && state->binding && state->binding->compositor) {
    KMVUReleaseInputVisualContext(state->binding->compositor, visuals->compositorPort.get());
  }
  if (handler) SetTrackGWorld_priv(track, nullptr, nullptr, nullptr, nullptr);
}

// Goes by the movie's own list, since hideTrack erases from the map. Tracks that weren't shown are
// marked for redrawing too.
void hideAllTracks(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) hideTrack(movie, (*movie)->tracks[i]);
}

void trackVisualContextRelease(Track track) {
  Movie movie = (*track)->movie;
  MovieVisualState* const state = isMovie(movie) ? visualsOf(movie) : nullptr;
  if (!state) return;
  if (state->tracks.count(track) != 0) {
    // Holds back the rebuilding of the chain until the track is hidden.
    movieVisualContextBeginDelayRecalc(movie, false);
    hideTrack(movie, track);
    movieVisualContextEndDelayRecalc(movie);
    // Ending the delay may lead to foreign code that disposes of the movie, and the state with it,
    // so the state is touched below only if the movie is still there.
    if (!isMovie(movie)) return;
  }
  state->activeStates.erase(track);
}

// Needs a movie with visual state. A track asked for the first time gets its activity from the
// movie's current time. The reference stays good while other tracks come and go, until this
// track's entry is erased.
TrackActiveState& activeStateOf(Track track) {
  MovieVisualState* const state = visualsOf((*track)->movie);
  const auto [place, isNew] = state->activeStates.try_emplace(track);
  if (isNew) place->second.inActiveEdit = playsAt(track, GetMovieTime_priv((*track)->movie, nullptr));
  return place->second;
}

void trackVisualContextUpdateActiveState(Track track, Fixed rate, TimeValue time) {
  Movie movie = (*track)->movie;
  MovieVisualState* const state = visualsOf(movie);
  if (!state) return;
  TrackActiveState& active = activeStateOf(track);
  // Backwards, the picture to come lies before the given time: at 600 the edit that holds 599
  // counts. This must be set before isSeen is asked below.
  active.inActiveEdit = playsAt(track, rate < 0 && time > 0 ? time - 1 : time);
  const TrackVisuals* const visuals = state->visualsOf(track);
  if (!visuals || !activeBinding(movie)) return;
  setOnPort(state->binding->compositor, visuals->compositorPort, 'vcia',
            TrackActivity{hostTimeAt(movie, time), isSeen(track)});
  // Makes the next movieVisualContextPostRender announce a new image, even if no track has drawn.
  state->hasNewLayout = true;
}

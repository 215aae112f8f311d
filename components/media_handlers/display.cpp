#include "display.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "handler.h"
#include "host/fixed.h"
#include "host/grevel/transfer.h"
#include "host/pixel_formats.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/coverage.h"
#include "kinemo/error_numbers.h"
#include "kinemo/idle_managers.h"
#include "kinemo/layers.h"
#include "kinemo/matrices.h"
#include "kinemo/media.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/own_plug_ins/shown_moments.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "kinemo/time_bases.h"
#include "kinemo/tracks.h"
#include "missing_decoder.h"
#include "played_data.h"
#include "render.h"
#include "shared/whole_call.h"

void Display::lookAgain() {
  ++changes;
  if (idleManager) KMIdleManagerSetNextIdleTimeNow(idleManager);
}

void Display::lookSoon() const {
  const TimeScale timesASecond = isDecoding ? 1000 : 20;
  if (idleManager) KMIdleManagerSetNextIdleTimeDelta(idleManager, 1, timesASecond);
}

bool Display::isHidden() const {
  if (!port || output.context()) return false;
  const OwnedRgn seen(NewRgn());
  if (!seen) return false;
  GetPortVisRgn(port, seen.get());
  return EmptyRgn(seen.get());
}

ShownSample shownSampleAt(MediaHandler* handler, TimeValue time, Playable where) {
  const Track track = handler->display.track;
  ShownSample shown;
  const bool isEverywhere = where == Playable::everywhere;
  PlayedEdit edit{};
  TimeValue64 mediaTime = -1;
  if (!isEverywhere) {
    mediaTime = TrackTimeToMediaDisplayTime(time, track);
  } else if (KMGetPlayedEdit(track, time, &edit)) {
    mediaTime = KMGetPlayedMediaTime(&edit, time);
  }

  STSampleInfo info{};
  TimeValue64 appears = 0, stays = 0;
  MediaStretch stretch{};
  if (mediaTime >= 0 && handler->samples().findShown(mediaTime, &info, &appears, &stays) == noErr) {
    shown.number = info.sampleNum;
    shown.passed = mediaTime - appears;
    stretch = {appears, appears + stays};
  } else {  // before the first sample, or behind the last one
    const TimeValue64 first = handler->samples().displayStart();
    stretch = mediaTime < first ? MediaStretch{INT64_MIN, first} : MediaStretch{first, INT64_MAX};
  }
  ShownMoments moments{};
  KMGetShownMoments(track, time, &stretch, isEverywhere ? 1 : 0, &moments);
  shown.start = moments.first;
  shown.end = moments.end;
  return shown;
}

namespace {

// Whether what lies behind the track is seen through it.
bool mixes(const MediaHandler& handler) {
  return (handler.graphicsMode & ~ditherMode) != copyMode || handler.display.matte.isSet();
}

bool hasCodec(const MediaHandler& handler) { return handler.kind->type == 'vide'; }
bool moves(const MediaHandler& handler) { return handler.kind->moves && handler.kind->moves(handler); }

// How long the picture stays, in the movie's time scale. A part of a movie may end, or begin again, before it.
TimeValue64 timeLeft(const Display& display, const ShownSample& shown, TimeValue time) {
  const TimeBase base = GetMovieTimeBase(GetTrackMovie(display.track));
  TimeRecord end{};
  if (display.rate > 0) {
    GetTimeBaseStopTime(base, display.movieScale, &end);
    return std::min<TimeValue64>(shown.end, end.value) - time;
  }
  GetTimeBaseStartTime(base, display.movieScale, &end);
  return time - std::max<TimeValue64>(shown.start, end.value) + 1;
}

bool standsStill(const Display& display) {
  return display.rate == 0 || IsMovieDone(GetTrackMovie(display.track));
}

// In a film that plays.
double secondsUntil(const Display& display, TimeValue64 moment, TimeValue time) {
  return static_cast<double>(moment - time) * 65536 /
         (static_cast<double>(display.movieScale) * display.rate);
}

// Others cover all of the track.
bool isBehindOthers(const Display& display) {
  return display.clip && EmptyRgn(display.clip.get()) && !display.output.context();
}

// The moment that follows, which is the beginning at the end of a loop.
TimeValue64 behind(const Display& display, TimeValue64 moment) {
  const TimeBase base = GetMovieTimeBase(GetTrackMovie(display.track));
  TimeRecord start{}, stop{};
  GetTimeBaseStartTime(base, display.movieScale, &start);
  GetTimeBaseStopTime(base, display.movieScale, &stop);
  return GetTimeBaseFlags(base) & timeBaseLoops && moment >= stop.value ? start.value : moment;
}

// The first sample behind one, up to another, that needs a codec of its own, as in clips of two sizes. 0: there is none.
std::int64_t firstOfOtherKind(MediaHandler* handler, std::int64_t sample, std::int64_t last) {
  Run run;
  if (sample == 0 || handler->samples().find(sample, &run) != noErr) return 0;
  std::int32_t known = run.entry.descriptionID;
  OwnedHandle description, other;
  for (std::int64_t next = sample + run.samplesLeft(); next <= last; next += run.samplesLeft()) {
    if (handler->samples().find(next, &run) != noErr) return 0;
    if (std::exchange(known, run.entry.descriptionID) == run.entry.descriptionID) continue;
    if (copySampleDescription(handler, sample, description.out()) != noErr ||
        copySampleDescription(handler, next, other.out()) != noErr)
      return 0;
    if (!describeSameImages(description, other)) return next;
  }
  return 0;
}

// Another clip that the track comes to within a second, which can be its first one again.
NextClip nextClip(MediaHandler* handler, const ShownSample& shown, TimeValue time) {
  const Display& display = handler->display;
  if (display.rate <= 0 || display.isHidden()) return {};
  const bool rests = shown.number == display.restsWith;
  TimeValue64 end = shown.end;
  PlayedEdit edit{};
  if (!rests && KMGetPlayedEdit(display.track, time, &edit)) end = edit.end;
  const auto sampleAt = [&](TimeValue64 moment) {
    return shownSampleAt(handler, static_cast<TimeValue>(moment)).number;
  };
  const TimeValue64 second = TimeValue64{display.movieScale} * display.rate / 65536;
  const std::int64_t last = sampleAt(std::min(end, time + second) - 1);
  // Clips that lie side by side in the media are played as one.
  if (const std::int64_t other = firstOfOtherKind(handler, shown.number, last)) return {other - 1, other};
  if (secondsUntil(display, end, time) > 1) return {};
  const std::int64_t next = sampleAt(behind(display, end));
  constexpr std::int64_t fewFrames = 8;  // which are stored in another order, or were cut out
  const bool goesOn =
      !rests && std::abs(next - last) <= fewFrames && firstOfOtherKind(handler, last, next) == 0;
  return goesOn ? NextClip{} : NextClip{last, next};
}

// A codec needs much memory, and other clips want its processors. It ends where the track shows nothing, or one picture for
// long, as the black behind other clips is, and begins again a second before the next clip is seen.
void serveCodec(MediaHandler* handler, const ShownSample& shown, TimeValue time) {
  Display& display = handler->display;
  const bool isThere = shown.number == display.sample && !display.isDecoding;
  if (shown.number == 0 || (display.rate > 0 && secondsUntil(display, shown.end, time) > 2 &&
                            (isThere || isBehindOthers(display)))) {
    handler->decoder.endUpcoming();
    display.restsWith = shown.number;
  } else if (shown.number != display.restsWith) {
    display.restsWith = -1;
  }
  display.nextClipComes = handler->decoder.comeTo(shown.number, nextClip(handler, shown, time));
}

// When the picture changes, unless something else happens.
void waitForChange(const MediaHandler& handler, const ShownSample& shown, TimeValue time) {
  const Display& display = handler.display;
  if (!display.idleManager) return;
  if (handler.preroll.isWaiting()) return display.lookSoon();
  if (standsStill(display)) {
    // The file may still be copied, or become the film's again, and others may give memory back.
    if (display.hasGap || display.error == eofErr || display.error == unresolvedDataRef ||
        display.error == memFullErr) {
      KMIdleManagerSetNextIdleTimeDelta(display.idleManager, 1, 1);
    } else {
      KMIdleManagerSetNextIdleTimeNever(display.idleManager);
    }
    return;
  }
  if (moves(handler) && shown.end != INT64_MAX) {
    constexpr TimeScale framesASecond = 60;
    KMIdleManagerSetNextIdleTimeDelta(display.idleManager, 1, framesASecond);
    return;
  }
  double wait = static_cast<double>(std::max<TimeValue64>(timeLeft(display, shown, time), 1)) * 65536 /
                std::abs(static_cast<double>(display.rate));
  const double second = display.movieScale;
  if (display.nextClipComes) {
    wait = std::min(wait, second / 20);
  } else if (hasCodec(handler) && wait > second) {  // when that may begin
    wait -= second;
  }
  constexpr double longest = INT32_MAX;
  KMIdleManagerSetNextIdleTimeDelta(display.idleManager, static_cast<TimeValue>(std::min(wait, longest)),
                                    display.movieScale);
}

// Ports of video, and of more than 8 bits for a colour, have values that are lost on the way through 32 bits.
// Only mixing and turning must go that way.
OSType formatOfPictures(const MediaHandler& handler) {
  const Display& display = handler.display;
  // Whoever takes the pictures out of a context puts them together and converts them.
  if (display.output.context()) return display.output.wantsDeepColors() ? OSType{'b64a'} : OSType{32};
  const Placement place{
      display.port, nullptr, display.matrix, nullptr, static_cast<std::int16_t>(handler.graphicsMode), {}};
  if (display.matte.isSet() || !isOnlyPlaced(place)) return 32;
  const bool isScaled = GetMatrixType(&display.matrix) > translateMatrixType;
  const PixMapHandle pixels = GetPortPixMap(display.port);
  if (!pixels) return 32;
  const PixelFormat* const format = findPixelFormat((*pixels)->pixelFormat.to<OSType>());
  const bool isVideo = format && format->kind == PixelKind::video;
  if (!isVideo && !(format && format->isDeep())) return 32;
  // What is scaled smoothly has a byte for each value.
  if (isScaled) return isVideo ? OSType{'v408'} : OSType{32};
  return format->code;
}

void chooseFormat(MediaHandler* handler) {
  Display& display = handler->display;
  const OSType format = formatOfPictures(*handler);
  if (std::exchange(display.format, format) == format) return;
  handler->decoder.forget();
  display.picture.clear();
  display.renderAgain();
}

DrawingPlace placeIn(const Display& display, CGrafPtr port, GDHandle device) {
  return {port, device, display.matrix, display.clip.get()};
}

// A file that is still copied may have a picture by now that was behind its end, there may be memory for one that has
// to be drawn again, and its decompressor may have been installed.
bool mayHaveCome(MediaHandler* handler, const ShownSample& shown, bool mustDraw) {
  Display& display = handler->display;
  if (display.hasGap && shown.number != 0) lookForDataOf(handler, shown.number);
  const int times = handler->data().timesGrown();
  const bool hasGrown = std::exchange(display.timesGrown, times) != times;
  if (display.mayHaveCodecNow()) {
    handler->decoder.forget();
    return true;
  }
  return (hasGrown && (display.error != noErr || display.hasGap)) ||
         ((mustDraw || standsStill(display)) && display.error == memFullErr);
}

Rect boundsOf(Track track) {
  Fixed width = 0, height = 0;
  GetTrackDimensions(track, &width, &height);
  return {0, 0, FixRound(height), FixRound(width)};
}

// So many the place of a picture of that size has, across and down.
Rect pixelsSeen(const Display& display, const Rect& picture) {
  const Rect track = boundsOf(display.track);
  MatrixRecord matrix;
  RectMatrix(&matrix, &picture, &track);
  ConcatMatrix(&display.matrix, &matrix);
  return sizeInPort(display.port, matrix, picture);
}

// Brings the picture of a sample to where the track is.
bool draw(MediaHandler* handler, const Picture& sample, const DrawingPlace& where) {
  Display& display = handler->display;
  // Whoever heard meanwhile that the movie wants a turn may have closed the world.
  if (!sample.world() || !GetPortPixMap(where.port)) return false;
  Placement place{
      where.port,
      where.device,
      identityMatrix,
      where.clip,
      display.isMixedByMovie ? std::int16_t{copyMode} : static_cast<std::int16_t>(handler->graphicsMode),
      handler->opColor};
  const Rect picture = sample.bounds();
  const Rect track = boundsOf(display.track);
  if (EmptyRect(&track)) return true;  // texts have a pixel all the same
  if (sample.part) {
    place.matrix = *sample.part;
  } else {
    RectMatrix(&place.matrix, &picture, &track);
  }
  if (sample.isCutOut) place.mode = alphaOnBlackMode;
  ConcatMatrix(&where.matrix, &place.matrix);
  place.matte = display.matte.ofTrack(track.right, track.bottom);
  if (display.matte.isSet() && !place.matte) return false;
  return sample.draw(place) == noErr;
}

// The way to a picture begins with its edit, or where somebody sent the movie: what lies before that would race past.
TimeValue64 firstOnTheWay(MediaHandler* handler, TimeValue time) {
  const Display& display = handler->display;
  PlayedEdit edit{};
  if (!KMGetPlayedEdit(display.track, time, &edit)) return INT64_MIN;
  if (edit.rate < 0) return INT64_MAX;
  // Who sent it to its end sees the last picture, a moment before.
  if (display.sentTo <= edit.start || display.sentTo > time + 1) return edit.mediaStart;
  const TimeValue64 sentTo = KMGetPlayedMediaTime(&edit, std::min<TimeValue64>(display.sentTo, time));
  TimeValue64 appears = 0;
  STSampleInfo info{};
  return handler->samples().findShown(sentTo, &info, &appears, nullptr) == noErr ? appears : sentTo;
}

// Makes the picture of a sample. False while its data is on its way, it is still being decoded, or nobody can
// see it: then the last one stays.
bool takeSample(MediaHandler* handler, ShownSample shown, TimeValue time, bool callerComesAgain) {
  Display& display = handler->display;
  shown.waits = false;
  if (display.rate > 0) shown.shownSince = firstOnTheWay(handler, time);
  // Backwards each picture needs most of those before, and a new one would always be wanted before it is
  // there.
  shown.canComeLater =
      display.rate > 0 || (display.rate == 0 && callerComesAgain &&
                           !(hasCodec(*handler) && handler->decoder.beginsWith(shown.number)));
  // The next picture mostly has the size of this one, and takes over its memory.
  const OSErr error =
      shown.number == 0 ? OSErr{noErr} : handler->kind->render(handler, shown, &display.picture);
  if (error == dataStillArriving) return false;
  display.sample = display.isDecoding ? handler->decoder.latest() : shown.number;
  display.passed = shown.passed;
  display.error = error;
  if (error == noCodec) display.codecSeed = Display::codecSeedNow();
  if (shown.number == 0 || error != noErr) display.picture.clear();
  if (shown.number != 0 && (error == unresolvedDataRef || error == eofErr || display.hasGap) &&
      display.hasGap != lacksDataOf(handler, shown.number))
    TrackCompositingChanged(display.track);
  display.frames.frameIsShown();
  return true;
}

// The window may have grown since the picture was made, or another port be larger.
void sharpen(MediaHandler* handler) {
  Display& display = handler->display;
  if (handler->decoder.makeLargeEnough(&display.picture) == noErr ||
      (!standsStill(display) && display.sample != display.restsWith))
    return;
  handler->decoder.endUpcoming();
  display.sample = 0;
  display.lookAgain();
}

// Whether others cover all of a text. Its picture is made when it is seen: a film can have thousands of them.
bool isCovered(const MediaHandler& handler) {
  const Display& display = handler.display;
  return handler.kind->isMadeForItsPlace && !display.output.context() && display.clip &&
         EmptyRgn(display.clip.get());
}

// Nobody has seen what the track showed behind others, such as the black between two clips: it must not be seen on the way
// to the next picture either.
void forgetCovered(Display* display, TimeValue time) {
  const bool isCovered = display->clip && EmptyRgn(display->clip.get());
  if (!std::exchange(display->wasCovered, isCovered) || isCovered) return;
  display->picture.clear();
  display->sentTo = time;
}

OSErr task(MediaHandler* handler, std::uint32_t flags, std::uint32_t* did, TimeValue time,
           const TimeRecord*) {
  const auto held = handler->shared_from_this();
  store(did, 0);
  if (handler->preroll.finish()) return noErr;
  Display& display = handler->display;
  if (!handler->kind->render || !display.track) {
    if (display.idleManager) KMIdleManagerSetNextIdleTimeNever(display.idleManager);
    return noErr;
  }
  if (flags & movieTaskScreenLocked) return noErr;
  chooseFormat(handler);
  // At its end a movie still shows its last picture.
  const TimeValue shownTime = flags & mediaTaskAtEnd && time > 0 ? time - 1 : time;
  const ShownSample shown = shownSampleAt(handler, shownTime);
  if (hasCodec(*handler)) serveCodec(handler, shown, shownTime);
  if (isCovered(*handler)) {
    waitForChange(*handler, shown, time);
    return noErr;
  }
  if (mayHaveCome(handler, shown, display.isStale || flags & mediaTaskMustDraw)) display.sample = 0;
  const bool isOther = shown.number != display.sample || (shown.passed != display.passed && moves(*handler));
  const bool isNew = display.isStale || isOther;
  if (flags & mediaTaskPreflight) {
    if (isNew && shown.number != 0) store(did, mediaTaskNeedsDraw);
    return noErr;
  }
  if (!isNew && !(flags & mediaTaskMustDraw)) {
    waitForChange(*handler, shown, time);
    return noErr;
  }
  display.isDecoding = false;
  if (isOther) forgetCovered(&display, shownTime);
  if (isOther && shown.number == display.restsWith && shown.number != 0 && isBehindOthers(display)) {
    waitForChange(*handler, shown, time);
    return noErr;
  }
  const bool isToldAlready = display.error == noCodec && !display.isStale && !(flags & mediaTaskMustDraw);
  if (isOther && !takeSample(handler, shown, shownTime, flags & movieTaskGoesOnLater)) {
    display.lookSoon();
    if (display.isDecoding && !display.picture.world() && !display.wasCovered && !display.output.context()) {
      store(did, mediaTaskDecodesFirst);
      return noErr;
    }
    const bool mustDraw = display.isStale || flags & mediaTaskMustDraw;
    if (!mustDraw || display.output.context()) return noErr;
  } else if (display.isDecoding) {
    display.lookSoon();
  } else {
    waitForChange(*handler, shown, time);
  }
  display.isStale = false;
  sharpen(handler);
  // Whoever hears of the picture may dispose of the movie: nothing comes after that.
  if (display.output.context()) {
    store(did, mediaTaskDrew);
    // The first moment of the picture, which is its last one when the movie goes backwards.
    const TimeValue64 first =
        display.rate < 0 && shown.number != 0 ? std::max<TimeValue64>(shown.end - 1, time) : shown.start;
    const TimeRecord since{std::max<TimeValue64>(first, 0), display.movieScale,
                           GetMovieTimeBase(GetTrackMovie(display.track))};
    return display.output.show(display.picture, handler->graphicsMode < straightAlphaMode, since);
  }
  const DrawingPlace place = placeIn(display, display.port, display.device);
  if (const auto other = display.videoOutput.placeLike(place, GetTrackMovie(display.track)))
    draw(handler, display.picture, *other);
  if (display.error == noCodec && !isToldAlready)
    tellOfMissingDecoder(display.track, place.port, place.device, place.matrix, place.clip);
  if (!draw(handler, display.picture, place)) return noErr;
  store(did, mediaTaskDrew);
  return display.didDraw && !held->isClosed ? display.didDraw(nullptr, display.didDrawRefCon) : OSErr{noErr};
}

OSErr prerollVideo(MediaHandler* handler, TimeValue time, Fixed rate) {
  if (rate <= 0 || !handler->display.track || handler->display.isHidden()) return noErr;
  chooseFormat(handler);
  if (const std::int64_t sample = shownSampleAt(handler, time).number) handler->decoder.prepare(sample);
  return noErr;
}

// Shows a sample in the current port. What is on the screen stays as it is.
OSErr showSample(MediaHandler* handler, Word, TimeValue mediaTime, const TimeRecord* movieTime) {
  const auto held = handler->shared_from_this();
  if (!handler->kind->render || !handler->display.track) return noErr;
  const TimeValue64 now = movieTime->value;
  // The largest time stands for all that are too large for the call.
  const TimeValue64 time =
      mediaTime == INT32_MAX ? TrackTimeToMediaDisplayTime(now, handler->display.track) : mediaTime;
  STSampleInfo info{};
  TimeValue64 appears = 0;
  OSErr error = handler->samples().findShown(time, &info, &appears, nullptr);
  if (error != noErr) return error;
  Picture picture;
  chooseFormat(handler);
  error = handler->kind->render(handler, {info.sampleNum, now, now + 1, time - appears}, &picture);
  if (error == unresolvedDataRef) return noErr;  // a gap
  if (error != noErr) return error;
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  return draw(handler, picture, placeIn(handler->display, port, device)) ? OSErr{noErr} : memFullErr;
}

// --- What the movie tells

// Texts are drawn for the place where they are seen.
void placeChanged(MediaHandler* handler) {
  handler->kind->isMadeForItsPlace ? handler->display.renderAgain() : handler->display.drawAgain();
}

OSErr worldChanged(MediaHandler* handler, CGrafPtr port, GDHandle device) {
  handler->display.port = port;
  handler->display.device = device;
  placeChanged(handler);
  return noErr;
}

OSErr videoOutputChanged(MediaHandler* handler, ComponentInstance output) {
  handler->display.videoOutput.set(output);
  handler->display.drawAgain();
  return noErr;
}

OSErr matrixChanged(MediaHandler* handler, const MatrixRecord* matrix) {
  handler->display.matrix = *matrix;
  placeChanged(handler);
  return noErr;
}

OSErr clipChanged(MediaHandler* handler, RgnHandle region, bool* keepsRegion) {
  handler->display.clip.reset(region);
  store(keepsRegion, region != nullptr);
  handler->display.drawAgain();
  return noErr;
}

OSErr setMatte(MediaHandler* handler, PixMapHandle matte) {
  placeChanged(handler);
  return handler->display.matte.set(matte);
}

OSErr dimensionChanged(MediaHandler* handler, Fixed, Fixed) {
  handler->display.renderAgain();
  return noErr;
}

OSErr rateChanged(MediaHandler* handler, Fixed rate) {
  Display& display = handler->display;
  const bool turnsRound = (rate < 0) != (display.rate < 0);
  if (rate == 0 || display.rate == 0) display.frames.start();
  display.rate = rate;
  display.lookAgain();
  // Whoever has the picture hears of its time in this direction.
  if (turnsRound && display.output.context()) display.drawAgain();
  return noErr;
}

OSErr movieTimeScaleChanged(MediaHandler* handler, TimeScale scale) {
  handler->display.movieScale = scale;
  handler->display.lookAgain();
  return noErr;
}

OSErr setIdleManager(MediaHandler* handler, KMIdleManager manager) {
  handler->display.idleManager = manager;
  return noErr;
}

OSErr timeChanged(MediaHandler* handler) {
  Display& display = handler->display;
  if (display.track)
    display.sentTo = GetMovieTime(GetTrackMovie(display.track), nullptr);  // else it is being read
  display.lookAgain();
  return noErr;
}

// While its movie was inactive, or the track switched off, the time went on and nobody saw it.
OSErr enabled(MediaHandler* handler, bool) {
  handler->display.isStale = true;
  return timeChanged(handler);
}

ComponentResult lookAgain(ComponentCallBlock*, Word handler) {
  handler.to<MediaHandler*>()->display.lookAgain();
  return noErr;
}
ComponentResult drawAgain(ComponentCallBlock*, Word handler) {
  handler.to<MediaHandler*>()->display.drawAgain();
  return noErr;
}

OSErr isTrackOpaque(MediaHandler* handler, std::uint8_t* answer) {
  *answer = !mixes(*handler);
  return noErr;
}

OSErr setGraphicsMode(MediaHandler* handler, std::int32_t mode, const RGBColor* color) {
  const RGBColor opColor = color ? *color : handler->opColor;
  if (mode != handler->graphicsMode || opColor != handler->opColor) BumpMediaSeed(handler->media);
  handler->graphicsMode = mode;
  handler->opColor = opColor;
  if (handler->display.track) TrackCompositingChanged(handler->display.track);
  placeChanged(handler);
  return noErr;
}

// --- In a movie with a visual context

OSErr setVisualContext(MediaHandler* handler, KMVisualContext context) {
  const OSErr error = handler->display.output.connect(context);
  handler->display.drawAgain();
  return error;
}

OSErr getVisualContext(MediaHandler* handler, KMVisualContext* context) {
  *context = handler->display.output.context();
  return noErr;
}

OSErr setDidDrawCallback(MediaHandler* handler, MediaDidDrawCallback callback, Word refCon) {
  handler->display.didDraw = callback;
  handler->display.didDrawRefCon = refCon;
  return noErr;
}

OSErr setForceSrcCopy(MediaHandler* handler, bool isForced) {
  if (std::exchange(handler->display.isMixedByMovie, isForced) != isForced) placeChanged(handler);
  return noErr;
}

constexpr ComponentOperation videoOperationsOnly[] = {
    {MediaPreRollSelector, receiveCall<prerollVideo>},
    {MediaSetVisualContextSelector, receiveCall<setVisualContext>},
    {MediaGetVisualContextSelector, receiveWhole<getVisualContext>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getVideoPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getVideoProperty>},
};

constexpr ComponentOperation displayCalls[] = {
    {MediaSetDidDrawCallbackSelector, receiveCall<setDidDrawCallback>},
    {MediaSetForceSrcCopyTransferModeSelector, receiveCall<setForceSrcCopy>},
    {MediaMoviesTaskSelector, receiveCall<task>},
    {MediaShowSampleSelector, receiveWhole<showSample>},
    {MediaUpdateMovieSelector, drawAgain},
    {MediaEnableSelector, receiveHeld<enabled>},
    {MediaTimeChangedSelector, receiveCall<timeChanged>},
    {MediaRateChangedSelector, receiveCall<rateChanged>},
    {MediaDimensionChangedSelector, receiveCall<dimensionChanged>},
    {MediaClipChangedSelector, receiveCall<clipChanged>},
    {MediaSetMatteReferenceSelector, receiveCall<setMatte>},
    {MediaMatrixChangedSelector, receiveWhole<matrixChanged>},
    {MediaGWorldChangedSelector, receiveCall<worldChanged>},
    {MediaVideoOutputChangedSelector, receiveCall<videoOutputChanged>},
    {MediaTrackEditedAtTimeSelector, lookAgain},
    {MediaMovieTimeScaleChangedSelector, receiveCall<movieTimeScaleChanged>},
    {MediaSetActiveSegmentSelector, lookAgain},
    {MediaIsTrackOpaqueSelector, receiveWhole<isTrackOpaque>},
    {MediaSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MediaSetGraphicsModeSelector, receiveHeld<setGraphicsMode>},
};

}  // namespace

Rect neededSize(MediaHandler* handler, const Rect& whole) {
  Display& display = handler->display;
  const std::int16_t mode = handler->graphicsMode & ~ditherMode;
  // Whoever takes the pictures, a part of them or their colours, or shows them elsewhere too, gets them as they are.
  const bool isOnlyHere = !display.output.context() && !handler->showsCleanAperture && display.port &&
                          !display.matte.isSet() && !display.videoOutput.isSet() &&
                          (mode == copyMode || mode == blendMode);
  if (!isOnlyHere || EmptyRect(&whole)) return whole;
  const Rect seen = pixelsSeen(display, whole);
  return {0, 0, std::clamp(seen.bottom, std::int16_t{1}, whole.bottom),
          std::clamp(seen.right, std::int16_t{1}, whole.right)};
}

constinit const Operations displayOperations = displayCalls;
constinit const Operations videoOperations = videoOperationsOnly;

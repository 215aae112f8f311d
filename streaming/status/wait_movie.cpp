/*
 * Loads a small looping movie from a handle that all instances share, fits it into the area the
 * media parameters describe, and gives it time to play. Most setters store a value and set
 * isDirty_; updateSettings passes the values on when the movie is next started, served or
 * invalidated. mustLoad_ and mustStart_ record what was asked for, apart from what movie_ and
 * isStarted_ say is so, which lets the movie come back after a change of visual context or when
 * instant-on ends. A loaded movie holds one use of the shared data until it is unloaded or found
 * to be gone.
 */
#include "streaming/status/wait_movie.h"

#include <algorithm>
#include <utility>

#include "foundation/movies_error.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/mutex.h"
#include "kinemo/matrices.h"
#include "kinemo/movie_creation.h"
#include "kinemo/status_handlers.h"
#include "kinemo/time_bases.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/movie.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "movie/play_hints.h"
#include "movie/tasking.h"
#include "movie/time_base.h"
#include "movie/valid.h"
#include "moviefile/open/from_properties.h"
#include "output/movie_sound.h"
#include "output/visual_context.h"
#include "streaming/presentations/media_parameters.h"

namespace {

constexpr std::uint32_t flushesVideo = 0x400000, usualHints = 0x11000;
constexpr int lowest = 41;  // areas that are lower have no room for it

// The movie's bytes, which all wait movies share, on whatever threads they are.
constinit Mutex sharing;
Handle sharedData GUARDED_BY(sharing) = nullptr;
int sharedUses GUARDED_BY(sharing) = 0;

// Counts a use only when there is data, so a null answer needs no release. Every other answer must
// be matched by one releaseSharedData.
Handle useSharedData() {
  constexpr std::int16_t waitMovie = -18235;
  const Lock lock(sharing);
  if (!sharedData) sharedData = KMGetDorvikResource_priv('MooV', waitMovie, 0, nullptr);
  if (sharedData) ++sharedUses;
  return sharedData;
}
void releaseSharedData() {
  const Lock lock(sharing);
  // The last user disposes of the bytes. The null left behind makes the next use load the resource
  // again.
  if (--sharedUses == 0) QRMemDisposeHandle(std::exchange(sharedData, nullptr));
}

}  // namespace

Rect destinationOf(const KMSMediaParams& settings) {
  // Rounds to the nearest whole pixel: 160.5, or 0x00A08000, becomes 161. The sum is made in 64
  // bits so that a large length can't overflow, and the result is held between 0 and INT16_MAX.
  const auto rounded = [](Fixed length) {
    return static_cast<std::int16_t>(
        std::clamp((std::int64_t{length} + 0x8000) >> 16, std::int64_t{0}, std::int64_t{INT16_MAX}));
  };
  Rect area{0, 0, rounded(settings.height), rounded(settings.width)};
  TransformRect(&settings.matrix, &area, nullptr);
  return area;
}

WaitMovie::WaitMovie() { dropError("they are there", KMSInitializeMediaParams(&settings_)); }

WaitMovie::~WaitMovie() {
  unloadMovie();
  KMSDisposeMediaParams(&settings_);
  KMVisualContextRelease(visualContext_);
}

// --- Loading

OSErr WaitMovie::loadFromGlobalHandle() {
  const Handle data = useSharedData();
  if (!data) return memFullErr;
  OwnedHandle reference;
  // The reference holds the handle itself, not the bytes it leads to, so the movie reads the
  // shared data in place. That data must therefore outlive the movie.
  OSErr error = QRMemPtrToHand(&data, reference.out(), sizeof data);
  if (error == noErr) {
    NewMovieDataRef place{'hndl', reference};
    NewMovieWorld world{settings_.port, settings_.device};
    KMNewMovieProperty wishes[] = {{'dloc', 'dref', sizeof place, &place, 0},
                                   {'ctxt', 'gwld', sizeof world, &world, 0}};
    // A visual context takes the place of the port in the second property. With neither, only the
    // first property is passed.
    if (visualContext_) wishes[1] = {'ctxt', 'visu', sizeof visualContext_, &visualContext_, 0};
    const bool hasPlace = visualContext_ || settings_.port;
    const SavedWorld before;
    error = NewMovieFromProperties_priv(hasPlace ? 2 : 1, wishes, 0, nullptr, &movie_);
  }
  if (error == noErr) return noErr;
  // With movie_ null, a later unloadMovie does nothing, so the use given back here is not given
  // back twice.
  movie_ = nullptr;
  releaseSharedData();
  return error;
}

OSErr WaitMovie::loadMovie() {
  // Noted before the early return, so that setInstantOn(false) knows to load. noErr therefore
  // doesn't prove that there is a movie.
  mustLoad_ = true;
  if (isInstantOn_ || movie_) return noErr;
  const OSErr error = loadFromGlobalHandle();
  if (error == noErr) setUp();
  return error;
}

void WaitMovie::setUp() {
  SetMovieDrawingCompleteProc_priv(movie_, 0, drawingComplete, this);
  GetMovieBox_priv(movie_, &box_);
  // Moves the box to the origin, so that place can read its right and bottom as width and height.
  OffsetRect(&box_, static_cast<std::int16_t>(-box_.left), static_cast<std::int16_t>(-box_.top));
  SetMoviePlayHints_priv(movie_, usualHints | (flushesVideo_ ? flushesVideo : 0), usualHints | flushesVideo);
  SetTimeBaseFlags_priv(GetMovieTimeBase_priv(movie_), timeBaseLoops);
  dropError("it plays all the same, a little later",
            PrerollMovie_priv(movie_, 0, GetMoviePreferredRate_priv(movie_)));
  // Settings made before there was a movie have not reached it yet.
  isDirty_ = true;
}

void WaitMovie::unloadMovie() {
  mustLoad_ = false;
  if (!movie_) return;
  // The movie goes before its use of the data is released, since it reads from there. mustStart_
  // is left alone, so a movie loaded later can start again.
  DisposeMovie_priv(std::exchange(movie_, nullptr));
  isStarted_ = false;
  releaseSharedData();
}

void WaitMovie::leaveGoneMovie() {
  if (!movie_ || isMovie(movie_)) return;
  // The movie has already been disposed of elsewhere, so it is only forgotten here; its use of the
  // shared data must still be given back.
  movie_ = nullptr;
  isStarted_ = false;
  releaseSharedData();
}

// --- Playing

void WaitMovie::startMovie() {
  mustStart_ = true;
  startIfWanted();
}

void WaitMovie::startIfWanted() {
  if (!mustStart_) return;
  // The movie must have its place first, because eraseSurroundings spares the box it has at that
  // moment.
  updateSettings();
  if (!movie_ || isStarted_) return;
  eraseSurroundings();
  isStarted_ = true;
  StartMovie_priv(movie_);
}

void WaitMovie::stopMovie() {
  mustStart_ = false;
  if (movie_) StopMovie_priv(movie_);
  isStarted_ = false;
}

OSErr WaitMovie::setInstantOn(bool isInstantOn) {
  isInstantOn_ = isInstantOn;
  // Turning instant-on on leaves a loaded movie alone. Turning it off makes up for the load and
  // the start that were held back.
  if (isInstantOn || !mustLoad_) return noErr;
  const OSErr error = loadMovie();
  startIfWanted();
  return error;
}

OSErr WaitMovie::drawingComplete(Movie, Word self) {
  // Only leaves a note, which the next idle that serves the movie reports and clears.
  self.to<WaitMovie*>()->hasDrawn_ = true;
  return noErr;
}

std::uint32_t WaitMovie::idle(std::uint32_t flags) {
  updateSettings();
  if (flags & kmsStatusOnlyTells) return movie_ ? std::uint32_t{kmsStatusWantsToDraw} : 0;
  const bool mustDraw = flags & kmsStatusMustDraw;
  const bool wasInvalid = std::exchange(isInvalid_, false);
  if (!movie_) return 0;
  if (mustDraw) {
    // After invalidateRegion the marked region is enough; otherwise the whole movie is marked, so
    // that a forced draw has something to draw.
    if (!wasInvalid) InvalidateMovieRegion_priv(movie_, nullptr);
    const SavedWorld before;
    if (settings_.port) SetGWorld(settings_.port, settings_.device);
    UpdateMovie_priv(movie_);
    MoviesTask_priv(movie_, 0);
  } else {
    MoviesTask_priv(movie_, 0);
  }
  // The exchange stands first so that the note is cleared even when mustDraw alone decides the
  // answer.
  return std::exchange(hasDrawn_, false) || mustDraw ? std::uint32_t{kmsStatusDrew} : 0;
}

OSErr WaitMovie::invalidateRegion(RgnHandle region) {
  isInvalid_ = true;
  if (!movie_) return noErr;
  updateSettings();
  return InvalidateMovieRegion_priv(movie_, region);
}

OSErr WaitMovie::getPicture(PicHandle* picture) {
  *picture = nullptr;
  if (const OSErr error = loadMovie()) return error;
  // During instant-on, loadMovie succeeds without making a movie.
  if (!movie_) return memFullErr;
  updateSettings();
  // The picture shows the movie at three seconds: with a time scale of 600 that is time 1800.
  constexpr TimeValue seconds = 3;
  *picture = GetMoviePict_priv(movie_, seconds * GetMovieTimeScale_priv(movie_));
  if (*picture) return noErr;
  const OSErr error = GetMoviesError_priv();
  return error ? error : memFullErr;
}

// --- Where and how

void WaitMovie::setFlushesVideo(bool flushes) {
  flushesVideo_ = flushes;
  isDirty_ = true;
}
void WaitMovie::setDimensions(Fixed width, Fixed height) {
  settings_.width = width;
  settings_.height = height;
  isDirty_ = true;
}
void WaitMovie::setMatrix(const MatrixRecord& matrix) {
  settings_.matrix = matrix;
  isDirty_ = true;
}
OSErr WaitMovie::setClip(RgnHandle clip) {
  isDirty_ = true;
  return CopyRgnUtil(clip, &settings_.clip);
}
// The movie is kept: place moves it from the context to the port at the next update.
void WaitMovie::setGWorld(CGrafPtr port, GDHandle device) {
  settings_.port = port;
  settings_.device = device;
  KMVisualContextRelease(std::exchange(visualContext_, nullptr));
  isDirty_ = true;
}

// A movie cannot change its context while it plays, so there is a new one.
void WaitMovie::setVisualContext(KMVisualContext context) {
  settings_.port = nullptr;
  settings_.device = nullptr;
  if (context == visualContext_) return;
  // unloadMovie clears mustLoad_, so the wish is remembered beforehand.
  const bool wasWanted = mustLoad_;
  unloadMovie();
  KMVisualContextRetain(context);
  KMVisualContextRelease(std::exchange(visualContext_, context));
  if (!wasWanted) return;
  dropError("without its movie it still has its texts", loadMovie());
  startIfWanted();
}

void WaitMovie::setVolumes(std::int16_t left, std::int16_t right) {
  settings_.leftVolume = left;
  settings_.rightVolume = right;
  isDirty_ = true;
  if (movie_) setVolume();
}
void WaitMovie::setVolume() const {
  std::int16_t volume, balance;
  KMSLRVolToVolAndBalance(settings_.leftVolume, settings_.rightVolume, &volume, &balance);
  SetMovieVolume_priv(movie_, volume);
}

void WaitMovie::updateSettings() {
  // The order of the tests matters: without a movie isDirty_ stays set, and the settings wait for
  // the next one.
  if (!movie_ || !std::exchange(isDirty_, false)) return;
  place();
  setVolume();
  SetMovieDisplayClipRgn_priv(movie_, settings_.clip);
  // The mask limits the change to the flushing hint; the usual hints from setUp remain.
  SetMoviePlayHints_priv(movie_, flushesVideo_ ? flushesVideo : 0, flushesVideo);
}

// As large as there is room for it, and in the middle.
void WaitMovie::place() {
  const Rect area = destinationOf(settings_);
  const bool hasRoom = area.bottom - area.top >= lowest;
  if (!visualContext_) {
    // This also takes it out of a visual context.
    if (settings_.port) SetMovieGWorld_priv(movie_, settings_.port, settings_.device);
    // Without a port it would take the current one, and still have it when that is gone.
    if (!hasRoom || !settings_.port)
      dropError("without memory it draws nothing for a while", usePlaceholder(movie_));
  }
  if (!hasRoom) {
    constexpr Rect nowhere{};
    dropError("an empty box always fits", SetMovieBox_priv(movie_, &nowhere));
    return;
  }
  MatrixRecord matrix;
  RectMatrix(&matrix, &box_, &area);
  // The smaller scale keeps the proportions. A box of 160 by 120 in an area of 320 by 180 could
  // grow 2 and 1.5 times; it takes 1.5 and becomes 240 by 180.
  matrix.a = matrix.d = std::min(matrix.a, matrix.d);
  // Without an offset the fitted box starts at the origin, so its right and bottom are its size
  // for the centring below. In the same example left is 160 - 120 = 40 and top is 0.
  matrix.tx = matrix.ty = 0;
  Rect fitted = box_;
  TransformRect(&matrix, &fitted, nullptr);
  const int left = area.left + (area.right - area.left) / 2 - fitted.right / 2;
  const int top = area.top + (area.bottom - area.top) / 2 - fitted.bottom / 2;
  OffsetRect(&fitted, static_cast<std::int16_t>(left), static_cast<std::int16_t>(top));
  RectMatrix(&matrix, &box_, &fitted);
  // The area is a plain rectangle and no longer shows mirroring, so a negative scale is applied
  // again here, about the centre. Multiplying by a half gives that centre as Fixed: (40 + 280) *
  // 0x8000 is 160.0.
  if (GetMatrixType(&settings_.matrix) <= scaleTranslateMatrixType) {
    constexpr Fixed half = 0x8000;
    ScaleMatrix(&matrix, settings_.matrix.a < 0 ? -fixedOne : fixedOne,
                settings_.matrix.d < 0 ? -fixedOne : fixedOne, (fitted.left + fitted.right) * half,
                (fitted.top + fitted.bottom) * half);
  }
  SetMovieMatrix_priv(movie_, &matrix);
}

void WaitMovie::eraseSurroundings() {
  if (isInstantOn_ || visualContext_ || !settings_.port) return;
  const Rect area = destinationOf(settings_);
  const OwnedRgn free(NewRgn()), covered(NewRgn());
  if (!free || !covered) return;
  RectRgn(free.get(), &area);
  if (settings_.clip) SectRgn(free.get(), settings_.clip, free.get());
  // The movie's own box is cut out so that its picture isn't wiped. In an area 320 wide with the
  // box from 40 to 280, a strip of 40 is erased on either side.
  if (movie_) {
    Rect box;
    GetMovieBox_priv(movie_, &box);
    RectRgn(covered.get(), &box);
    DiffRgn(free.get(), covered.get(), free.get());
  }
  if (EmptyRgn(free.get())) return;
  const SavedWorld before;
  SetGWorld(settings_.port, settings_.device);
  EraseRgn(free.get());
}

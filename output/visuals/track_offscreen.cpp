// Worlds that media handlers draw into when they can't give their images to a context.
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "host/drop_error.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/image_properties.h"
#include "kinemo/matrices.h"
#include "movie/media_samples.h"
#include "movie/movie_time.h"
#include "movie/tasking/pass.h"
#include "output/visuals/state.h"

namespace {

// 32000 stays below 32767, the largest value of the 16-bit fields in Point, so limited sizes can
// be narrowed without overflow.
constexpr std::int32_t usualSize = 32, largestSize = 32000;

// Rounds to whole pixels, so 319.6 becomes 320. A result of 0 is let through, and
// prepareQueueWorld puts the usual size in its place.
std::int32_t limited(double size) {
  return static_cast<std::int32_t>(std::clamp(std::round(size), 0.0, double{largestSize}));
}

// The size is in whole pixels and the track's size is a 16.16 Fixed, so the factor 2^32 makes the
// quotient a Fixed again. 640 pixels over a track width of 320.0 (20971520) give 131072, which is
// 2.0. A track size of 0 makes the quotient of a positive size infinite, and the clamp turns that
// into the largest Fixed.
Fixed ratio(std::int16_t size, Fixed trackSize) {
  return static_cast<Fixed>(std::clamp(size * 4294967296.0 / trackSize, -2147483648.0, 2147483647.0));
}

std::vector<OwnedHandle> descriptionsOf(Media media) {
  std::vector<OwnedHandle> all;
  const std::int32_t count = GetMediaSampleDescriptionCount_priv(media);
  for (std::int32_t i = 1; i <= count; ++i) {
    OwnedHandle description(QRMemNewHandle(0, nullptr));
    dropError("the description stays empty then",
              GetMediaSampleDescription_priv(media, i,
                                             reinterpret_cast<SampleDescriptionHandle>(Handle{description})));
    // Later functions read these handles as image descriptions. This drops those that are too
    // short for that, among them the ones left empty by a failed call, so the result can have
    // fewer entries than the media.
    if (QRMemGetHandleSize(description) < static_cast<Size>(sizeof(ImageDescription))) continue;
    all.push_back(std::move(description));
  }
  return all;
}

// The size that all images were encoded in, if they have one in common.
std::optional<Point> encodedSize(const std::vector<OwnedHandle>& descriptions) {
  // Stays empty for an empty list. One description without an encoded size, or with a different
  // one, also ends the search without a result.
  std::optional<Point> common;
  for (const OwnedHandle& each : descriptions) {
    std::int32_t width = 0, height = 0;
    const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{each});
    if (ICMImageDescriptionGetProperty(image, 'idsc', 'encw', sizeof width, &width, nullptr) != noErr ||
        ICMImageDescriptionGetProperty(image, 'idsc', 'ench', sizeof height, &height, nullptr) != noErr) {
      return {};
    }
    // Point holds the vertical value first, so the height comes before the width.
    const Point size{static_cast<std::int16_t>(std::min(height, largestSize)),
                     static_cast<std::int16_t>(std::min(width, largestSize))};
    if (common && *common != size) return {};
    common = size;
  }
  return common;
}

// Whether such images can be decompressed into pixels of the format.
bool canBecome(const OwnedHandle& description, OSType format) {
  const OSType type = (*reinterpret_cast<ImageDescriptionHandle>(Handle{description}))->codec;
  // Images already in the format need no codec, and this one pair is accepted without asking any.
  if (type == format || (type == 'SVQ3' && format == 'yuvs')) return true;
  // Flags of 0 under the mask componentIsMissingSoftware leave out the components that carry this
  // flag. The manufacturer 0 matches any.
  const ComponentDescription wanted{'imdc', type, 0, 0, componentIsMissingSoftware};
  for (Component codec = FindNextComponent(nullptr, &wanted); codec;
       codec = FindNextComponent(codec, &wanted)) {
    if (listsFormat(codec, format)) return true;
  }
  return false;
}

// A format is taken only if every description can become it, since one world serves them all;
// '2vuy' is tried first. If one of two descriptions can become only 'yuvs' and the other both,
// 'yuvs' is chosen. An empty list gives 32, although all_of alone would be true for it.
OSType bestFormat(const std::vector<OwnedHandle>& descriptions) {
  for (const OSType format : {'2vuy', 'yuvs'}) {
    const auto can = [&](const OwnedHandle& each) { return canBecome(each, format); };
    if (!descriptions.empty() && std::all_of(descriptions.begin(), descriptions.end(), can)) return format;
  }
  return 32;
}

// As large as the track is seen.
OffscreenForm shownForm(const TrackType& track) {
  // The corners go round the rectangle, so 0-1 and 2-3 are the horizontal edges of the track and
  // the other two the vertical ones. Measuring edges rather than a bounding box keeps the form
  // free of rotation: a 320 by 240 track turned by 90 degrees still gives 320 by 240, and one
  // scaled by two gives 640 by 480.
  FixedPoint corners[] = {{0, 0}, {track.width, 0}, {track.width, track.height}, {0, track.height}};
  const MatrixRecord matrix = track.matrix;
  TransformFixedPoints(&matrix, corners, 4);
  const auto edge = [&](int from, int to) {
    // Subtracts as double, because the difference of two distant Fixed values could overflow.
    const auto difference = [](Fixed a, Fixed b) { return static_cast<double>(a) - b; };
    const double x = difference(corners[to].x, corners[from].x),
                 y = difference(corners[to].y, corners[from].y);
    return std::hypot(x, y) / 0x10000;
  };
  return {32, limited(std::max(edge(0, 1), edge(2, 3))), limited(std::max(edge(1, 2), edge(3, 0)))};
}

// Only a handler of subtype 'vide' gets a world in the size of its encoded images. Others, and
// video without usable descriptions, get one as large as the track is seen.
OffscreenForm formOf(Track track, ComponentInstance handler) {
  ComponentDescription component{};
  GetComponentInfo(handler, &component, nullptr);
  OffscreenForm form = shownForm(**track);
  if (component.subtype != 'vide') return form;
  const std::vector<OwnedHandle> descriptions = descriptionsOf((*track)->media);
  if (descriptions.empty()) return form;
  // The track's own size, before its matrix, serves when the images have no encoded size in
  // common.
  form = {bestFormat(descriptions), limited((*track)->width / 65536.0), limited((*track)->height / 65536.0)};
  if (const auto encoded = encodedSize(descriptions)) {
    form.width = encoded->h;
    form.height = encoded->v;
  }
  return form;
}

// Those over worlds that look otherwise after a pass. In the movie's own world that may be for want of
// tracks.
std::vector<ComponentInstance> changedQueues(Movie movie, bool drew, bool hasBackground) {
  // Needs an active binding, which the caller has checked. A redrawn background alone touches only
  // the world behind the port queue, so the tracks' queues are added only if something drew.
  std::vector<ComponentInstance> queues;
  const MovieVisualBinding& binding = *activeBinding(movie);
  if (binding.portQueue && (drew || hasBackground)) queues.push_back(binding.portQueue);
  if (!drew) return queues;
  for (const auto& [track, visuals] : visualsOf(movie)->tracks) {
    if (visuals->queue) queues.push_back(visuals->queue);
  }
  return queues;
}

}  // namespace

OSErr prepareQueueWorld(ComponentInstance queue, OffscreenForm form, bool reportsDrawing, GWorldPtr* world,
                        bool* hasChanged) {
  if (form.width <= 0) form.width = usualSize;
  if (form.height <= 0) form.height = usualSize;
  // Rounds four bytes per pixel up to a multiple of 64: a width of 100 needs 400 bytes and gets
  // 448, a width of 32 gets exactly 128.
  const std::int32_t rowBytes = (4 * form.width + 63) / 64 * 64;
  const auto error = static_cast<OSErr>(GRAdoduQueueVUInitializeOffscreen(
      queue, form.pixelFormat, form.width, form.height, rowBytes, reportsDrawing, hasChanged));
  return error == noErr ? static_cast<OSErr>(GRAdoduQueueVUGetGWorld(queue, world)) : error;
}

// Opens the queue on first use and keeps it for later calls. The handler is told of its world only
// when that is another one, but its matrix, clip and matte are set each time.
OSErr trackVisualContextUpdateOffscreen(Track track, TrackVisuals* visuals) {
  MovieVisualState* const state = visualsOf((*track)->movie);
  ComponentInstance handler = (*(*track)->media)->handler;
  if (!visuals->queue) {
    if (const OSErr error = openUnit('gviq', &visuals->queue)) return error;
  }
  const OffscreenForm form = formOf(track, handler);
  GWorldPtr world = nullptr;
  bool hasChanged = false;
  OSErr error = prepareQueueWorld(visuals->queue, form, visuals->reportsDrawing, &world, &hasChanged);
  if (error != noErr) return error;
  if (hasChanged) {
    ++activeStateOf(track).offscreenChanges;
    // The handler must know the new world before the previous one is released below, or it could
    // go on drawing into the old one.
    error = static_cast<OSErr>(MediaGWorldChanged(handler, world, nullptr));
    if (error != noErr) return error;
    (*track)->coverage.redrawPending = true;
    // While a pass is under way, the previous world isn't released here.
    if (!state->pass) releasePreviousWorld(visuals->queue);
  }
  Rect bounds;
  GetPortBounds(world, &bounds);
  // In the world the track fills everything, unclipped: the compositor does the rest.
  MatrixRecord matrix = identityMatrix;
  // Stretches the track to the whole world: a track 320 wide in a world 640 wide is scaled by 2.0.
  ScaleMatrix(&matrix, ratio(bounds.right, (*track)->width), ratio(bounds.bottom, (*track)->height), 0, 0);
  MediaMatrixChanged(handler, &matrix);
  bool isKept = false;
  MediaClipChanged(handler, nullptr, &isKept);
  MediaSetMatteReference(handler, nullptr);
  return noErr;
}

// Called back by the media handler after it has drawn. The track, the binding or the queue may be
// gone by then, which is no error. Otherwise a copy of the world goes into the queue, stamped with
// the movie's current time.
OSErr trackMediaDidDraw(Word, Track track) {
  if (!isTrack(track) || !activeBinding((*track)->movie)) return noErr;
  Movie movie = (*track)->movie;
  const TrackVisuals* const visuals = visualsOf(movie)->visualsOf(track);
  if (!visuals || !visuals->queue) return noErr;
  TimeRecord now{};
  GetMovieTime_priv(movie, &now);
  return static_cast<OSErr>(GRAdoduQueueVUCopyAndEnqueue(visuals->queue, &now, 0));
}

void movieVisualContextPostRender(Movie movie, bool drew) {
  // Read before the background is redrawn, so that changedQueues learns whether it needed drawing
  // at the start.
  const bool hasBackground = visualsOf(movie) && visualsOf(movie)->background.needsDrawing;
  redrawBoxBackground(movie);
  if (isGone(movie) || !activeBinding(movie)) return;
  tellReasons(movie);
  // tellReasons may have changed or disposed of the movie, so nothing read before it can be relied
  // on.
  if (isGone(movie) || !activeBinding(movie) || !visualsOf(movie)->context) return;
  // Each image may have a client change all of this.
  const ComponentInstance compositor = activeBinding(movie)->compositor;
  // Cleared before any image goes out. If a client changes the layout again while it hears of one,
  // the flag is set anew and holds until the next pass.
  const bool hasNewLayout = std::exchange(visualsOf(movie)->hasNewLayout, false);
  // A list of its own, because the map of tracks may change while the queues are served. For the
  // same reason each instance is tested before use.
  const std::vector<ComponentInstance> queues = changedQueues(movie, drew, hasBackground);
  TimeRecord now{};
  GetMovieTime_priv(movie, &now);
  visualsOf(movie)->pictureTime.lastTime = now;
  for (ComponentInstance queue : queues) {
    if (isOpenInstance(queue)) GRAdoduQueueVUCopyAndEnqueue(queue, &now, 0);
  }
  // Comes after the queues, so the compositor can take their new images into account.
  if (hasNewLayout && compositor && isOpenInstance(compositor)) KMVUNewImageAvailable(compositor, nullptr);
}

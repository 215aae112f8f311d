// Whether the compositor can put a movie's tracks together, or the movie must draw them as into a port.
#include <utility>

#include "host/grevel/transfer.h"
#include "kinemo/alpha_modes.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "metadata/user_data.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_regions.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "output/visuals/state.h"

namespace {

// Decides whether the compositor can show a movie's tracks or the movie has to draw them itself. A
// Check asks for the render path and a forced choice first, then for what is available, then for
// each composited track's media, matrix and graphics mode. The answer goes to the caller, while
// the causes gather in compositing.reasons and reach listeners through reasonMask and tellReasons.
// The two are separate: some findings add a cause without demanding drawing, and others do the
// reverse.
bool has(ComponentInstance handler, OSType characteristic) {
  bool answer = false;
  return MediaHasCharacteristic(handler, characteristic, &answer) == noErr && answer;
}

bool isGrey(const RGBColor& color) { return color.red == color.green && color.green == color.blue; }

// Marked by its maker as a movie of one picture.
bool isStillImage(Movie movie) {
  Track first = (*movie)->trackCount > 0 ? (*movie)->tracks[0] : nullptr;
  if (!first || !(*first)->media || (*(*first)->media)->mediaType != 'vide' || !(*movie)->userData)
    return false;
  Big<OSType> kind{};
  return PrivateGetUserDataItem_priv((*movie)->userData, &kind, sizeof kind, 'ctyp', 1) == noErr &&
         kind == OSType{'stna'};
}

// Another track that changes how this one looks.
bool hasEnabledSource(Track track) {
  const std::int32_t count = GetTrackReferenceCount_priv(track, 'ssrc');
  for (std::int32_t i = 1; i <= count; ++i) {
    Track source = GetTrackReference_priv(track, 'ssrc', i);
    if (source && (*source)->versionFlags & trackEnabled) return true;
  }
  return false;
}

// The switch for everything wins over the single ones, and a type outside the table passes only
// with it.
bool isAllowed(const AllowedMedia& allowed, OSType type) {
  const std::pair<OSType, bool> kinds[] = {{'kmvr', allowed.panoramas}, {'STpn', allowed.panoramas},
                                           {'text', allowed.text},      {'sprt', allowed.sprites},
                                           {'flsh', allowed.flash},     {'moov', allowed.movies},
                                           {'twen', allowed.tweens},    {'gv3d', allowed.gv3d},
                                           {'tmcd', allowed.timeCode},  {'strm', allowed.streams}};
  for (const auto& [kind, isKindAllowed] : kinds) {
    if (kind == type) return allowed.all || isKindAllowed;
  }
  return allowed.all;
}

class Check {
 public:
  explicit Check(Movie movie) : movie_(movie), state_(*visualsOf(movie)) {}

  bool mustDraw() {
    if (state_.binding && state_.binding->renderPath != RenderPath::automatic) return answer(false);
    // 1 forces the compositor and 2 forces drawing. 3, below, forces drawing too, but reports all
    // reasons, 1 | 2 | 4 = 7, unless a mask is already set.
    if (choice_.forcedCompositor == 1 || choice_.forcedCompositor == 2) {
      return answer(choice_.forcedCompositor == 2);
    }
    if (choice_.forcedCompositor == 3) {
      if (choice_.reasonMask == 0) {
        choice_.reasonMask = choice_.reasons = reasonContent | reasonUnavailable | reasonForced;
      }
      return true;
    }
    if (choice_.withoutCompositor) return true;
    if (!choice_.canAccelerate) {
      choice_.reasonMask = choice_.reasons |= reasonUnavailable;
      return true;
    }
    // The user data is searched only after a change; until the next one the result is kept in
    // isStillImage.
    if (std::exchange(choice_.userDataChanged, false)) choice_.isStillImage = isStillImage(movie_);
    // A track that is gone is no reason any more.
    choice_.reasons = choice_.isStillImage || isBoxTooLarge(movie_) ? std::uint32_t{reasonContent} : 0;
    bool mustDraw = choice_.isStillImage;
    for (std::int32_t i = 0; i < (*movie_)->trackCount; ++i) {
      // There is no early exit, since the remaining tracks may still add reasons.
      if (isComposited((*movie_)->tracks[i]) && needsDrawing((*movie_)->tracks[i])) mustDraw = true;
    }
    choice_.reasonMask = choice_.reasons;
    return mustDraw;
  }

 private:
  // The client has decided, whatever the content.
  bool answer(bool mustDraw) {
    if (choice_.reasonMask != 0) choice_.reasons = 0;
    return mustDraw;
  }

  bool needsDrawing(Track track) {
    const std::int32_t largest = state_.binding ? state_.binding->largestTexture : 0;
    // The shift drops the fraction of a 16.16 number: with a limit of 2048, a width of 2048.5
    // still fits. A track that is too large adds a reason but does not by itself demand drawing.
    if (largest > 0 && ((*track)->width >> 16 > largest || (*track)->height >> 16 > largest)) {
      choice_.reasons |= reasonContent;
    }
    bool mustDraw = hasEnabledSource(track);
    if (mustDraw) choice_.reasons |= reasonContent;
    // Relies on isComposited having been true for the track, which ensures a media and a handler.
    ComponentInstance handler = (*(*track)->media)->handler;
    const OSType type = (*(*track)->media)->mediaType;
    if (!has(handler, 'vcok') && type != 'kmz ') {
      const bool isMPEG = has(handler, 'mpvd') && (choice_.allowed.all || choice_.allowed.mpeg);
      if (isMPEG) {
        const std::int16_t matrix = GetMatrixType(&(*track)->matrix);
        // For MPEG only an identity or a pure scale matrix passes. Any other demands drawing,
        // without adding a reason.
        if (matrix != identityMatrixType && matrix != scaleMatrixType) mustDraw = true;
      } else if (!isAllowed(choice_.allowed, type)) {
        choice_.reasons |= reasonContent;
        mustDraw = true;
      }
    }
    return mustDraw || !canMix(handler);
  }

  // A handler that reports no mode is taken as one that can mix. The dither flag is masked out
  // first, so a dithered copy counts as a copy. Blending passes only with a grey colour, such as
  // 0x8000 in all three channels, and straight alpha blending only if usesPictora holds as well.
  bool canMix(ComponentInstance handler) const {
    std::int32_t mode = 0;
    RGBColor color{};
    if (MediaGetGraphicsMode(handler, &mode, &color) != noErr) return true;
    mode &= ~ditherMode;
    if (mode == copyMode || (mode >= straightAlphaMode && mode <= alphaOnBlackMode)) return true;
    return isGrey(color) && (mode == blendMode || (mode == straightAlphaBlendMode && choice_.usesPictora));
  }

  const Movie movie_;
  const MovieVisualState& state_;
  // Members are initialised in the order of their declaration, and this one reads movie_, which
  // must stay above it.
  CompositorChoice& choice_ = visualsOf(movie_)->compositing;
};

}  // namespace

// Both flags are needed, as are a size, a media that is not being disposed of and its handler.
// 'kmvr' and 'STpn' pass by their type alone; other media must have the 'eyes' characteristic.
bool isComposited(Track track) {
  constexpr std::uint32_t needed = trackEnabled | trackInMovie;
  const TrackType& record = **track;
  if ((record.versionFlags & needed) != needed || record.width == 0 || record.height == 0) return false;
  if (record.compositing.first || !record.media || !(*record.media)->handler) return false;
  if ((*record.media)->disposing) return false;
  const OSType type = (*record.media)->mediaType;
  return type == 'kmvr' || type == 'STpn' || has((*record.media)->handler, 'eyes');
}

// A side equal to the limit still fits: 1024 passes at a limit of 1024, 1025 does not.
bool isBoxTooLarge(Movie movie) {
  const MovieVisualBinding* const binding = visualsOf(movie)->binding.get();
  const Rect& box = (*movie)->space.movieBox;
  const std::int32_t largest = binding ? binding->largestTexture : 0;
  return largest > 0 && (box.right - box.left > largest || box.bottom - box.top > largest);
}

bool movieVisualContextHardwareCompositingCheck(Movie movie) { return Check(movie).mustDraw(); }

void tellReasons(Movie movie) {
  MovieVisualState* const state = visualsOf(movie);
  // A hold only puts the message off: movieVisualContextSet calls this again after counting its
  // hold down.
  if (state->compositing.holds > 0 || state->compositing.reasonMask == state->compositing.toldReasons) return;
  // Stored before listeners are called, so that one who leads back here is not told the same
  // reasons twice.
  state->compositing.toldReasons = state->compositing.reasonMask;
  notifyMovieListeners(movie, 'visu', 'yuck');
}

void movieVisualContextMovieUserDataChanged(Movie movie) {
  if (isMovie(movie) && visualsOf(movie)) visualsOf(movie)->compositing.userDataChanged = true;
}

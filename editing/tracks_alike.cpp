// Whether one track can go on in another.
#include <algorithm>
#include <array>
#include <iterator>

#include "editing/editing.h"
#include "editing/enough_memory.h"
#include "editing/mattes.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/grevel/transfer.h"
#include "kinemo/alpha_modes.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/matrices.h"
#include "metadata/language_codes.h"
#include "metadata/text_codes.h"
#include "movie/apertures.h"
#include "movie/handles.h"
#include "movie/records.h"
#include "movie/settings.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// The classic aperture is not among them, as cornersOf already takes its size into account.
constexpr OSType storedApertures[] = {cleanApertureDimensions, productionApertureDimensions,
                                      encodedPixelsDimensions};

// Two tracks that both lack a size agree, since both stay 0. If only one has a nonzero size, they
// differ.
bool haveSameApertures(Track a, Track b) {
  return std::ranges::all_of(storedApertures, [&](OSType identifier) {
    TrackDimensions ofA{}, ofB{};
    dropError("0 for what a track does not say", GetTrackApertureDimensionsValue(a, identifier, &ofA));
    dropError("0 for what a track does not say", GetTrackApertureDimensionsValue(b, identifier, &ofB));
    return ofA.width == ofB.width && ofA.height == ofB.height;
  });
}

// Where its pictures lie, whatever size they have themselves: their four corners, to the pixel. What is turned begins with
// another one. Sound has no place.
std::array<int, 8> cornersOf(const TrackType& track) {
  const Fixed width = track.apertures.classicWidth, height = track.apertures.classicHeight;
  // All corners are 0 then, so tracks without a size compare as equal in place.
  if (width == 0 || height == 0) return {};
  std::array<FixedPoint, 4> points{{{0, 0}, {width, 0}, {width, height}, {0, height}}};
  // A picture of 320 by 240 scaled by 2 and one of 640 by 480 unscaled, both at the origin, give
  // the same corners: (0,0), (640,0), (640,480) and (0,480).
  TransformFixedPoints(&track.matrix, points.data(), points.size());
  std::array<int, 8> corners{};
  for (std::size_t i = 0; i < points.size(); ++i) {
    // Rounded to whole pixels, so that small inexactness in a matrix does not keep tracks apart.
    corners[2 * i] = FixRound(points[i].x);
    corners[2 * i + 1] = FixRound(points[i].y);
  }
  return corners;
}

// How pictures are mixed with those behind them, and where sound comes from.
struct Mixing {
  // These defaults also stand for a track without a media handler, so two such tracks mix alike.
  std::int32_t mode = copyMode;
  RGBColor color{};
  std::int16_t balance = 0;
  bool operator==(const Mixing&) const = default;
};

Mixing mixingOf(Track track) {
  Mixing mixing;
  const ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return mixing;
  MediaGetSoundBalance(handler, &mixing.balance);
  // A handler that cannot tell its mode counts as plain copying.
  if (MediaGetGraphicsMode(handler, &mixing.mode, &mixing.color) != noErr) mixing.mode = copyMode;
  // Dithering is a bit on top of the mode and would spoil the comparisons with single modes here
  // and in hidesPictures.
  mixing.mode &= ~ditherMode;
  // Only these three modes use the color. In the others it is cleared, or a leftover color would
  // make equal tracks differ.
  const bool usesColor =
      mixing.mode == blendMode || mixing.mode == transparentMode || mixing.mode == straightAlphaBlendMode;
  if (!usesColor) mixing.color = {};
  return mixing;
}

// Films say in two ways that their language is not known, by their kind of file.
bool isLanguageUnknown(const MediaType& media) {
  constexpr std::int16_t unspecifiedLanguage = 32767;
  return media.language == undeterminedLanguage || media.language == unspecifiedLanguage;
}

// Two unknown languages agree even when one is undetermined and the other unspecified. The casts
// keep a code with its top bit set from turning negative when it is widened.
bool haveSameLanguage(const MediaType& a, const MediaType& b) {
  constexpr std::int32_t byValue = 6;  // packed or classic
  return (isLanguageUnknown(a) && isLanguageUnknown(b)) ||
         KMEquivalentLanguageCodes_priv(static_cast<std::uint16_t>(a.language), byValue,
                                        static_cast<std::uint16_t>(b.language), byValue);
}

// Time scales may also agree by way of scaleOfCopy, in either direction. The handler of b is asked
// last, after the cheap comparisons, and getting no answer counts as no.
bool areAlike(Media a, Media b) {
  if (!a || !b || !(*b)->handler) return false;
  const MediaType &first = **a, &second = **b;
  return first.mediaType == second.mediaType &&
         (first.timeScale == second.timeScale || scaleOfCopy(a) == second.timeScale ||
          first.timeScale == scaleOfCopy(b)) &&
         first.quality == second.quality && haveSameLanguage(first, second) &&
         canJoinMedia(a, b).value_or(false);
}

}  // namespace

// Has three outcomes: yes, no, or nothing when the handler fails to answer. A caller can so tell a
// refusal from an error.
std::optional<bool> canJoinMedia(Media clip, Media media) {
  bool canJoin = false;
  const ComponentResult result =
      withEnoughMemory(MediaCompareForCopy((*media)->handler, &canJoin, clip, (*clip)->handler));
  return result == noErr ? std::optional(canJoin) : std::nullopt;
}

bool CompareTracks_priv(Track a, Track b) { return areTracksAlike(a, b, trackEnabled | trackUsage); }

// The order matters: lookAndSoundAlike checks that both tracks are valid before their media are
// read here.
bool areTracksAlike(Track a, Track b, std::uint32_t flags) {
  return lookAndSoundAlike(a, b, flags) && areAlike((*a)->media, (*b)->media);
}

// True only when the front covers the same corners with no clip, no matte and plain copying.
// Neither track is checked, so the caller must pass valid ones.
bool hidesPictures(Track front, Track back) {
  const TrackType& track = **front;
  return cornersOf(track) == cornersOf(**back) && !track.space.clipRgn && !track.space.matte &&
         mixingOf(front).mode == copyMode;
}

bool lookAndSoundAlike(Track a, Track b, std::uint32_t flags) {
  if (!isValid(a) || !isValid(b)) return false;
  const TrackType &first = **a, &second = **b;
  // Decided by the second track and its movie alone; in classic mode the corners are enough.
  const bool hasApertures =
      doesThisTrackHaveApertureModeDimensions(b) && GetMovieApertureMode(second.movie) != classicAperture;
  // The exclusive or leaves the bits that differ, and the mask picks those that matter: 3 and 1
  // differ in bit 2, which a mask of 1 ignores. Cheap tests come first, and the handlers are asked
  // last in mixingOf.
  return ((first.versionFlags ^ second.versionFlags) & flags) == 0 && haveSamePlainSettings(a, b) &&
         cornersOf(first) == cornersOf(second) && (!hasApertures || haveSameApertures(a, b)) &&
         AreRegionsEqual_priv(first.space.clipRgn, second.space.clipRgn) &&
         EqualMatte(first.space.matte, second.space.matte) && mixingOf(a) == mixingOf(b);
}

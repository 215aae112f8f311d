/*
 * Gives pictures their proper size and places texts relative to them. layOutTracks first corrects
 * the pictures, notes the front layer and gathers the texts; only then does it measure the movie,
 * because the texts depend on the result. Texts are laid out in lines of which the picture's
 * smaller side has 288: sizeForTexts converts to these and enlargeText converts back through the
 * track's matrix. A text needs its dimensions before enlargeText, which reads the height and
 * builds on the existing matrix, so a second call would enlarge it again.
 */
#include "track_layout.h"

#include <algorithm>

#include "host/cut.h"
#include "host/grevel/transfer.h"
#include "kinemo/calls/media_handler.h"

namespace {

bool hasSize(Track track) {
  Fixed width = 0, height = 0;
  GetTrackDimensions(track, &width, &height);
  return width != 0 && height != 0;
}

void showPixelsAsMeant(Track track) {
  const OwnedHandle description(NewHandle(0));
  const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  if (!sample || GetMediaSampleDescription(GetTrackMedia(track), 1, sample) != noErr) return;
  if (GetHandleSize(description) < Size{sizeof(ImageDescription)}) return;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  Fixed width = 0, height = 0, shownWidth = 0, shownHeight = 0;
  // Some writers leave the size to the pictures.
  if (!hasSize(track)) SetTrackDimensions(track, (*image)->width << 16, (*image)->height << 16);
  GetTrackDimensions(track, &width, &height);
  // Only a track that is exactly as large as its stored pixels is changed. One of 720 by 576 whose
  // description tells 768 by 576 gets that size, while one that the file itself makes 1024 wide
  // keeps it.
  const bool isOfPixels = width == (*image)->width << 16 && height == (*image)->height << 16;
  if (!isOfPixels) return;
  const auto get = [&](OSType property, Fixed* value) {
    return ICMImageDescriptionGetProperty(image, 'idsc', property, sizeof *value, value, nullptr) == noErr &&
           *value > 0;
  };
  if (get('claw', &shownWidth) && get('clah', &shownHeight))
    SetTrackDimensions(track, shownWidth, shownHeight);
}

OSType typeOf(Track track) {
  OSType type = 0;
  GetMediaHandlerDescription(GetTrackMedia(track), &type, nullptr, nullptr);
  return type;
}
bool isText(Track track) { return typeOf(track) == 'text' || typeOf(track) == 'sbtl'; }
// Goes by size rather than by type, so texts and time codes, which can have a size too, are ruled
// out first.
bool isPicture(Track track) { return !isText(track) && typeOf(track) != 'tmcd' && hasSize(track); }

// Subtitles lie in the lowest third.
constexpr std::int16_t usualLines = 288, linesOfText = usualLines / 3, margin = 10;

int smallerSideOf(const Rect& picture) {
  // At least 1, because sizeForTexts divides by it.
  return std::max(std::min(picture.bottom - picture.top, picture.right - picture.left), 1);
}

void showTextBelow(Track track, const Rect& picture) {
  SetTrackDimensions(track, (sizeForTexts(picture).h - 2 * margin) << 16, linesOfText << 16);
  enlargeText(track, picture, {-margin, margin});
}

}  // namespace

void showLettersOnly(Track track) {
  const RGBColor background{};
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(track)), transparentMode, &background);
}

Point sizeForTexts(const Rect& picture) {
  // A picture of 1920 by 1080 is 512 by 288 in these lines.
  const auto lines = [&](int side) { return cut(side * usualLines / smallerSideOf(picture)); };
  return {lines(picture.bottom - picture.top), lines(picture.right - picture.left)};
}

void enlargeText(Track track, const Rect& picture, Point corner) {
  // With 1080 lines the scale is 3.75. The shift needs 64 bits, as a side of 32,768 would overflow
  // 32.
  const auto scale = static_cast<Fixed>((std::int64_t{smallerSideOf(picture)} << 16) / usualLines);
  Fixed height = 0;
  GetTrackDimensions(track, nullptr, &height);
  MatrixRecord matrix;
  GetTrackMatrix(track, &matrix);
  ScaleMatrix(&matrix, scale, scale, 0, 0);
  // Scaling leaves the upper left corner at the origin, so the text's height is subtracted. With
  // 1080 lines, a text of 96 and a corner 10 above the bottom, the top is at 1080 - 106 * 3.75 =
  // 682.5.
  TranslateMatrix(&matrix, picture.left * 0x10000 + corner.h * scale,
                  picture.bottom * 0x10000 + (corner.v - (height >> 16)) * scale);
  SetTrackMatrix(track, &matrix);
}

Rect picturesIn(Movie movie) {
  Rect all{};
  bool hasPictures = false;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i)
    hasPictures = hasPictures || isPicture(GetMovieIndTrack(movie, i));
  // The bounds include texts as well, so they count only when a picture was found.
  if (hasPictures) GetMovieNaturalBoundsRect(movie, &all);
  return all;
}

void layOutTracks(Movie movie) {
  std::vector<Track> texts;
  std::int16_t front = 0;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    // Lower layers are nearer to the viewer. With layers 0 and -1 in use, texts go to -2.
    front = std::min(front, GetTrackLayer(track));
    if (typeOf(track) == 'vide') showPixelsAsMeant(track);
    if (isText(track)) texts.push_back(track);
  }
  const Rect picture = picturesIn(movie);
  for (const Track track : texts) {
    const bool isPlaced = hasSize(track);
    if (EmptyRect(&picture)) {  // they are all that is seen of a sound
      constexpr std::int32_t usualWidth = 512;
      if (!isPlaced) SetTrackDimensions(track, usualWidth << 16, linesOfText << 16);
      continue;
    }
    showLettersOnly(track);
    // A text with a size of its own keeps its place and layer.
    if (isPlaced) continue;
    showTextBelow(track, picture);
    SetTrackLayer(track, static_cast<std::int16_t>(front - 1));
  }
}

#include "track_layout.h"

#include <algorithm>

#include "host/grevel/transfer.h"
#include "kinemo/calls/media_handler.h"

namespace {

void showPixelsAsMeant(Track track) {
  const OwnedHandle description(NewHandle(0));
  const auto sample = reinterpret_cast<SampleDescriptionHandle>(Handle{description});
  if (!sample || GetMediaSampleDescription(GetTrackMedia(track), 1, sample) != noErr) return;
  if (GetHandleSize(description) < Size{sizeof(ImageDescription)}) return;
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  Fixed width = 0, height = 0, shownWidth = 0, shownHeight = 0;
  GetTrackDimensions(track, &width, &height);
  const bool isOfPixels = width == (*image)->width << 16 && height == (*image)->height << 16;
  if (!isOfPixels) return;
  const auto get = [&](OSType property, Fixed* value) {
    return ICMImageDescriptionGetProperty(image, 'idsc', property, sizeof *value, value, nullptr) == noErr &&
           *value > 0;
  };
  if (get('claw', &shownWidth) && get('clah', &shownHeight))
    SetTrackDimensions(track, shownWidth, shownHeight);
}

bool hasSize(Track track) {
  Fixed width = 0, height = 0;
  GetTrackDimensions(track, &width, &height);
  return width != 0 && height != 0;
}

// Only the letters cover the film, also where the file gives them a black background.
void showLettersOnly(Track track) {
  const RGBColor background{};
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(track)), transparentMode, &background);
}

// Texts are made for films of so many lines, and enlarged with them. They lie in the lowest third.
constexpr std::int16_t usualLines = 288, linesOfText = usualLines / 3, margin = 10;

void showTextBelow(Track track, const Rect& picture) {
  const int height = picture.bottom - picture.top, width = picture.right - picture.left;
  const int widthInLines = std::clamp(width * usualLines / height, 4 * margin, 0x7FFF);
  SetTrackDimensions(track, (widthInLines - 2 * margin) << 16, linesOfText << 16);
  const auto scale = static_cast<Fixed>((std::int64_t{height} << 16) / usualLines);
  MatrixRecord matrix;
  GetTrackMatrix(track, &matrix);
  ScaleMatrix(&matrix, scale, scale, 0, 0);
  TranslateMatrix(&matrix, picture.left * 0x10000 + margin * scale,
                  picture.bottom * 0x10000 - (linesOfText + margin) * scale);
  SetTrackMatrix(track, &matrix);
}

}  // namespace

void layOutTracks(Movie movie) {
  std::vector<Track> texts;
  std::int16_t front = 0;
  bool hasPictures = false;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    front = std::min(front, GetTrackLayer(track));
    OSType type = 0;
    GetMediaHandlerDescription(GetTrackMedia(track), &type, nullptr, nullptr);
    if (type == 'vide') showPixelsAsMeant(track);
    if (type == 'text' || type == 'sbtl') {
      texts.push_back(track);
    } else {
      hasPictures = hasPictures || hasSize(track);
    }
  }
  Rect picture;
  GetMovieNaturalBoundsRect(movie, &picture);
  for (const Track track : texts) {
    if (hasPictures) showLettersOnly(track);  // texts to a sound are all that is seen
    if (hasSize(track)) continue;
    if (EmptyRect(&picture)) {
      constexpr std::int32_t usualWidth = 512;
      SetTrackDimensions(track, usualWidth << 16, linesOfText << 16);
    } else {
      showTextBelow(track, picture);
      SetTrackLayer(track, static_cast<std::int16_t>(front - 1));
    }
  }
}

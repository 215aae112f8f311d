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

void showTextBelow(Track track, const Rect& picture, std::int16_t layer) {
  constexpr int share = 4;  // of the picture's height
  const auto height = static_cast<std::int16_t>((picture.bottom - picture.top) / share);
  SetTrackDimensions(track, (picture.right - picture.left) << 16, height << 16);
  MatrixRecord matrix;
  GetTrackMatrix(track, &matrix);
  TranslateMatrix(&matrix, picture.left << 16, (picture.bottom - height) << 16);
  SetTrackMatrix(track, &matrix);
  SetTrackLayer(track, layer);
  const RGBColor background{};
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(track)), transparentMode, &background);
}

}  // namespace

void layOutTracks(Movie movie) {
  std::vector<Track> texts;
  std::int16_t front = 0;
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    front = std::min(front, GetTrackLayer(track));
    OSType type = 0;
    Fixed width = 0, height = 0;
    GetMediaHandlerDescription(GetTrackMedia(track), &type, nullptr, nullptr);
    GetTrackDimensions(track, &width, &height);
    if (type == 'vide') showPixelsAsMeant(track);
    if ((type == 'text' || type == 'sbtl') && (width == 0 || height == 0)) texts.push_back(track);
  }
  Rect picture;
  GetMovieNaturalBoundsRect(movie, &picture);
  if (EmptyRect(&picture)) return;
  for (const Track track : texts) showTextBelow(track, picture, static_cast<std::int16_t>(front - 1));
}

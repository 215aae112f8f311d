/*
 * Makes tracks whose samples lie in a handle in memory, and reads back what the screen shows as
 * colours or letters. A MemoryTrack makes its track, media and data at once; each add() then
 * appends one sample to the media and one edit to the track, so that samples play in the order
 * they were added.
 */
#include "tests/movie/video.h"

#include "host/grevel/port_state.h"
#include "host/grevel/simulatedscreen.h"
#include "tests/support/described_image.h"

namespace {

// The reference is a handle whose contents are the data handle itself, not the data.
Handle memoryReference(Handle data) {
  Handle reference = nullptr;
  QRMemPtrToHand(&data, &reference, sizeof data);
  return reference;
}

}  // namespace

MemoryTrack::MemoryTrack(Movie movie, OSType type, const Rect& rect, std::int16_t layer, Handle dataRef,
                         OSType dataRefType)
    : track(NewMovieTrack(movie, (rect.right - rect.left) << 16, (rect.bottom - rect.top) << 16, 0)),
      data_(QRMemNewHandle(0)) {
  const OwnedHandle reference(memoryReference(data_));
  // The media gets the movie's time scale, so a duration means the same in both and add() can use
  // one number for sample and edit.
  media = NewTrackMedia(track, type, GetMovieTimeScale(movie), dataRef ? dataRef : Handle{reference},
                        dataRef ? dataRefType : 'hndl');
  EXPECT_NE(media, nullptr) << GetMoviesError();
  MatrixRecord matrix = identityMatrix;
  // Multiplied, not shifted, as left and top may be negative.
  TranslateMatrix(&matrix, rect.left * 0x10000, rect.top * 0x10000);
  SetTrackMatrix(track, &matrix);
  SetTrackLayer(track, layer);
}

void MemoryTrack::add(Handle description, const std::string& data, TimeValue duration) const {
  ASSERT_EQ(BeginMediaEdits(media), noErr);
  TimeValue64 time = 0;
  ASSERT_EQ(AddMediaSample2(media, data.data(), static_cast<Size>(data.size()), duration, 0,
                            reinterpret_cast<SampleDescriptionHandle>(description), 1, 0, &time),
            noErr);
  ASSERT_EQ(EndMediaEdits(media), noErr);
  // The time is where the sample landed in the media; -1 puts the edit at the end of the track.
  ASSERT_EQ(InsertMediaIntoTrack(track, -1, static_cast<TimeValue>(time), duration, 0x10000), noErr);
}

void MemoryTrack::add(const std::vector<RGBColor>& colors, TimeValue duration) const {
  const DescribedImage description(static_cast<std::int16_t>(colors.size()));
  std::string pixels;
  for (const RGBColor& c : colors) {
    // Four bytes a pixel, an unused one first, then the upper half of each colour: red is 0, 255,
    // 0, 0.
    for (const int channel : {0, c.red >> 8, c.green >> 8, c.blue >> 8}) pixels += static_cast<char>(channel);
  }
  add(description, pixels, duration);
}

namespace {

RGBColor pixel(CGrafPtr port, int h, int v) {
  const SavedWorld saved;
  // The port has to be current before LocalToGlobal, which converts from the current port. The
  // pixel is then read from the main device, so it is what the screen shows there; the former port
  // comes back at the end.
  SetGWorld(port, nullptr);
  Point point{static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)};
  LocalToGlobal(&point);
  RGBColor color;
  GetPixel(*(*GetMainDevice())->pixMap, point.h, point.v, &color);
  return color;
}

}  // namespace

RGBColor pixel(CGrafPtr port) { return pixel(port, 0, 0); }

// Each row ends with a line break: a red and a green pixel side by side give "rg\n".
std::string screen(CGrafPtr port, int width, int height) {
  std::string all;
  for (int v = 0; v < height; ++v) {
    for (int h = 0; h < width; ++h) {
      const RGBColor color = pixel(port, h, v);
      all += color == white   ? '.'
             : color == black ? 'k'
             : color == red   ? 'r'
             : color == green ? 'g'
             : color == blue  ? 'b'
                              : '?';
    }
    all += '\n';
  }
  return all;
}

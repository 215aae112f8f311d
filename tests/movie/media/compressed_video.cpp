// Video whose frames a codec decompresses.
#include "host/grevel.h"
#include "kinemo/calls/image_codec.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// The first byte of a frame chooses the next colour, or with 'k' the first one: frames build on each other.
const RGBColor colors[] = {red, green, blue, black};
int current = 0, decompressed = 0;

OSErr prepare(Word, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}
OSErr draw(Word, CodecDecompressParams* parameters) {
  ++decompressed;
  current = *parameters->data == 'k' ? 0 : current + 1;
  RGBForeColor(&colors[current]);
  PaintRect(&parameters->destinationRect);
  return noErr;
}
constexpr ComponentOperation operations[] = {{ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

void addFrame(const MemoryTrack& track, char data) {
  const DescribedImage description(4, 4, 'next', 24);
  TimeValue64 time = 0;
  BeginMediaEdits(track.media);
  ASSERT_EQ(AddMediaSample2(track.media, &data, 1, 100, 0, description, 1,
                            data == 'k' ? 0u : std::uint32_t{sampleIsNotSync}, &time),
            noErr);
  EndMediaEdits(track.media);
  ASSERT_EQ(InsertMediaIntoTrack(track, -1, static_cast<TimeValue>(time), 100, 0x10000), noErr);
}

}  // namespace

TEST(CompressedVideo, ShowsFramesThatBuildOnOthers) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  for (const char frame : {'k', 'd', 'd', 'd', 'k', 'd'}) addFrame(track, frame);
  const struct {
    TimeValue time;
    const char* shown;
    int needed;  // frames
  } steps[] = {{250, "b\n", 3}, {350, "k\n", 1}, {150, "g\n", 2}, {550, "g\n", 2}, {450, "r\n", 1}};
  for (const auto& [time, shown, needed] : steps) {
    decompressed = 0;
    SetMovieTimeValue(movie, time);
    MoviesTask(movie, 0);
    EXPECT_EQ(screen(movie.port, 1, 1), shown) << time;
    EXPECT_EQ(decompressed, needed) << time;
  }
}

TEST(CompressedVideo, IsNotDecompressedForAHiddenWindow) {
  RegisterComponent({{'imdc', 'next', 'test', 0, 0}, 1, "Next Colour", operations, {}});
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 1});
  for (const char frame : {'k', 'd', 'd'}) addFrame(track, frame);
  MoviesTask(movie, 0);
  const RgnHandle visible = NewRgn(), nothing = NewRgn();
  GetPortVisRgn(movie.port, visible);
  SetPortVisRgn(movie.port, nothing);
  decompressed = 0;
  SetMovieTimeValue(movie, 250);
  MoviesTask(movie, 0);
  EXPECT_EQ(decompressed, 0);
  SetPortVisRgn(movie.port, visible);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(screen(movie.port, 1, 1), "b\n");
  DisposeRgn(visible);
  DisposeRgn(nothing);
}

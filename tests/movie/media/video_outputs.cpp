// Films on a device beside their port.
#include "host/grevel/owned_world.h"
#include "kinemo/calls/video_output.h"
#include "kinemo/play_hints.h"
#include "tests/movie/video.h"

namespace {

// The component's function can take no argument of the test's own, so the world it hands out lies
// here and must be set before the movie asks for it.
GWorldPtr device = nullptr;
OSErr getWorld(Word, GWorldPtr* world) {
  *world = device;
  return noErr;
}
constexpr ComponentOperation operations[] = {{KMVideoOutputGetGWorldSelector, receiveCall<getWorld>}};

std::string colorsOfRow(GWorldPtr world, int row) {
  const PixMapHandle map = GetPortPixMap(world);
  LockPixels(map);
  std::string letters;
  for (std::int16_t h = 0; h < (**map).bounds.right; ++h) {
    RGBColor color;
    GetPixel(*map, h, static_cast<std::int16_t>(row), &color);
    letters += color == red ? 'r' : color == green ? 'g' : color == blue ? 'b' : '.';
  }
  return letters;
}

}  // namespace

TEST(VideoOutputs, ShowAFilmBesideItsPortAsLargeAsItFits) {
  const ComponentRegistration registration{{'vout', 'test', 'test', 0, 0}, 1, "Output", operations, {}};
  OwnedInstance output(OpenComponent(RegisterComponent(registration)));
  const Rect bounds{0, 0, 6, 8};
  OwnedWorld world;
  NewGWorld(&device, 32, &bounds, nullptr, nullptr, 0);
  world.reset(device);
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 2});
  track.add({red, red}, 100);
  track.add({green, green}, 100);
  SetMovieVideoOutput(movie, output);
  MoviesTask(movie, 0);
  // The film is 2 by 1 and the device 8 by 6. The width allows a factor of 4, which makes it 8 by
  // 4 and leaves one row free above and one below, so red covers rows 1 to 4.
  EXPECT_EQ(colorsOfRow(device, 0), "........");
  EXPECT_EQ(colorsOfRow(device, 1), "rrrrrrrr");
  EXPECT_EQ(colorsOfRow(device, 4), "rrrrrrrr");
  EXPECT_EQ(colorsOfRow(device, 5), "........");
  EXPECT_EQ(pixel(movie.port), red) << "the window has it too";

  SetMovieTimeValue(movie, 100);
  MoviesTask(movie, 0);
  EXPECT_EQ(colorsOfRow(device, 2), "gggggggg");
  // Closes the output while its world lives on. The film then goes back to red, and green on the
  // device shows that nothing is drawn there any more.
  output.reset();
  SetMovieTimeValue(movie, 0);
  MoviesTask(movie, 0);
  EXPECT_EQ(colorsOfRow(device, 2), "gggggggg");
  EXPECT_EQ(pixel(movie.port), red) << "the window goes on without the device";
}

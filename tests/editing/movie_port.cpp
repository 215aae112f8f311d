/*
 * Points a movie at an offscreen world of 2 by 2 pixels and reads its corner pixel at times 0 and
 * 10, expecting red, then green.
 */
#include "kinemo/movie_port.h"
#include "tests/editing/film.h"

// Programs without a screen draw their movies into memory.
TEST(MoviePort, CanBeMemoryOfTheClient) {
  Film film("rg");
  CGrafPtr before = nullptr;
  GetMovieGWorld(film, &before, nullptr);
  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, 2, 2};
  ASSERT_EQ(NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0), noErr);
  LockPixels(GetPortPixMap(world));
  SetMovieGWorld(film, world, nullptr);
  CGrafPtr now = nullptr;
  GetMovieGWorld(film, &now, nullptr);
  EXPECT_EQ(now, world);
  for (const auto& [time, color] : {std::pair{0, red}, std::pair{10, green}}) {
    SetMovieTimeValue(film, time);
    UpdateMovie(film);
    MoviesTask(film, 0);
    RGBColor drawn;
    GetPixel(*GetPortPixMap(world), 0, 0, &drawn);
    EXPECT_EQ(drawn, color) << time;
  }
  // The movie gets its old port back first, since the world it drew into is gone after the next
  // line.
  SetMovieGWorld(film, before, nullptr);
  DisposeGWorld(world);
  EXPECT_EQ(film.plays(), "rg");
}

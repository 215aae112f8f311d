// Pictures that no installed codec reads.
#include <cstring>

#include "host/grevel.h"
#include "host/grevel/simulatedscreen.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

// Rect lists top, left, bottom, right, so this is 260 wide and 120 high. As it starts at 0, 0,
// bottom and right also serve as height and width in the loops and the last count.
constexpr Rect place{0, 0, 120, 260};

int darkPixels(CGrafPtr port) {
  int count = 0;
  for (std::int16_t v = 0; v < place.bottom; ++v) {
    for (std::int16_t h = 0; h < place.right; ++h) {
      RGBColor color;
      GetPixel(*GetPortPixMap(port), h, v, &color);
      count += color.green < 0x4000;
    }
  }
  return count;
}

}  // namespace

TEST(MissingDecoder, IsToldOnceWhereItIsSeenAndNotInMemory) {
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  const CGrafPtr window = NewScreenPort(&place);
  const MemoryTrack track(movie, 'vide', place);
  // Two pictures of 50 units each: the second one runs from 50 to 100, so that time 60 falls in
  // it.
  for (int i = 0; i < 2; ++i) track.add(DescribedImage(260, 120, 'none', 24), "data", 50);
  const auto draw = [&](CGrafPtr port) {
    SetMovieGWorld(movie, port, nullptr);
    SetMovieBox(movie, &place);
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    return darkPixels(port);
  };
  const int withoutName = draw(window);
  EXPECT_GT(withoutName, 200) << "letters";
  const OwnedHandle title(NewHandle(8));
  std::memcpy(*Handle{title}, "MMMMMMMM", 8);
  ASSERT_EQ(AddUserDataText(GetMovieUserData(movie), title, "\251nam"_code, 1, 0), noErr);
  EXPECT_NE(draw(window), withoutName) << "the film's name";

  // The next picture has nothing new to say.
  SetGWorld(window, nullptr);
  // The window is black beforehand, so light pixels from the second picture would lower the count
  // from 120 * 260 = 31200.
  PaintRect(&place);
  SetMovieTimeValue(movie, 60);
  MoviesTask(movie, 0);
  EXPECT_EQ(darkPixels(window), place.bottom * place.right);

  GWorldPtr memory = nullptr;
  ASSERT_EQ(NewGWorld(&memory, 32, &place, nullptr, nullptr, 0), noErr);
  SetGWorld(memory, nullptr);
  // From a white start, a single dark pixel would show that the message was drawn in memory too.
  EraseRect(&place);
  EXPECT_EQ(draw(memory), 0);
  DisposeMovie(movie);
  DisposeGWorld(memory);
  DisposePort(window);
  ExitMovies();
}

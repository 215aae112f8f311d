// A large film on the user's desktop: in its window, on the whole display, and in its window again.
#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/events.h"
#include "host/files.h"
#include "host/new_windows.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/easy/tracks.h"
#include "kinemo/easy/windows.h"
#include "kinemo/full_screen.h"
#include "tests/movie/video.h"
#include "tests/support/host_folder.h"
#include "tests/support/virtual_display.h"

int runMovieWindow(int count, char** arguments);

namespace {

constexpr int width = 1920, height = 1080;

// Puts the film together in memory and flattens it into a file that the program can open by its
// path. The toolbox is left again at the end, before that program starts.
std::string makeFilm() {
  const std::string path = (scratchFolder() / "film.mov").string();
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack track(movie, 'vide', {0, 0, height, width});
  // Durations count in units of the movie's time scale, so this is 100 seconds, long enough for
  // the film to last through the test.
  track.add({red, green}, 100 * GetMovieTimeScale(movie));
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  // Flattening returns a movie for the new file; it is not needed, and the file stays when it is
  // disposed of.
  DisposeMovie(FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, 0));
  DisposeMovie(movie);
  ExitMovies();
  return path;
}

// What the user sees and does while the program's own loop runs.
void useFilm(const VirtualDisplay& display) {
  const WindowRef window = FrontWindow();
  Rect place;
  GetWindowBounds(window, contentRegion, &place);
  EXPECT_EQ(place.right - place.left, width);
  EXPECT_GT(place.bottom - place.top, height) << "room for the controller";
  // Looks near opposite corners of the picture, red at the upper left and green at the lower
  // right, so a film that is cut off or shifted fails. Near the bottom edge there must be neither
  // black nor the film's green, but the controller.
  const auto isSeen = [&] {
    const int bar = display.pixel(place.left + width / 2, place.bottom - 2);
    return display.pixel(place.left + 2, place.top + 2) == 0xFF0000 &&
           display.pixel(place.right - 3, place.top + height - 3) == 0x00FF00 && bar != 0 && bar != 0x00FF00;
  };
  EXPECT_TRUE(becomes(isSeen));

  // The display's own size, and a smaller one, which is enlarged.
  for (const bool isSmaller : {false, true}) {
    void* state = nullptr;
    // Zeros ask for the size the display has, and the call writes it back: 2560 by 1440. The
    // smaller size has half of each, so its picture is doubled and must still reach pixel (2559,
    // 1439).
    std::int16_t columns = isSmaller ? 1280 : 0, rows = isSmaller ? 720 : 0;
    WindowRef whole = nullptr;
    const std::uint32_t flags = isSmaller ? FullScreenFlags{} : fullScreenCaptureDisplay;
    ASSERT_EQ(BeginFullScreen(&state, nullptr, &columns, &rows, &whole, &blue, flags), noErr);
    EXPECT_EQ(columns, isSmaller ? 1280 : 2560);
    EXPECT_EQ(rows, isSmaller ? 720 : 1440);
    bool wasWhite = false;
    EXPECT_TRUE(becomes([&] {
      const std::uint32_t corner = display.pixel(2559, 1439);
      // Remembers white from any look, since a flash before the blue would be gone by the time the
      // condition holds.
      wasWhite |= corner == 0xFFFFFF;
      return display.pixel(0, 0) == 0x0000FF && corner == 0x0000FF;
    }));
    EXPECT_FALSE(wasWhite) << "before the first picture";
    EXPECT_EQ(EndFullScreen(state, 0), noErr);
    EXPECT_TRUE(becomes(isSeen)) << "the film's window is there again";
    Rect after;
    GetWindowBounds(window, contentRegion, &after);
    EXPECT_EQ(after, place);
  }
}

}  // namespace

TEST(FilmOnDesktop, IsSeenWholeAndFillsTheDisplay) {
  // Static, so that the lambda below can use it without a capture and still pass as a plain
  // function.
  static const VirtualDisplay display("2560x1440");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  const auto use = [](EventLoopTimerRef, void*) {
    useFilm(display);
    QuitApplicationEventLoop();
  };
  std::string name = "film_on_desktop", file = makeFilm();
  // Set before the program starts its loop, which then calls it. By quitting that loop it lets
  // runMovieWindow return.
  InstallEventLoopTimer(GetMainEventLoop(), 0.3, 0, use, nullptr, nullptr);
  // Like the arguments of main: writable strings with a null after the last.
  char* arguments[] = {name.data(), file.data(), nullptr};
  EXPECT_EQ(runMovieWindow(2, arguments), 0);
}

// The clock waits for the desktop, which takes a moment to show a new window.
TEST(FilmOnDesktop, BeginsWithItsFirstPictureInSight) {
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack track(movie, 'vide', {0, 0, 200, 400});
  track.add({red}, 100 * GetMovieTimeScale(movie));
  EXPECT_EQ(UXMovieViewPlay(easy::showInWindow(movie, "film")), noErr);
  // No events are handled between the call and this look, so playing itself has to wait until the
  // picture is on the display.
  EXPECT_EQ(display.pixel(400, 250), 0xFF0000) << "before the program has looked for events";
  EXPECT_NE(GetMovieRate(movie), 0);
  DisposeMovie(movie);
  ExitMovies();
}

TEST(FilmOnDesktop, DoesNotWaitForAWindowThatItsDisplayCannotShow) {
  const VirtualDisplay display("800x600", false);
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb";
  EnterMovies();
  constexpr Rect content{0, 0, 10, 30000};  // newer machines show as much of it as they can, at once
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  // The window is 30000 wide on a display of 800, so waiting for all of it would not end by
  // itself. The wait has to give up in less than 0.9 seconds.
  const std::uint64_t begin = HostNanoseconds();
  WaitUntilSeen(GetWindowPort(window));
  EXPECT_LT(HostNanoseconds() - begin, 900'000'000u);
  DisposeWindow(window);
  ExitMovies();
}

TEST(FilmOnDesktop, HasRoomForItsWindowsButtonsHoweverHighItIs) {
  // Fitted below 1000 in height, a film of 100 by 5000 would be less than 20 wide. The width is
  // therefore held at 240, whatever the proportions.
  UXRect frame{{0, 0}, 100, 5000 + 16};
  easy::fitOnScreen(frame, 16);
  EXPECT_EQ(frame.width, 240);
  EXPECT_LT(frame.height, 1000);
}

// Films are mostly larger than the points that such a display has.
TEST(FilmOnDesktop, KeepsItsPixelsWhereAPointHasSeveral) {
  setenv("HALDEN_SCALE", "2", 1);
  const VirtualDisplay display("800x600");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  EnterMovies();
  // The place is half the frame each way, 100 by 40 points for 200 by 80 pixels. With two pixels
  // to a point, each pixel of the picture gets one of its own.
  constexpr Rect frame{0, 0, 80, 200}, place{10, 10, 50, 110}, content{100, 100, 200, 250};
  GWorldPtr stripes = nullptr;
  ASSERT_EQ(NewGWorld(&stripes, 32, &frame, nullptr, nullptr, 0), noErr);
  SetGWorld(stripes, nullptr);
  EraseRect(&frame);
  // Black lines in the even columns, white between them: any scaling on the way would blend them
  // into grey.
  for (std::int16_t h = 0; h < frame.right; h += 2) {
    MoveTo(h, 0);
    LineTo(h, frame.bottom);
  }
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  SetPortWindowPort(window);
  const PixMapHandle pixels = GetPortPixMap(stripes);
  ImageDescriptionHandle description = nullptr;
  ASSERT_EQ(MakeImageDescriptionForPixMap(pixels, &description), noErr);
  EXPECT_EQ(DecompressImage(GetPixBaseAddr(pixels), description, GetPortPixMap(GetWindowPort(window)), &frame,
                            &place, copyMode, nullptr),
            noErr);
  // The picture begins at point 100 + 10, which is pixel 220. Pixel 240 is thus its column 20,
  // even and black, and 241 is odd and white.
  EXPECT_TRUE(becomes([&] { return display.pixel(240, 240) == 0 && display.pixel(241, 240) == 0xFFFFFF; }));
  QRMemDisposeHandle(reinterpret_cast<Handle>(description));
  DisposeGWorld(stripes);
  ExitMovies();
}

// Where a track shows through another one, all are put together in memory before they come to the window.
TEST(FilmOnDesktop, IsSharpUnderItsTextsTooAndTheyAreAsWell) {
  setenv("HALDEN_SCALE", "2", 1);
  const VirtualDisplay display("800x600");
  if (!display.isThere()) GTEST_SKIP() << "no Xvfb or no openbox";
  EnterMovies();
  constexpr Rect frame{0, 0, 160, 400}, place{0, 0, 80, 200}, content{100, 100, 200, 300};
  // Stripes one pixel wide in the left half, plain black in the right, where the letters are to
  // stand.
  std::vector<RGBColor> stripesThenBlack(400, black);
  for (std::size_t i = 1; i < 200; i += 2) stripesThenBlack[i] = white;
  const Movie movie = NewMovie(newMovieActive);
  const MemoryTrack film(movie, 'vide', frame);
  film.add(stripesThenBlack, 600);
  const easy::Memory memory;
  const Track texts = easy::newTrack(movie, 'text', 400, 80, 600, "", &memory);
  TextDescription look{};
  look.fontSize = 36;
  look.alignment = alignTextRight;
  look.color = white;
  easy::addText(texts, look, "llllll", 600, "");
  // Black becomes transparent, so the film shows around the letters and the two tracks have to be
  // combined.
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(texts)), transparentMode, &black);
  // Half the film's size in points, so again one pixel of the display for each of the film.
  SetMovieBox(movie, &place);

  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &content, &window), noErr);
  ShowWindow(window);
  SetMovieGWorld(movie, GetWindowPort(window), nullptr);
  // Edges lie at even places and at odd ones, where what is enlarged has them only between points. The desktop may
  // still be moving the window.
  const auto isSharp = [&](int left, int right) {
    const auto level = [&](int column) { return static_cast<int>(display.pixel(column, 215) & 0xFF); };
    int edges[2] = {};
    // Counts steps of more than 160 out of 255 apart for even and odd columns. A doubled picture
    // would have them at columns of one kind only, so both counts must exceed 1.
    for (int h = left; h < right; ++h) edges[h % 2] += std::abs(level(h) - level(h + 1)) > 160;
    return edges[0] > 1 && edges[1] > 1;
  };
  // Draws again before each look, as a picture drawn while the window was moving may be lost.
  EXPECT_TRUE(becomes([&] {
    UpdateMovie(movie);
    MoviesTask(movie, 0);
    return isSharp(240, 250);
  })) << "the film";
  // The content ends at point 300, which is pixel 600, and the text is aligned to the right, so
  // its last letters lie in these columns.
  EXPECT_TRUE(becomes([&] { return isSharp(540, 598); })) << "the letters";
  DisposeMovie(movie);
  ExitMovies();
}

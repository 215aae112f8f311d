// Plays a movie in a window, with its controller under it: movie_window FILE
#include <kinemo/kinemo.h>

#include <cstring>

// Plays the file named on the command line in a window as large as its view wants to be. main
// starts the library, makes a movie from the path and hands it on; showInWindow comes back only
// when the event loop ends, and then the library is closed. Wrong arguments or a failed start
// return 2, later errors 1.
static OSErr showInWindow(Movie movie) {
  UXViewRef view = nullptr;
  const auto usual = movieViewShowsController | movieViewIsServed | movieViewTakesKeys;
  if (const OSErr error = UXMovieViewCreate(movie, usual, &view)) return error;
  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  // A Rect is top, left, bottom, right, so the height comes before the width.
  const Rect content{0, 0, static_cast<std::int16_t>(best.height), static_cast<std::int16_t>(best.width)};
  WindowRef window = nullptr;
  CreateNewWindow(documentWindow, windowHasStandardHandler | windowHasCloseBox | windowIsCompositing,
                  &content, &window);
  RepositionWindow(window, nullptr, centerOnMainScreen);
  UXViewAddSubview(UXViewGetRoot(window), view);
  UXViewSetFrame(view, &best);
  UXViewRelease(view);  // the window has it now
  ShowWindow(window);
  RunApplicationEventLoop();  // until the window is closed
  return noErr;
}

int main(int count, char** arguments) {
  if (count != 2 || EnterMovies() != noErr) return 2;
  Handle file = nullptr;
  OSType type = 0;
  KMNewDataReferenceFromFullPath(arguments[1], std::strlen(arguments[1]), posixPathStyle, 0, &file, &type);
  Movie movie = nullptr;
  OSErr error = NewMovieFromDataRef(&movie, newMovieActive, nullptr, file, type);
  if (error == noErr) error = showInWindow(movie);
  ExitMovies();
  return error == noErr ? 0 : 1;
}

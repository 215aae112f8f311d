// Plays a movie in a window, with its controller under it: play FILE
#include "easy.h"

static void showInWindow(Movie movie) {
  UXViewRef view = nullptr;
  easy::check(
      UXMovieViewCreate(movie, movieViewShowsController | movieViewIsServed | movieViewTakesKeys, &view));
  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  easy::fitOnScreen(best);
  const Rect content{0, 0, static_cast<std::int16_t>(best.height), static_cast<std::int16_t>(best.width)};
  WindowRef window = nullptr;
  easy::check(CreateNewWindow(
      documentWindow, windowHasStandardHandler | windowHasCloseBox | windowIsCompositing, &content, &window));
  RepositionWindow(window, nullptr, centerOnMainScreen);
  UXViewAddSubview(UXViewGetRoot(window), view);
  UXViewSetFrame(view, &best);
  UXViewRelease(view);  // the window has it now
  easy::tellErrors(view);
  ShowWindow(window);
  UXMovieViewPlay(view);
  RunApplicationEventLoop();  // until the window is closed; without a display: until Ctrl-C
}

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "play FILE\n"), 2;
  return easy::run([&] { showInWindow(easy::open(arguments[1], newMovieIdleImportOK)); });
}

// Plays a movie in a window, with its controller under it: play FILE
#include <host/window_server.h>

#include "easy.h"

static void showInWindow(Movie movie, const std::string& title) {
  UXViewRef view = nullptr;
  easy::check(
      UXMovieViewCreate(movie, movieViewShowsController | movieViewIsServed | movieViewTakesKeys, &view));
  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  easy::fitOnScreen(best, UXMovieViewGetControllerBarSize(view).height);
  const Rect content{0, 0, static_cast<std::int16_t>(best.height), static_cast<std::int16_t>(best.width)};
  WindowRef window = nullptr;
  easy::check(CreateNewWindow(
      documentWindow, windowHasStandardHandler | windowHasCloseBox | windowIsResizable | windowIsCompositing,
      &content, &window));
  easy::setTitle(window, title);
  SetWindowBackground(window, {0, 0, 0});  // beside a film of other proportions
  RepositionWindow(window, nullptr, centerOnMainScreen);
  UXViewAddSubview(UXViewGetRoot(window), view);
  UXViewRelease(view);  // the window has it now
  easy::fillWindow(view);
  easy::tellErrors(view);
  ShowWindow(window);
  UXMovieViewPlay(view);
  RunApplicationEventLoop();  // until the window is closed; without a display: until Ctrl-C
}

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "play FILE\n"), 2;
  const std::string file = arguments[1];
  return easy::run(
      [&] { showInWindow(easy::open(file, newMovieIdleImportOK), file.substr(file.rfind('/') + 1)); });
}

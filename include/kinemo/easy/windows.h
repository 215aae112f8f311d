// A movie in a window of its own. The parts are here for programs whose windows have more in them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "host/cut.h"
#include "host/displays.h"
#include "host/events.h"
#include "host/mirel/owned.h"
#include "host/theme.h"
#include "host/window_server.h"
#include "kinemo/easy/movies.h"

namespace easy {

// A film with its controller's bar below, in proportion: smaller where the main screen has no room for it, and larger
// where the window would have none for its title and buttons.
inline void fitOnScreen(UXRect& frame, float barHeight) {
  constexpr float edges = 60;  // the window's title, and what the desktop has at its edges
  GDHandle device = nullptr;
  DMGetGDeviceByDisplayID(PVMainDisplayID(), &device, false);
  const Rect screen = (*device)->rect;
  const float width = float(screen.right - screen.left),
              height = float(screen.bottom - screen.top) - edges - barHeight;
  constexpr float leastWidth = 240;
  const float scale =
      std::min({std::max(1.f, leastWidth / std::max(frame.width, 1.f)), width / std::max(frame.width, 1.f),
                height / std::max(frame.height - barHeight, 1.f)});
  frame.width =
      std::max(std::floor(frame.width * scale), leastWidth);  // beside a very high film there is room
  frame.height = std::floor((frame.height - barHeight) * scale) + barHeight;
}

// In UTF-8.
inline void setTitle(WindowRef window, const std::string& title) {
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, title.c_str(), encodingUTF8));
  if (text) SetWindowTitleWithMRString(window, text);
}

// Lets a movie view fill its window, also when that gets another size or the view another film: the controller's bar at
// the bottom, and above it the film, as large as its proportions allow.
inline void fillWindow(UXViewRef movieView) {
  const auto place = [](EventHandlerCallRef, EventRef, Word data) {
    const auto view = data.to<UXViewRef>();
    UXRect room{}, film{};
    UXViewGetBounds(UXViewGetSuperview(view), &room);
    UXViewGetOptimalBounds(view, &film);
    const float bar = UXMovieViewGetControllerBarSize(view).height;
    UXViewSetFrame(view, &room);
    // Where the film shows nothing, as around a smaller clip, it looks as beside it.
    RGBColor beside{};
    GetWindowBackground(UXViewGetWindow(view), &beside);
    const ARGBColor ground{0xFFFF, beside.red, beside.green, beside.blue};
    KMSetMovieProperty(UXMovieViewGetMovie(view), 'visu', 'mbxc', sizeof ground, &ground);
    room.height = std::max(room.height - bar, 0.f);
    film.height -= bar;
    if (film.height <= 0 || film.width <= 0) return OSErr{eventNotHandledErr};  // there is only sound
    const float scale = std::min(room.width / film.width, room.height / film.height);
    film.width = std::round(film.width * scale);
    film.height = std::round(film.height * scale);
    film.origin = {std::floor((room.width - film.width) / 2), std::floor((room.height - film.height) / 2)};
    // The view itself would make the film as wide as its bar.
    for (UXViewRef part = UXViewGetFirstSubview(view); part; part = UXViewGetNextView(part)) {
      UXRect frame{};
      UXViewGetFrame(part, &frame);
      if (frame.origin.y < room.height) UXViewSetFrame(part, &film);
    }
    return OSErr{eventNotHandledErr};  // others may want to know it too
  };
  place(nullptr, nullptr, movieView);
  // Its own drawing is a frame that says who gets the keys. Here there is nobody else.
  const auto drawNoFrame = [](EventHandlerCallRef, EventRef, Word) { return OSErr{noErr}; };
  InstallEventHandler(GetControlEventTarget(movieView), drawNoFrame, controlDraw, 0, nullptr);
  InstallEventHandler(GetControlEventTarget(movieView), place, movieViewGotMovie, movieView, nullptr);
  InstallEventHandler(GetWindowEventTarget(UXViewGetWindow(movieView)), place, windowBoundsChanged, movieView,
                      nullptr);
}

// A server may go away while its film plays in a view. Then this is told too.
inline void tellErrors(UXViewRef movieView) {
  const MCActionFilterWithRefConUPP tell = [](Word controller, Word action, Word state, Word) {
    const Word movie = MCGetIndMovie(controller.to<ComponentInstance>(), 0);
    if (action == Word(controllerLoadStateChanged) && state.to<std::int32_t>() < 0)
      tellWhatIsMissing(movie.to<Movie>(), sourceOf(movie.to<Movie>()));
    return ComponentResult{0};  // the controller goes on
  };
  MCSetActionFilterWithRefCon(UXMovieViewGetMovieController(movieView), tell, 0);
}

// Shows the movie with its controller under it. The window owns the view, and goes when the user closes it: then
// the program's event loop ends.
inline UXViewRef showInWindow(Movie movie, const std::string& title) {
  UXViewRef view = nullptr;
  check(UXMovieViewCreate(movie, movieViewShowsController | movieViewIsServed | movieViewTakesKeys, &view));
  UXRect best{};
  UXViewGetOptimalBounds(view, &best);
  fitOnScreen(best, UXMovieViewGetControllerBarSize(view).height);
  const Rect content = rectOf(0, 0, std::lround(best.height), std::lround(best.width));
  WindowRef window = nullptr;
  check(CreateNewWindow(
      documentWindow, windowHasStandardHandler | windowHasCloseBox | windowIsResizable | windowIsCompositing,
      &content, &window));
  setTitle(window, title);
  SetWindowBackground(window, {0, 0, 0});  // beside a film of other proportions
  RepositionWindow(window, nullptr, centerOnMainScreen);
  // The next film must not hide this one.
  if (const WindowRef front = FrontWindow()) RepositionWindow(window, front, cascadeOnParentScreen);
  UXViewAddSubview(UXViewGetRoot(window), view);
  UXViewRelease(view);  // the window has it now
  fillWindow(view);
  tellErrors(view);
  ShowWindow(window);
  return view;
}

// Until the window is closed; without a display, or in a program that has started SDL's video itself, unseen to the
// film's end.
inline void playInWindow(Movie movie, const std::string& title) {
  if (!canUserAnswer()) {
    std::fprintf(
        stderr,
        "There is no display, or this program has started SDL's video: \u201c%s\u201d plays unseen.\n",
        title.c_str());
    return play(movie);
  }
  UXMovieViewPlay(showInWindow(movie, title));
  RunApplicationEventLoop();
}

}  // namespace easy

#include "host/desk/display.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <system_error>
#include <thread>
#include <vector>

#include "host/desk/desktop_window.h"
#include "host/desk/display_connection.h"
#include "host/desk/display_cursor.h"
#include "host/desk/input.h"
#include "host/desk/library.h"
#include "host/desk/machine_window.h"
#include "host/desk/points.h"
#include "host/ferrow/input.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screen_use.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/plavo/screen_saver.h"

namespace {

// Whoever begins to draw gets a moment to draw the rest, or half a picture would be seen. All in microseconds.
constexpr Uint64 second = 1'000'000, drawingTime = 5'000;
Uint64 now() {
  return static_cast<Uint64>(std::chrono::duration_cast<std::chrono::microseconds>(
                                 std::chrono::steady_clock::now().time_since_epoch())
                                 .count());
}
constexpr std::chrono::seconds patience{2};

// What the display's thread has in common with others, which never wait for it long: its window system may
// have stopped, or gone.
struct Shared {
  enum State { starting, running, refused, ended, gone };

  Mutex mutex;
  std::condition_variable changed;
  State state GUARDED_BY(mutex) = starting;
  std::vector<std::function<void()>> jobs GUARDED_BY(mutex);
  std::vector<Rect> displays GUARDED_BY(mutex);
  std::atomic<bool> isEnding = false;
  const int wakeUp = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
  const pid_t process = getpid();

  void become(State next) {
    const Lock lock(mutex);
    state = next;
    changed.notify_all();
  }
  bool isRunning() {
    const Lock lock(mutex);
    return state == running;
  }
};
Shared& shared() {
  static Lasting<Shared> only;
  return *only;
}

void wake() {
  constexpr std::uint64_t once = 1;
  static_cast<void>(!write(shared().wakeUp, &once, sizeof once));
}

// Servers and tests have windows that nobody sees.
bool hasUser() { return !isOn("dummy") && !isOn("offscreen"); }

void tellThatItHasGone() {
  shared().become(Shared::gone);
  if (hasUser()) removeInputSource();
  desktopHasGone();
}

std::vector<SDL_Rect> displaysKnown() {
  std::vector<SDL_Rect> known;
  for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i) {
    SDL_Rect bounds;
    if (SDL_GetDisplayBounds(i, &bounds) == 0) known.push_back(bounds);
  }
  return known;
}

// The main one is where the coordinates begin, though users may have named another one. Where displays of
// different heights stand side by side there may be none: then it is the first, which the user has named.
std::vector<Rect> placesOf(const std::vector<SDL_Rect>& displays) {
  std::vector<Rect> places;
  for (const SDL_Rect& each : displays) {
    if (each.x < 0 || each.y < 0) continue;
    const Rect rect = toPoints(each);
    places.insert(rect.top == 0 && rect.left == 0 ? places.begin() : places.end(), rect);
  }
  if (places.empty()) places.push_back({0, 0, 768, 1024});
  return places;
}

// People plug in a display, or turn one.
void noteDisplays(const std::vector<SDL_Rect>& displays) {
  if (displays.empty()) return;
  const std::vector<Rect> places = placesOf(displays);
  {
    const Lock lock(shared().mutex);
    if (places == shared().displays) return;
    shared().displays = places;
  }
  displaysHaveChanged();
}

// SDL gives the connection only with a window.
void withAnyWindow(auto action) {
  SDL_Window* const hidden = SDL_CreateWindow("", 0, 0, 100, 1, SDL_WINDOW_HIDDEN | SDL_WINDOW_ALLOW_HIGHDPI);
  if (!hidden) return;
  action(hidden);
  SDL_DestroyWindow(hidden);
}

// On Wayland the first picture loads what draws, and has code made for it. Whoever ends the program meanwhile takes that
// away while it works. So it is done before anybody goes on, for the window that comes first.
void drawOnce() {
  std::unique_ptr<MachineWindow> first = takeWindow("", {0, 0, 100, 100}, 0);
  if (!first) return;
  if (first->pixels.get()) first->pixels.show({SDL_Rect{0, 0, 1, 1}});
  giveBack(std::move(first));
}

class Display {
 public:
  void run() {
    if (isOn("x11")) connect();
    Uint64 next = 0;
    while (!shared().isEnding && !hasGone_) {
      handleEvents();
      doJobs();
      holdScreenSaver();
      showFrames();
      if (const Uint64 begin = now(); begin >= next && isHalfDrawn()) {
        next = begin + drawingTime;
      } else if (begin >= next) {
        forgetChanges();
        // The next one counts from when this one was due: films would lose pictures that take long to show. And
        // after nothing new, what comes a little late is shown at once.
        const Uint64 due = begin - next < refreshTime_ ? next : begin;
        next = showChanges() ? due + refreshTime_ : begin + drawingTime;
      }
      const bool isAsleep = sleepsUntilChange(wake);
      const bool isWoken = wait(hasEvents() ? 0 : isAsleep ? idleTime() : untilShown(next));
      if (isAsleep && isWoken) next = std::max(next, now() + drawingTime);
    }
    if (hasGone_) return tellThatItHasGone();
    windows_.clear();
    held_.reset();
    forgetWindows();
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    shared().become(Shared::ended);
  }

 private:
  void connect() {
    withAnyWindow([&](SDL_Window* window) {
      connection_ = connectionOf(window);
      watchDisplays(window);
    });
  }

  // The connection doesn't tell of events that came while something was shown.
  static bool hasEvents() {
    SDL_PumpEvents();
    return SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
  }
  static Uint64 untilShown(Uint64 next) {
    const Uint64 time = now();
    return next > time ? next - time : 0;
  }
  // SDL does some things a moment after the event that they belong to. And nobody tells that a film has ended.
  Uint64 idleTime() const {
    if (connection_ < 0) return windows_.empty() ? second / 20 : second / 100;
    return now() < lastEvent_ + second ? second / 10 : 5 * second;
  }

  // Nobody shall see what has been erased and not drawn yet. But some programs begin the next update at once.
  bool isHalfDrawn() {
    const std::uint64_t update = halfDrawnUpdate(), awaited = std::exchange(awaited_, 0);
    if (update == 0 || (awaited != 0 && awaited != update)) return false;
    awaited_ = update;
    return true;
  }

  static void holdScreenSaver() {
    const bool isHeld = isScreenSaverHeld();
    if (isHeld == !SDL_IsScreenSaverEnabled()) return;
    isHeld ? SDL_DisableScreenSaver() : SDL_EnableScreenSaver();
    if (!isHeld && isOn("x11")) withAnyWindow(letScreenSaverReturn);
  }

  // Whether another thread has ended the wait.
  bool wait(Uint64 time) const {
    pollfd files[] = {{shared().wakeUp, POLLIN, 0}, {connection_, POLLIN, 0}};
    const timespec limit{static_cast<std::time_t>(time / second), static_cast<long>(time % second * 1000)};
    ppoll(files, 2, &limit, nullptr);
    std::uint64_t count;
    return read(shared().wakeUp, &count, sizeof count) > 0;
  }

  void doJobs() {
    std::vector<std::function<void()>> jobs;
    {
      const Lock lock(shared().mutex);
      jobs.swap(shared().jobs);
    }
    for (const auto& job : jobs) job();
  }

  static bool changesFrame(Uint8 event) {
    return event == SDL_WINDOWEVENT_SHOWN || event == SDL_WINDOWEVENT_SIZE_CHANGED ||
           event == SDL_WINDOWEVENT_FOCUS_GAINED || event == SDL_WINDOWEVENT_FOCUS_LOST;
  }
  // On Wayland a window's new frame is seen only with the next picture in it, and takes the window's clicks until then.
  // It is drawn a moment after SDL has told why, and nobody tells that.
  void showFrames() {
    if (framesToShow_ == 0 || now() < nextFrame_) return;
    --framesToShow_;
    nextFrame_ = now() + second / 20;
    for (const auto& window : windows_) window->losePicture();
  }

  // --- What the user does

  void handleEvents() {
    SDL_Event event;
    while (SDL_PollEvent(&event)) {
      lastEvent_ = now();
      handle(event);
    }
    for (const auto& window : windows_) {
      window->notePlace();
      window->noteMinimizing();
    }
    forgetRefused();
    if (!isOn("x11")) noteDisplays(displaysKnown());
    const bool isActive = SDL_GetKeyboardFocus();
    if (std::exchange(isActive_, isActive) != isActive) userSwitched(isActive);
  }

  void handle(SDL_Event& event) {
    switch (event.type) {
      case SDL_QUIT:  // without a window's being closed: the window system ends
        hasGone_ = true;
        return;
      case SDL_WINDOWEVENT:
        if (isOn("wayland") && changesFrame(event.window.event)) framesToShow_ = 10;
        if (DesktopWindow* const window = find(event.window.windowID)) handle(event.window, *window);
        return;
      case SDL_SYSWMEVENT:
        noteDisplays(displaysTold(*event.syswm.msg));
        return;
      case SDL_MOUSEMOTION:
        if (const DesktopWindow* const window = find(event.motion.windowID)) {
          const SDL_Point place = window->global(event.motion.x, event.motion.y);
          event.motion.x = place.x;
          event.motion.y = place.y;
          input_.handle(event);
        }
        return;
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        if (DesktopWindow* const window = find(event.button.windowID)) press(event, *window);
        return;
      default:
        input_.handle(event);
    }
  }

  // A window of ours that ends with the keys isn't found any more: then the next one shall have them.
  void handle(const SDL_WindowEvent& event, DesktopWindow& window) {
    if (event.event == SDL_WINDOWEVENT_EXPOSED || event.event == SDL_WINDOWEVENT_SIZE_CHANGED) {
      window.comeIntoSight();
      noteChange();
    } else if (event.event == SDL_WINDOWEVENT_FOCUS_GAINED) {
      hasKeys_ = true;
      isProgramsWish(window.number()) ? raise(*shown_) : window.activate();
    } else if (event.event == SDL_WINDOWEVENT_FOCUS_LOST) {
      hasKeys_ = false;
    } else if (event.event == SDL_WINDOWEVENT_CLOSE) {
      userClosed(window.number());
    }
  }

  // Whether the window has got the keys because the program wanted it, or is about to lose them again because it wants
  // another one, and not by the user.
  bool isProgramsWish(std::uint32_t window) {
    if (raised_.empty()) return false;
    const auto found = std::ranges::find(raised_, window, &Raised::window);
    if (found != raised_.end()) raised_.erase(raised_.begin(), found + 1);
    return true;
  }
  // Some desktops let no program raise its windows. Then it follows the user.
  void forgetRefused() {
    if (raised_.empty() || now() < raised_.back().time + second) return;
    raised_.clear();
    SDL_Window* const focused = SDL_GetKeyboardFocus();
    DesktopWindow* const window = focused ? find(SDL_GetWindowID(focused)) : nullptr;
    if (window && window->number() != active_) window->activate();
  }

  void press(SDL_Event& event, DesktopWindow& window) {
    if (event.type == SDL_MOUSEBUTTONDOWN) {
      window.checkPlace(event.button.x, event.button.y);
      userPressed(pressed_ = window.number());
    }
    const SDL_Point place = window.global(event.button.x, event.button.y);
    event.button.x = place.x;
    event.button.y = place.y;
    input_.handle(event);
    if (event.button.button != SDL_BUTTON_LEFT) return;
    isButtonDown_ = event.type == SDL_MOUSEBUTTONDOWN;
    if (isButtonDown_ || !held_) return;
    held_.reset();
    raise(*shown_);
  }

  DesktopWindow* find(Uint32 id) const {
    SDL_Window* const window = SDL_GetWindowFromID(id);
    if (window && held_ && held_->window() == window) return held_.get();
    const auto found = std::ranges::find(windows_, window, [](const auto& each) { return each->window(); });
    return window && found != windows_.end() ? found->get() : nullptr;
  }

  // --- What the program shows

  // False: there were none.
  bool showChanges() {
    cursor_.show();
    const ShownWindows shown = shownWindows();
    const bool isNew = shown != shown_;
    if (isNew) arrange(*shown);
    shown_ = shown;
    for (const auto& window : windows_) window->prepare();
    {
      const ScreenUse use;
      if (shownWindows() != shown) {  // these pixels are for other places already
        noteChange();
        return true;
      }
      takeDrawnRects(drawn_);
      for (const auto& window : windows_) window->copy(drawn_);
    }
    for (const auto& window : windows_) window->show();
    return isNew || !drawn_.empty();
  }

  // Of the fastest display that has a window.
  void findRefreshTime() {
    int rate = 0;
    for (const auto& window : windows_) {
      SDL_DisplayMode mode{};
      if (window->window() &&
          SDL_GetCurrentDisplayMode(SDL_GetWindowDisplayIndex(window->window()), &mode) == 0)
        rate = std::max(rate, mode.refresh_rate);
    }
    constexpr int usual = 60, most = 250;
    refreshTime_ = second / static_cast<Uint64>(rate > 0 ? std::min(rate, most) : usual);
  }

  // From back to front: each may need one that is behind it.
  void arrange(const std::vector<ShownWindow>& shown) {
    const auto isClosed = [&](const auto& window) {
      return std::ranges::find(shown, window->number(), &ShownWindow::number) == shown.end();
    };
    const auto pressed = std::ranges::find(windows_, pressed_, numberOf);
    if (isButtonDown_ && !held_ && pressed != windows_.end() && isClosed(*pressed) && !(**pressed).isMenu()) {
      held_ = std::move(*pressed);
      windows_.erase(pressed);
    }
    std::erase_if(windows_, isClosed);
    std::vector<std::unique_ptr<DesktopWindow>> arranged;
    for (auto each = shown.rbegin(); each != shown.rend(); ++each) {
      if (each->kind == ShownAs::menu && isOn("wayland")) continue;
      const auto found = std::ranges::find(windows_, each->number, numberOf);
      const auto below = std::ranges::find(arranged, each->behind, numberOf);
      SDL_Window* const behind = below == arranged.end() ? nullptr : (**below).window();
      if (found == windows_.end()) {
        arranged.push_back(std::make_unique<DesktopWindow>(*each, behind));
      } else {
        arranged.push_back(std::move(*found));
        windows_.erase(found);
        arranged.back()->follow(*each, behind);
      }
    }
    windows_ = std::move(arranged);
    if (isOn("wayland")) placeMenu(shown);
    if (connection_ < 0 && !windows_.empty()) connection_ = connectionOf(windows_.back()->window());
    findRefreshTime();
    raise(shown);
  }
  // Wayland wants to know whose pop-up a menu is, which SDL can't tell it.
  void placeMenu(const std::vector<ShownWindow>& shown) {
    const auto menu = std::ranges::find(shown, ShownAs::menu, &ShownWindow::kind);
    for (const auto& window : windows_)
      window->holdMenu(menu != shown.end() && window->number() == menu->around ? &*menu : nullptr);
  }
  static std::uint32_t numberOf(const std::unique_ptr<DesktopWindow>& window) {
    return window ? window->number() : 0;
  }

  // The program's active window gets the keys, also after the user has gone to one that must wait for it, but
  // never from another program. An open menu stays in front, and may have taken them.
  void raise(const std::vector<ShownWindow>& shown) {
    if (held_) return;  // it would lose the mouse, and a release outside it would never be told
    if (std::ranges::count(shown, ShownAs::menu, &ShownWindow::kind)) {
      active_ = 0;
      return;
    }
    const auto isOld = [](const auto& window) { return !window->isUpToDate(); };
    if (std::ranges::any_of(windows_, isOld)) return;
    const auto active = std::ranges::find_if(shown, &ShownWindow::takesKeys);
    if (active == shown.end()) return;
    const DesktopWindow& window = **std::ranges::find(windows_, active->number, numberOf);
    SDL_Window* const focused = SDL_GetKeyboardFocus();
    const bool isNew = std::exchange(active_, active->number) != active->number;
    if (window.window() == focused || !(isNew || focused) || !hasKeys_) return;
    window.raise();
    // It tells once of a window that was raised twice, and nothing of one that is minimised.
    if (!isOn("x11") || SDL_GetWindowFlags(window.window()) & SDL_WINDOW_MINIMIZED) return;
    if (!raised_.empty() && raised_.back().window == window.number()) raised_.pop_back();
    raised_.push_back({window.number(), now()});
  }

  std::vector<std::unique_ptr<DesktopWindow>> windows_;  // from back to front
  // The program has closed it while the mouse was pressed in it. Only there is the release told.
  std::unique_ptr<DesktopWindow> held_;
  ShownWindows shown_;
  std::uint32_t active_ = 0, pressed_ = 0;
  struct Raised {
    std::uint32_t window;
    Uint64 time;
  };
  std::vector<Raised> raised_;  // for the program, in this order, of which the desktop has not told yet
  std::vector<Rect> drawn_;
  DisplayCursor cursor_;
  DisplayInput input_;
  int connection_ = -1;
  int framesToShow_ = 0;
  Uint64 nextFrame_ = 0;
  Uint64 lastEvent_ = 0, refreshTime_ = second / 60;
  std::uint64_t awaited_ = 0;  // the update that was not shown yet
  bool isActive_ = false, isButtonDown_ = false, hasGone_ = false;
  bool hasKeys_ = true;  // no other program has got them since this one had them, or began
};

bool hasDisplay() {
  // A program that has windows of SDL's itself needs all of their events: SDL gives each to whoever asks first.
  if (SDL_WasInit(SDL_INIT_VIDEO)) return false;
  // Without a window system SDL would take over the machine's console, unless somebody names a driver.
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) {
    if (const char* value = std::getenv(name); value && *value) return true;
  }
  return false;
}

void runDisplay() {
  SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");  // the click that activates a window counts too
  SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
  SDL_SetHint("SDL_QUIT_ON_LAST_WINDOW_CLOSE", "0");
  if (!startPart(SDL_INIT_VIDEO)) return shared().become(Shared::refused);
  // The program never hears of what is dropped on its windows: so they don't accept it.
  for (const Uint32 dropping : {SDL_DROPFILE, SDL_DROPTEXT}) SDL_EventState(dropping, SDL_DISABLE);
  // It costs more where OpenGL is software. Wayland has nothing else.
  if (!isOn("wayland")) SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  keepProgramAlive([] {
    tellThatItHasGone();
    for (;;) pause();
  });
  std::vector<SDL_Rect> displays;
  withAnyWindow([&](SDL_Window* window) {
    findPointSize(window);
    displays = displaysOf(window);
  });
  if (isOn("wayland")) drawOnce();
  {
    const Lock lock(shared().mutex);
    shared().displays = placesOf(displays.empty() ? displaysKnown() : displays);
  }
  shared().become(Shared::running);
  static Lasting<Display> display;  // its end would call a window system that may have gone
  display->run();
}

// The window system's library ends with the program, and nobody should be in it then. A forked child has no
// thread there.
void endDisplay() {
  if (getpid() != shared().process) return;
  shared().isEnding = true;
  wake();
  Lock lock(shared().mutex);
  shared().changed.wait_for(lock.toWait(), patience, [] {
    shared().mutex.isHeld();
    return shared().state != Shared::running;
  });
}

bool start() {
  if (!hasDisplay()) return false;
  try {
    const SignalsBlocked blocked;
    std::thread(runDisplay).detach();
  } catch (const std::system_error&) {
    return false;  // the system makes no more threads
  }
  {
    Lock lock(shared().mutex);
    while (shared().state == Shared::starting) shared().changed.wait(lock.toWait());
    if (shared().state == Shared::refused) return false;
  }
  if (hasUser()) addInputSource();
  std::atexit(endDisplay);
  return true;
}

}  // namespace

bool connectDisplay() {
  static const bool isConnected = start();
  return isConnected && shared().isRunning();
}

std::vector<Rect> displayPlaces() {
  const Lock lock(shared().mutex);
  return shared().displays;
}
// Wayland tells nobody where his windows are.
bool keepsMenusInWindows() { return isOn("wayland"); }

bool doOnDisplay(std::function<void()> job) {
  if (!connectDisplay()) return false;
  const auto isDone = std::make_shared<bool>(false);
  Lock lock(shared().mutex);
  shared().jobs.push_back([job = std::move(job), isDone] {
    job();
    const Lock inner(shared().mutex);
    *isDone = true;
    shared().changed.notify_all();
  });
  wake();
  shared().changed.wait_for(lock.toWait(), patience, [&] {
    shared().mutex.isHeld();
    return *isDone || shared().state != Shared::running;
  });
  return *isDone;
}

// What users do reaches a program the same way from a display and from a script. SDL's stand-in for a display
// takes the events that a real one would send.
#include <SDL.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>
#include <string>

#include "host/clock.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/lists.h"
#include "host/memory.h"
#include "host/menus.h"
#include "host/pascal_text.h"
#include "host/testing/input.h"
#include "host/text_edit.h"
#include "host/windows.h"
#include "tests/support/real_devices.h"
#include "tests/support/virtual_display.h"

namespace {

// A program with a menu, and with a list over a text in its window.
class Program {
 public:
  explicit Program(const char* title) {
    const MenuRef menu = NewMenu(1, PascalText("Menu"));
    AppendMenu(menu, PascalText("First/F;Second"));
    InsertMenu(menu, 0);
    const Rect content{100, 0, 300, 200}, view{0, 0, 64, 100}, cells{0, 0, 20, 1}, below{100, 0, 120, 200};
    CreateNewWindow(documentWindow, windowHasCloseBox | windowIsResizable, &content, &window);
    SetWTitle(window, PascalText(title));
    SetPortWindowPort(window);
    // Rows are 16 high in a view of 64, so four of the twenty show. A press at a global v of 152
    // is 52 below the window's top at 100, which is row 3.
    CreateCustomList(&view, &cells, {16, 100}, nullptr, window, true, false, false, true, &list_);
    text_ = TENew(&below, &below);
    ShowWindow(window);
  }
  ~Program() {
    TEDispose(text_);
    LDispose(list_);
    DisposeWindow(window);
  }

  // Serves its user until it has come that far, or for ten seconds.
  std::string runUntil(const std::string& expected) {
    // A tick is a sixtieth of a second. When time runs out the state is answered as it stands, so
    // a failed expectation shows how far the program came.
    const std::uint32_t limit = TickCount() + 600;
    while (state() != expected && TickCount() < limit) {
      EventRecord event;
      if (WaitNextEvent(everyEvent, &event, 1)) serve(event);
    }
    return state();
  }

  WindowRef window = nullptr;
  // Must be set before a press in the menu bar, since calling an empty function throws.
  std::function<void()> whileMenuIsOpen;

 private:
  void serve(const EventRecord& event) {
    // The character is the lowest byte of the message, and the narrowing drops the rest.
    const char character = static_cast<char>(event.message.to<std::uint32_t>());
    if (event.what == eventMouseDown) {
      press(event);
    } else if (event.what == eventKeyDown || event.what == eventAutoKey) {
      if (!(event.modifiers & modifierCommand)) {
        TEKey(character, text_);
      } else if (character == 'w') {
        isClosed_ = true;
      } else {
        // The menu's number is in the high half and the item in the low one: 0x00010002 means item
        // 2 of menu 1.
        item_ = MenuKey(character) & 0xFFFF;
      }
    }
  }
  void press(const EventRecord& event) {
    if (FindWindow(event.where, nullptr) == inMenuBar) {
      // MenuSelect keeps control until the button is released, so runUntil cannot go on to the
      // next input meanwhile. A timer that fires inside it moves the mouse and lets go. The
      // callback is a plain function pointer, hence the program travels as its argument.
      const auto goOn = [](EventLoopTimerRef, void* program) {
        static_cast<Program*>(program)->whileMenuIsOpen();
      };
      EventLoopTimerRef timer = nullptr;
      InstallEventLoopTimer(GetMainEventLoop(), 0, 0, goOn, this, &timer);
      item_ = MenuSelect(event.where) & 0xFFFF;
      RemoveEventLoopTimer(timer);
      return;
    }
    Point place = event.where;
    // Events carry global places and the list wants local ones. The conversion relies on the port
    // that the constructor has set.
    GlobalToLocal(&place);
    LClick(place, event.modifiers, list_);
  }

  // What its user sees: the list's first row and the last selected one, the text, the last menu item. A drag
  // that the program follows slowly has selected rows on its way.
  std::string state() const {
    if (isClosed_) return "closed";
    Rect rows{};
    GetListVisibleCells(list_, &rows);
    int selected = -1;
    // LGetSelect moves the cell on to the next selected one, and the increment steps past it. With
    // rows 0 to 3 selected this ends at 3; with none it stays at -1.
    for (Cell cell{0, 0}; LGetSelect(true, &cell, list_); ++cell.v) selected = cell.v;
    const Handle text = TEGetText(text_);
    // The text has no zero at its end, so its length comes from the record. While it is empty, two
    // spaces meet, as in "0 1  0".
    return std::to_string(rows.top) + ' ' + std::to_string(selected) + ' ' +
           std::string(*text, static_cast<std::size_t>((*text_)->length)) + ' ' + std::to_string(item_);
  }

  ListHandle list_ = nullptr;
  TEHandle text_ = nullptr;
  std::int32_t item_ = 0;
  bool isClosed_ = false;
};

// One key as both roads know it: the code for scripts, the scancode for SDL, and the character,
// which is 0 for a key that types none.
struct Key {
  std::uint8_t code;
  SDL_Scancode machine;
  char character;
};
constexpr Key a{0, SDL_SCANCODE_A, 'a'}, f{3, SDL_SCANCODE_F, 'f'}, backspace{51, SDL_SCANCODE_BACKSPACE, 8},
    command{keyCommand, SDL_SCANCODE_LCTRL, 0};

// The actions of a user, whichever road they take. Typing and dragging are composed here from the
// single steps, so both roads get the same sequence and a derived class merely translates each
// step.
class User {
 public:
  virtual ~User() = default;
  virtual void press(const Key& key) = 0;
  virtual void release(const Key& key) = 0;
  virtual void moveMouse(Point where) = 0;
  virtual void changeButton(bool isDown) = 0;
  virtual void turnWheel(int steps) = 0;

  void type(const Key& key) {
    press(key);
    release(key);
  }
  // With both places equal this is a click.
  void drag(Point from, Point to) {
    moveMouse(from);
    changeButton(true);
    moveMouse(to);
    changeButton(false);
  }
};

class ScriptedUser : public User {
 public:
  void press(const Key& key) override { script_.press(key.code, key.character); }
  void release(const Key& key) override { script_.release(key.code); }
  void moveMouse(Point where) override { script_.moveMouse(where); }
  void changeButton(bool isDown) override { isDown ? script_.pressButton() : script_.releaseButton(); }
  void turnWheel(int steps) override { script_.turnWheel(steps); }

 private:
  InputScript script_;
};

// Pushes the events that SDL would send for its window. It remembers the modifiers and the mouse's
// place because later events have to repeat them.
class DisplayUser : public User {
 public:
  // A window is on the display when SDL has one of that title.
  explicit DisplayUser(const char* title) {
    // Leaves id_ and window at the match, which all later events rely on. The search has no time
    // limit, so the program must have made its window first, and titles must differ where two
    // windows could be confused.
    const auto isShown = [&] {
      for (id_ = 1; id_ < 100; ++id_) {
        window = SDL_GetWindowFromID(id_);
        if (window && !std::strcmp(SDL_GetWindowTitle(window), title)) return true;
      }
      return false;
    };
    while (!isShown()) RunEventLoop(0.01);
  }

  void press(const Key& key) override {
    // Set before the event is pushed, so that the command key's own press carries the modifier;
    // the release clears it first likewise.
    if (key.code == keyCommand) modifiers_ = KMOD_LCTRL;
    pushKey(SDL_KEYDOWN, key);
    // SDL reports typed text apart from the key. Backspace, with character 8, and the command key,
    // with 0, yield none, nor does a letter typed while command is held.
    if (modifiers_ || key.character < ' ') return;
    SDL_Event event{
        .text = {.type = SDL_TEXTINPUT, .timestamp = 0, .windowID = id_, .text = {key.character}}};
    SDL_PushEvent(&event);
  }
  void release(const Key& key) override {
    if (key.code == keyCommand) modifiers_ = 0;
    pushKey(SDL_KEYUP, key);
  }
  void moveMouse(Point where) override {
    int left = 0, top = 0;
    SDL_GetWindowPosition(window, &left, &top);
    // A Point has v first and an SDL_Point has x first, so the halves change places. SDL counts
    // from the window's corner.
    place_ = {where.h - left, where.v - top};
    SDL_Event event{};
    event.motion.type = SDL_MOUSEMOTION;
    event.motion.windowID = id_;
    event.motion.x = place_.x;
    event.motion.y = place_.y;
    SDL_PushEvent(&event);
  }
  // Happens at the place of the last moveMouse, so that has to come first.
  void changeButton(bool isDown) override {
    SDL_Event event{};
    event.button.type = isDown ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
    event.button.windowID = id_;
    event.button.button = SDL_BUTTON_LEFT;
    event.button.x = place_.x;
    event.button.y = place_.y;
    SDL_PushEvent(&event);
  }
  void turnWheel(int steps) override {
    SDL_Event event{};
    event.wheel.type = SDL_MOUSEWHEEL;
    event.wheel.windowID = id_;
    // SDL counts turns away from the user as positive, while positive steps here go down the list.
    event.wheel.y = -steps;
    SDL_PushEvent(&event);
  }
  void close() const {
    SDL_Event event{};
    event.window.type = SDL_WINDOWEVENT;
    event.window.windowID = id_;
    event.window.event = SDL_WINDOWEVENT_CLOSE;
    SDL_PushEvent(&event);
  }

  SDL_Window* window = nullptr;

 private:
  void pushKey(Uint32 type, const Key& key) const {
    SDL_Event event{};
    event.key.type = type;
    event.key.windowID = id_;
    // The character can serve as SDL's key code because the two are equal for these letters and
    // for backspace.
    event.key.keysym = {key.machine, key.character, modifiers_, 0};
    SDL_PushEvent(&event);
  }

  Uint32 id_ = 0;
  Uint16 modifiers_ = 0;
  SDL_Point place_{};
};

}  // namespace

TEST(Input, IsTheSameFromADisplayAndFromAScript) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  // The rows build on each other: each state includes what the earlier inputs left behind, so
  // their order matters. A state lists the first visible row, the last selected one, the text and
  // the menu item.
  constexpr struct {
    void (*act)(User& user);
    const char* state;
  } inputs[] = {
      {[](User& user) {
         user.drag({120, 10}, {120, 10});
       },
       "0 1  0"},
      {[](User& user) {
         // From v 104 to 152 is from row 0 to row 3 of the list.
         user.drag({104, 10}, {152, 10});
       },
       "0 3  0"},
      {[](User& user) { user.turnWheel(1); }, "3 3  0"},
      {[](User& user) { user.turnWheel(-1); }, "0 3  0"},
      {[](User& user) {
         // The second press without a release stands for the repeat of a held key, and each press
         // types one letter.
         user.press(a);
         user.press(a);  // held
         user.release(a);
         user.type(f);
       },
       "0 3 aaf 0"},
      {[](User& user) { user.type(backspace); }, "0 3 aa 0"},
      {[](User& user) {
         user.press(command);
         user.type(f);
         user.release(command);
       },
       "0 3 aa 1"},
      // The menu's title is over the window's content.
      {[](User& user) {
         // The button stays down here. The release comes from whileMenuIsOpen, over the second
         // item.
         user.moveMouse({90, 30});
         user.changeButton(true);
       },
       "0 3 aa 2"},
      {[](User& user) {
         user.press(command);
         user.type({13, SDL_SCANCODE_W, 'w'});
         user.release(command);
       },
       "closed"},
  };
  for (const bool isScripted : {true, false}) {
    const char* const road = isScripted ? "Script" : "Display";
    Program program(road);
    // The program comes first because a DisplayUser's constructor waits for its window. The road
    // is also the title, which tells the two programs' windows apart.
    const std::unique_ptr<User> user(isScripted ? static_cast<User*>(new ScriptedUser)
                                                : new DisplayUser(road));
    program.whileMenuIsOpen = [&] {
      user->moveMouse({130, 40});
      user->changeButton(false);
    };
    for (const auto& each : inputs) {
      each.act(*user);
      // Waiting after each input keeps the next from overtaking it.
      EXPECT_EQ(program.runUntil(each.state), each.state) << road;
    }
  }
}

TEST(Input, FindsCommandsOnKeyboardsOfOtherAlphabets) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  Program program("Film");
  // Serves just to wait until the window is on the display.
  const DisplayUser user("Film");
  constexpr SDL_Keycode cyrillicA = 0x430;  // where others have F
  SDL_Event event{};
  event.key.type = SDL_KEYDOWN;
  event.key.keysym = {SDL_SCANCODE_LCTRL, SDLK_LCTRL, KMOD_LCTRL, 0};
  SDL_PushEvent(&event);
  // The scancode says F but the key code is a Cyrillic letter. Item 1 can be found only by where
  // the key is, and the text has to stay empty.
  event.key.keysym = {SDL_SCANCODE_F, cyrillicA, KMOD_LCTRL, 0};
  SDL_PushEvent(&event);
  EXPECT_EQ(program.runUntil("0 -1  1"), "0 -1  1");
}

// Those of Chinese and Japanese take the keys for themselves.
TEST(Input, TakesTheTextsOfInputMethods) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  Program program("Film");
  DisplayUser user("Film");
  // Both a key and a text event arrive for this one letter, which must be typed once.
  user.type(a);
  EXPECT_EQ(program.runUntil("0 -1 a 0"), "0 -1 a 0");
  user.type(backspace);
  SDL_Event event{};
  event.text.type = SDL_TEXTINPUT;
  // Three letters in one event, with no key event to announce them.
  std::strcpy(event.text.text, "xyz");
  SDL_PushEvent(&event);
  EXPECT_EQ(program.runUntil("0 -1 xyz 0"), "0 -1 xyz 0");
}

TEST(Input, OfTheDesktopMovesAndClosesWindows) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  Program program("Film");
  const DisplayUser user("Film");
  const auto place = [&] {
    Rect content{};
    GetWindowBounds(program.window, contentRegion, &content);
    return content;
  };
  int left = 0, top = 0, width = 0, height = 0;
  SDL_GetWindowPosition(user.window, &left, &top);
  SDL_GetWindowSize(user.window, &width, &height);
  Rect expected = place();
  OffsetRect(&expected, 50, 20);
  // Somebody who drags a window moves it again and again.
  EXPECT_TRUE(becomes([&] {
    // The target is reckoned from the first position, so repeated calls do not add up.
    SDL_SetWindowPosition(user.window, left + 50, top + 20);
    return place() == expected;
  }));
  expected.right += 30;
  expected.bottom += 10;
  EXPECT_TRUE(becomes([&] {
    SDL_SetWindowSize(user.window, width + 30, height + 10);
    return place() == expected;
  }));
  // The program counts as closed only on command-W, so the desktop's request has to reach it as
  // that key.
  user.close();
  EXPECT_EQ(program.runUntil("closed"), "closed");
}

TEST(Input, EndsThePressInAWindowThatTheProgramHasClosed) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  // Held by pointer so that the window can go while the button is down.
  auto program = std::make_unique<Program>("Film");
  DisplayUser user("Film");
  user.moveMouse({150, 200});
  user.changeButton(true);
  // The press must have arrived before the window is closed, or there would be nothing to end.
  EXPECT_TRUE(becomes([] { return Button(); }));
  program.reset();
  const Program next("Next");
  const DisplayUser seesNext("Next");  // so the display has heard of both
  // This release still names the window that is gone.
  user.changeButton(false);
  EXPECT_TRUE(becomes([] { return !Button(); }));
}

// Or opening a film whose clip is missing would never end on a server.
TEST(Input, IsNotExpectedWhereNobodySeesTheWindows) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  EXPECT_FALSE(canUserAnswer());
  const Program program("Film");
  const DisplayUser user("Film");  // the window is there all the same
}

TEST(Input, OfAProgramWithSDLWindowsOfItsOwnStaysThere) {
  setenv("SDL_VIDEODRIVER", "dummy", 1);
  useRealDevices();
  ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_VIDEO), 0);
  // Brings up the host's own display beside the SDL that this test has started itself.
  ASSERT_NE(GetMainDevice(), nullptr);
  for (int i = 0; i < 20; ++i) {
    SDL_Event event{};
    event.type = SDL_USEREVENT;
    SDL_PushEvent(&event);
    SDL_Delay(10);
    // The program's event must still be in the queue after the pause. Had the host taken it, the
    // poll would answer 0.
    EXPECT_EQ(SDL_PollEvent(&event), 1);
    // Emptied, so that a leftover cannot pass for the next round's event.
    while (SDL_PollEvent(&event)) {
    }
  }
  SDL_QuitSubSystem(SDL_INIT_VIDEO);
}

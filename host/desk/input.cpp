/*
 * Turns SDL's mouse and key events into changes of the host's input state, which go to addInput()
 * as small functions together with the time. A key press is told first as a key number from the
 * table. Its character comes either at once, from the table or as a command letter, or from the
 * text event that SDL sends afterwards. isTyped_ carries between these events which it was, so
 * that nothing is typed twice; events must therefore be handled in SDL's order.
 */
#include "host/desk/input.h"

#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {

// The host's key, and the character of one that makes no text.
struct Key {
  SDL_Scancode machine;
  std::uint8_t key;
  char character;
};
// Several machine keys may share one host key: left control and both GUI keys are the command key.
// A character of 0 leaves the text to SDL, which knows the user's layout.
constexpr Key keys[] = {
    {SDL_SCANCODE_A, 0, 0},
    {SDL_SCANCODE_S, 1, 0},
    {SDL_SCANCODE_D, 2, 0},
    {SDL_SCANCODE_F, 3, 0},
    {SDL_SCANCODE_H, 4, 0},
    {SDL_SCANCODE_G, 5, 0},
    {SDL_SCANCODE_Z, 6, 0},
    {SDL_SCANCODE_X, 7, 0},
    {SDL_SCANCODE_C, 8, 0},
    {SDL_SCANCODE_V, 9, 0},
    {SDL_SCANCODE_B, 11, 0},
    {SDL_SCANCODE_Q, 12, 0},
    {SDL_SCANCODE_W, 13, 0},
    {SDL_SCANCODE_E, 14, 0},
    {SDL_SCANCODE_R, 15, 0},
    {SDL_SCANCODE_Y, 16, 0},
    {SDL_SCANCODE_T, 17, 0},
    {SDL_SCANCODE_1, 18, 0},
    {SDL_SCANCODE_2, 19, 0},
    {SDL_SCANCODE_3, 20, 0},
    {SDL_SCANCODE_4, 21, 0},
    {SDL_SCANCODE_6, 22, 0},
    {SDL_SCANCODE_5, 23, 0},
    {SDL_SCANCODE_EQUALS, 24, 0},
    {SDL_SCANCODE_9, 25, 0},
    {SDL_SCANCODE_7, 26, 0},
    {SDL_SCANCODE_MINUS, 27, 0},
    {SDL_SCANCODE_8, 28, 0},
    {SDL_SCANCODE_0, 29, 0},
    {SDL_SCANCODE_RIGHTBRACKET, 30, 0},
    {SDL_SCANCODE_O, 31, 0},
    {SDL_SCANCODE_U, 32, 0},
    {SDL_SCANCODE_LEFTBRACKET, 33, 0},
    {SDL_SCANCODE_I, 34, 0},
    {SDL_SCANCODE_P, 35, 0},
    {SDL_SCANCODE_RETURN, 36, '\r'},
    {SDL_SCANCODE_L, 37, 0},
    {SDL_SCANCODE_J, 38, 0},
    {SDL_SCANCODE_APOSTROPHE, 39, 0},
    {SDL_SCANCODE_K, 40, 0},
    {SDL_SCANCODE_SEMICOLON, 41, 0},
    {SDL_SCANCODE_BACKSLASH, 42, 0},
    {SDL_SCANCODE_COMMA, 43, 0},
    {SDL_SCANCODE_SLASH, 44, 0},
    {SDL_SCANCODE_N, 45, 0},
    {SDL_SCANCODE_M, 46, 0},
    {SDL_SCANCODE_PERIOD, 47, 0},
    {SDL_SCANCODE_TAB, 48, '\t'},
    {SDL_SCANCODE_SPACE, 49, 0},
    {SDL_SCANCODE_GRAVE, 50, 0},
    {SDL_SCANCODE_BACKSPACE, 51, 8},
    {SDL_SCANCODE_ESCAPE, keyEscape, 27},
    {SDL_SCANCODE_LCTRL, keyCommand, 0},
    {SDL_SCANCODE_LGUI, keyCommand, 0},
    {SDL_SCANCODE_RGUI, keyCommand, 0},
    {SDL_SCANCODE_LSHIFT, keyShift, 0},
    {SDL_SCANCODE_RSHIFT, keyShift, 0},
    {SDL_SCANCODE_CAPSLOCK, keyCapsLock, 0},
    {SDL_SCANCODE_LALT, keyOption, 0},
    {SDL_SCANCODE_RALT, keyOption, 0},
    {SDL_SCANCODE_RCTRL, keyControl, 0},
    {SDL_SCANCODE_KP_ENTER, 76, 3},
    {SDL_SCANCODE_F10, keyMenuBar, functionKey},
    {SDL_SCANCODE_HOME, 115, 1},
    {SDL_SCANCODE_PAGEUP, 116, 11},
    {SDL_SCANCODE_DELETE, 117, 127},
    {SDL_SCANCODE_END, 119, 4},
    {SDL_SCANCODE_PAGEDOWN, 121, 12},
    {SDL_SCANCODE_LEFT, 123, 28},
    {SDL_SCANCODE_RIGHT, 124, 29},
    {SDL_SCANCODE_DOWN, 125, 31},
    {SDL_SCANCODE_UP, 126, 30},
};
// Keys that are not in the table share this number, but can still make text.
constexpr std::uint8_t unknownKey = 127;

Key findKey(SDL_Scancode machine) {
  for (const Key& each : keys) {
    if (each.machine == machine) return each;
  }
  return {machine, unknownKey, 0};
}

// The time is taken here, when the event is handled, not from SDL's own timestamp.
template <typename Change>
void add(Change change) {
  addInput(HostNanoseconds(), change);
}

// What a key means beside the command key. In other alphabets it is the Latin letter that keyboards have
// there.
char commandOf(const SDL_Keysym& key) {
  // Symbols below 128 are ASCII already. A Cyrillic letter on the C key is above that, so its
  // position counts: 'a' + 2 gives 'c'. Arrows and the like are above it too, but no letters, and
  // give 0.
  if (key.sym < 128) return static_cast<char>(key.sym);
  const bool isLetter = key.scancode >= SDL_SCANCODE_A && key.scancode <= SDL_SCANCODE_Z;
  return isLetter ? static_cast<char>('a' + (key.scancode - SDL_SCANCODE_A)) : char{0};
}

void typeCharacter(UniChar character) {
  add([=](InputState& input, std::uint64_t time) { input.type(character, time); });
}

// Point has the vertical coordinate first.
Point place(Sint32 h, Sint32 v) { return {static_cast<std::int16_t>(v), static_cast<std::int16_t>(h)}; }

void moveMouse(const SDL_MouseMotionEvent& event) {
  add([where = place(event.x, event.y)](InputState& input, std::uint64_t) { input.moveMouse(where); });
}

void changeButton(const SDL_MouseButtonEvent& event) {
  if (event.button != SDL_BUTTON_LEFT) return;
  // The place goes along in the same change, so that the click counts where it happened even if no
  // motion was told before.
  add([=, where = place(event.x, event.y)](InputState& input, std::uint64_t time) {
    input.moveMouse(where);
    event.type == SDL_MOUSEBUTTONDOWN ? input.pressButton(time) : input.releaseButton(time);
  });
}

// Where the desktop's user has reversed the direction, SDL's number is already the reversed one.
void turnWheel(const SDL_MouseWheelEvent& event) {
  // SDL counts turning away from the user as positive, the host gets the opposite: 1 becomes -1.
  add([steps = -event.y](InputState& input, std::uint64_t time) { input.turnWheel(steps, time); });
}

}  // namespace

// SDL's repeats of a held key come through here as well, and type again.
void DisplayInput::press(const SDL_KeyboardEvent& event) {
  const Key key = findKey(event.keysym.scancode);
  add([=](InputState& input, std::uint64_t) { input.press(key.key); });
  const bool isCommand = event.keysym.mod & (KMOD_LCTRL | KMOD_RCTRL | KMOD_GUI);
  // The table's character wins, so Return gives '\r' with or without command. C alone gives 0 and
  // waits for its text; with command it gives 'c' here.
  const char character = key.character || !isCommand ? key.character : commandOf(event.keysym);
  isTyped_ = character != 0 && !isModifierKey(key.key);
  if (isTyped_) typeCharacter(character);
}

void DisplayInput::type(const char* utf8) const {
  if (isTyped_) return;
  const MRStringRef string = MRStringCreateWithCString(nullptr, utf8, encodingUTF8);
  if (!string) return;
  // One UniChar at a time, each as an input of its own. Text that makes no string types nothing.
  for (MRIndex i = 0; i < MRStringGetLength(string); ++i)
    typeCharacter(MRStringGetCharacterAtIndex(string, i));
  MRRelease(string);
}

void DisplayInput::handle(const SDL_Event& event) {
  switch (event.type) {
    case SDL_MOUSEMOTION:
      moveMouse(event.motion);
      break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
      changeButton(event.button);
      break;
    case SDL_MOUSEWHEEL:
      turnWheel(event.wheel);
      break;
    case SDL_KEYDOWN:
      press(event.key);
      break;
    case SDL_KEYUP:
      isTyped_ = false;
      // Found by scancode as in press(), so the same number is released even if the layout has
      // changed in between.
      add([key = findKey(event.key.keysym.scancode).key](InputState& input, std::uint64_t) {
        input.release(key);
      });
      break;
    case SDL_TEXTINPUT:
      type(event.text.text);
      break;
    default:
      break;
  }
}

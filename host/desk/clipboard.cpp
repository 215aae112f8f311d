/*
 * Hands all clipboard work to the display's thread. On X11 a foreign owner is asked directly,
 * while SDL answers for text set here; ownerHere, noted after each setting, tells the two apart.
 */
#include "host/desk/clipboard.h"

#include <SDL.h>

#include <memory>
#include <optional>

#include "host/desk/display.h"
#include "host/desk/display_connection.h"

namespace {

// Only the display's thread uses these.
unsigned long ownerHere = 0;  // what has the clipboard when it is this program
// Made at the first call and kept, so that the owner is always compared through the same window.
SDL_Window* asker() {
  static SDL_Window* const hidden = SDL_CreateWindow("", 0, 0, 1, 1, SDL_WINDOW_HIDDEN);
  return hidden;
}

std::optional<std::string> findText() {
  if (isOn("x11")) {
    const unsigned long owner = clipboardOwner(asker());
    if (owner != 0 && owner != ownerHere) return askClipboardOwner(asker());
  }
  const std::unique_ptr<char, decltype(&SDL_free)> found(SDL_GetClipboardText(), SDL_free);
  return found ? found.get() : "";
}

}  // namespace

bool setClipboardText(const std::string& text) {
  return doOnDisplay([text] {
    SDL_SetClipboardText(text.c_str());
    if (isOn("x11")) ownerHere = clipboardOwner(asker());
  });
}

bool getClipboardText(std::string* text) {
  // Shared with the work, so the answer still has a place if that runs after this call has given
  // up.
  const auto answer = std::make_shared<std::optional<std::string>>();
  if (!doOnDisplay([answer] { *answer = findText(); }) || !*answer) return false;
  *text = **answer;
  return true;
}

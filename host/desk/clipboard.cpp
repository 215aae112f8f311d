#include "host/desk/clipboard.h"

#include <SDL.h>

#include <memory>

#include "host/desk/display.h"

bool setClipboardText(const std::string& text) {
  return doOnDisplay([text] { SDL_SetClipboardText(text.c_str()); });
}

bool getClipboardText(std::string* text) {
  const auto answer = std::make_shared<std::string>();
  const bool isDone = doOnDisplay([answer] {
    const std::unique_ptr<char, decltype(&SDL_free)> found(SDL_GetClipboardText(), SDL_free);
    if (found) *answer = found.get();
  });
  if (isDone) *text = *answer;
  return isDone;
}

#include "host/desk/display_cursor.h"

#include <cstring>

#include "host/grevel/cursor.h"

// The arrow is the machine's own.
void DisplayCursor::shape() {
  Cursor wanted{};
  const bool isOwn = GetShownCursor(&wanted);
  if (!std::memcmp(&wanted, &cursor_, sizeof wanted)) return;
  cursor_ = wanted;
  std::uint8_t bits[2][32];
  for (std::size_t v = 0; v < 16; ++v) {
    const std::uint16_t rows[] = {wanted.data[v], wanted.mask[v]};
    for (std::size_t i = 0; i < 2; ++i) {
      bits[i][2 * v] = static_cast<std::uint8_t>(rows[i] >> 8);
      bits[i][2 * v + 1] = static_cast<std::uint8_t>(rows[i]);
    }
  }
  SDL_Cursor* const made =
      isOwn ? SDL_CreateCursor(bits[0], bits[1], 16, 16, wanted.hotH, wanted.hotV) : SDL_GetDefaultCursor();
  SDL_SetCursor(made);
  if (shape_) SDL_FreeCursor(shape_);
  shape_ = isOwn ? made : nullptr;
}

void DisplayCursor::show() {
  shape();
  // Where pictures are drawn it need not go away: the machine's own lies above them.
  const CursorState state = GetCursorState();
  const bool isVisible = state.hidden <= static_cast<int>(state.shielded.size());
  if (isVisible == isVisible_) return;
  isVisible_ = isVisible;
  SDL_ShowCursor(isVisible ? 1 : 0);
}

/*
 * Keeps the machine's cursor the same as the one the program shows: show() first renews the shape,
 * even while it is hidden, then the visibility, and calls SDL only when either has changed.
 */
#include "host/desk/display_cursor.h"

#include <cstring>
#include <vector>

#include "host/desk/points.h"
#include "host/grevel/cursor.h"

namespace {

// As large as windows and letters.
SDL_Cursor* makeCursor(const CursorRecord& cursor) {
  const int scale = fromPoints(1), side = 16 * scale;
  const auto enlarged = [&](const auto& rows) {
    std::vector<std::uint8_t> bits(static_cast<std::size_t>(side * side / 8));
    // Goes over the enlarged pixels, highest bit first. At scale 2, side is 32: pixel 35 is row 0,
    // column 3, so it takes bit 14 of rows[0] and sets bit 4 of byte 4.
    for (int i = 0; i < side * side; ++i) {
      const int row = rows[i / side / scale], bit = row >> (15 - i % side / scale) & 1;
      std::uint8_t& byte = bits[static_cast<std::size_t>(i / 8)];
      byte = static_cast<std::uint8_t>(byte | bit << (7 - i % 8));
    }
    return bits;
  };
  return SDL_CreateCursor(enlarged(cursor.data).data(), enlarged(cursor.mask).data(), side, side,
                          fromPoints(cursor.hotH), fromPoints(cursor.hotV));
}

}  // namespace

// The arrow is the machine's own.
void DisplayCursor::shape() {
  CursorRecord wanted{};
  const bool isOwn = GetShownCursor(&wanted);
  if (!std::memcmp(&wanted, &cursor_, sizeof wanted)) return;
  cursor_ = wanted;
  SDL_Cursor* const made = isOwn ? makeCursor(wanted) : SDL_GetDefaultCursor();
  SDL_SetCursor(made);
  // Only after the new one is set, as SDL would fall back to its default when the cursor in use is
  // freed.
  if (shape_) SDL_FreeCursor(shape_);
  shape_ = isOwn ? made : nullptr;
}

void DisplayCursor::show() {
  shape();
  // Where pictures are drawn it need not go away: the machine's own lies above them.
  const CursorState state = GetCursorState();
  // One hide with one shielded area leaves it visible; a second hide takes it away.
  const bool isVisible = state.hidden <= static_cast<int>(state.shielded.size());
  if (isVisible == isVisible_) return;
  isVisible_ = isVisible;
  SDL_ShowCursor(isVisible ? 1 : 0);
}

/*
 * Supplies cursors by number and remembers the one that is set. Four shapes are drawn here as text
 * and turned into records on first use; other numbers come from resources. SetCursor() keeps a
 * copy in `shown`, and an empty `shown` means the arrow, which showArrow() brings back. Both
 * report the change so that the screen is looked at again.
 */
#include "host/grevel/cursor_shapes.h"

#include <optional>

#include "host/cursors.h"
#include "host/grevel/screen_use.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/resources.h"

namespace {

Mutex shapesGuard;
std::optional<CursorRecord> shown GUARDED_BY(shapesGuard);

// Each row needs 16 characters, since newCursor() reads that many. The order of the pictures is
// that of the cursor numbers from textCursor on.
struct Picture {
  const char* rows[16];  // '#' black, 'o' white
  std::int16_t hotV, hotH;
};

// clang-format off
constexpr Picture pictures[] = {
    {{"  ## ##         ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "    #           ",
      "  ## ##         "},
     8, 4},
    {{"     #          ",
      "     #          ",
      "     #          ",
      "     #          ",
      "     #          ",
      "###########     ",
      "     #          ",
      "     #          ",
      "     #          ",
      "     #          ",
      "     #          ",
      "                ",
      "                ",
      "                ",
      "                ",
      "                "},
     5, 5},
    {{"     ooooo      ",
      "     o###o      ",
      "     o###o      ",
      "     o###o      ",
      "ooooo###ooooo   ",
      "o###########o   ",
      "o###########o   ",
      "o###########o   ",
      "ooooo###ooooo   ",
      "     o###o      ",
      "     o###o      ",
      "     o###o      ",
      "     ooooo      ",
      "                ",
      "                ",
      "                "},
     6, 6},
    {{"    ######      ",
      "    ######      ",
      "    ######      ",
      "   #oooooo#     ",
      "  #oooo#ooo#    ",
      "  #oooo#ooo#    ",
      "  #oooo#ooo##   ",
      "  #oo###ooo##   ",
      "  #oooooooo#    ",
      "  #oooooooo#    ",
      "   #oooooo#     ",
      "    ######      ",
      "    ######      ",
      "    ######      ",
      "                ",
      "                "},
     7, 7},
};
// clang-format on

CursHandle newCursor(const Picture& picture) {
  CursorRecord cursor{};
  for (int v = 0; v < 16; ++v) {
    std::uint16_t data = 0, mask = 0;
    for (int h = 0; h < 16; ++h) {
      // The leftmost pixel is the highest bit. The row "  ## ##" sets bits for columns 2, 3, 5 and
      // 6, which makes 0x3600 in both data and mask; an 'o' sets the mask alone.
      const auto bit = static_cast<std::uint16_t>(0x8000 >> h);
      if (picture.rows[v][h] == '#') data |= bit;
      if (picture.rows[v][h] != ' ') mask |= bit;
    }
    cursor.data[v] = data;
    cursor.mask[v] = mask;
  }
  cursor.hotV = picture.hotV;
  cursor.hotH = picture.hotH;
  Handle made = nullptr;
  QRMemPtrToHand(&cursor, &made, sizeof cursor);
  return reinterpret_cast<CursHandle>(made);
}

}  // namespace

// For a built-in number all callers share one handle, which they must not dispose of, because
// `made` goes on pointing to it. NULL comes back for a resource that is absent, not loaded or too
// short to hold a whole record.
CursHandle GetCursor(std::int16_t id) {
  if (id >= textCursor && id <= watchCursor) {
    static CursHandle made[std::size(pictures)];
    CursHandle& cursor = made[id - textCursor];
    // A handle whose memory has been emptied is as good as none, so the cursor is made anew.
    if (!cursor || !*cursor) cursor = newCursor(pictures[id - textCursor]);
    return cursor;
  }
  const Handle resource = GetResource('CURS', id);
  const bool isWhole = resource && *resource && QRMemGetHandleSize(resource) >= Size{sizeof(CursorRecord)};
  return isWhole ? reinterpret_cast<CursHandle>(resource) : nullptr;
}

void SetCursor(const CursorRecord* cursor) {
  const Lock hold(shapesGuard);
  // The record is copied, so the caller may free or change its own afterwards. NULL leaves the
  // shape as it was.
  if (cursor) shown = *cursor;
  noteChange();
}

// False means that the arrow is shown, and *cursor is then untouched. With NULL it only answers
// whether there is a shape.
bool GetShownCursor(CursorRecord* cursor) {
  const Lock hold(shapesGuard);
  if (shown && cursor) *cursor = *shown;
  return shown.has_value();
}

void showArrow() {
  const Lock hold(shapesGuard);
  shown.reset();
  noteChange();
}

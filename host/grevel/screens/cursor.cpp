/*
 * Keeps whether and where the cursor may be seen, apart from its shape. Hiding and shielding push
 * entries on one stack and ShowCursor() pops the newest of either kind, so calls have to be
 * paired; protected rectangles are kept by token instead and can go in any order. GetCursorState()
 * copies it all under `guard`.
 */
#include "host/grevel/cursor.h"

#include <map>
#include <optional>

#include "host/errors.h"
#include "host/grevel/cursor_shapes.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screen_use.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

Mutex guard;
// With the rectangle where it was shielded.
Lasting<std::vector<std::optional<Rect>>> hidden GUARDED_BY(guard);
Lasting<std::map<std::uint32_t, Rect>> kept GUARDED_BY(guard);
std::uint32_t lastToken GUARDED_BY(guard);
int needed GUARDED_BY(guard) = 0;

}  // namespace

// While one of these objects lives, GetCursorState() reports level 0 however often the cursor was
// hidden. The stack itself stays, so the old level is back after the last one.
CursorIsNeeded::CursorIsNeeded() {
  const Lock hold(guard);
  ++needed;
  noteChange();
}
CursorIsNeeded::~CursorIsNeeded() {
  const Lock hold(guard);
  --needed;
  noteChange();
}

void InitCursor() {
  // The arrow is set before `guard` is taken, so this lock and that of the shapes are not nested.
  showArrow();
  const Lock hold(guard);
  hidden->clear();
  noteChange();
}

void HideCursor() {
  withoutExceptions([&] {
    const Lock hold(guard);
    hidden->emplace_back();
    noteChange();
  });
}

void ShowCursor() {
  const Lock hold(guard);
  // A call without a matching hide is ignored, so the level never falls below 0.
  if (!hidden->empty()) hidden->pop_back();
  noteChange();
}

void ShieldCursor(const Rect* rect, Point offset) {
  withoutExceptions([&] {
    const Lock hold(guard);
    // Taking the offset away makes the rectangle global: with offset.h = 10 a left edge of 30 is
    // kept as 20.
    hidden->push_back(moved(*rect, -offset.h, -offset.v));
  });
}

std::uint32_t ProtectCursor(const Rect* rect) {
  return withoutExceptions([&] {
    const Lock hold(guard);
    do {
      // The counter may wrap round, so 0 and tokens still in use are skipped.
      ++lastToken;
    } while (lastToken == 0 || kept->contains(lastToken));
    kept->emplace(lastToken, *rect);
    return lastToken;
  });
}

void UnprotectCursor(std::uint32_t token) {
  const Lock hold(guard);
  kept->erase(token);
}

CursorState GetCursorState() {
  return withoutExceptions([&] {
    const Lock hold(guard);
    CursorState state{needed ? 0 : static_cast<int>(hidden->size()), {}, {}};
    for (const auto& rect : *hidden) {
      if (rect) state.shielded.push_back(*rect);
    }
    for (const auto& [token, rect] : *kept) state.keptOutOf.push_back(rect);
    return state;
  });
}

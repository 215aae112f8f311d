/*
 * Lets many threads draw on the screens or one change them, and remembers what was drawn. Uses and
 * changes are counted under one mutex, with a limit on every wait. Drawing sets bits in a grid of
 * atomic tiles and then raises `attention`, both without a lock. The one who shows the screen
 * calls forgetChanges(), takes the rectangles and then tries to sleep, so a change in between is
 * not lost.
 */
#include "host/grevel/screen_use.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <thread>

#include "host/grevel/mapping.h"
#include "host/grevel/port.h"
#include "host/grevel/screens.h"
#include "host/lasting.h"
#include "host/mutex.h"

namespace {

constexpr std::chrono::seconds patience{1};

struct Use {
  Mutex mutex;
  std::condition_variable changed;
  int users GUARDED_BY(mutex) = 0;    // of all threads
  int changes GUARDED_BY(mutex) = 0;  // nested ones of one thread
  int waiting GUARDED_BY(mutex) = 0;  // threads that want to change something
  std::thread::id changer GUARDED_BY(mutex);
};
Use& use() {
  static Lasting<Use> only;
  return *only;
}
// This thread's part of Use::users, so that it can tell its own uses from those of others.
thread_local int ownUses = 0;

// The main screen, or the desktop, in tiles: one bit for each of the 64 tiles in a row.
constexpr int tileHeight = 16;
// The width grows so that 64 tiles reach the right edge: 1920 gives the least width of 64, and
// 5120 gives 80.
int tileWidthOf(const Rect& screen) { return std::max(64, (screen.right + 63) / 64); }
std::array<std::atomic<std::uint64_t>, 32768 / tileHeight> drawnTiles;

std::atomic<bool> isItselfDrawn = false;

enum class Attention { nothingNew, changed, asleep };
std::atomic<Attention> attention = Attention::nothingNew;
std::atomic<void (*)()> wakeUp = nullptr;

// The desktop when there is one, else the main screen. Marking and taking tiles both go by it, so
// their tile widths agree.
Rect shownArea() {
  const Rect& desktop = desktopArea();
  return EmptyRect(&desktop) ? (**mainScreen()).rect : desktop;
}

}  // namespace

void beginScreenUse() {
  Use& all = use();
  Lock lock(all.mutex);
  // A thread already inside must not wait: a waiting change waits for that very thread, and both
  // would stand still until patience runs out.
  const bool isInside = ownUses > 0 || (all.changes && all.changer == std::this_thread::get_id());
  if (!isInside) {
    all.changed.wait_for(lock.toWait(), patience, [&] {
      all.mutex.isHeld();
      // New users also queue behind waiting changes, or a steady flow of drawing could keep those
      // out.
      return !all.changes && !all.waiting;
    });
  }
  ++all.users;
  ++ownUses;
}

void endScreenUse() {
  Use& all = use();
  const Lock lock(all.mutex);
  --all.users;
  --ownUses;
  if (all.waiting) all.changed.notify_all();
}

ScreenChange::ScreenChange() {
  Use& all = use();
  Lock lock(all.mutex);
  const auto me = std::this_thread::get_id();
  if (!all.changes || all.changer != me) {
    ++all.waiting;
    all.changed.wait_for(lock.toWait(), patience, [&] {
      all.mutex.isHeld();
      // The thread's own uses do not count: with 3 users, one of them its own, it waits for the
      // other two. When the wait runs out, the change goes ahead all the same.
      return !all.changes && all.users <= std::max(ownUses, 0);
    });
    --all.waiting;
  }
  ++all.changes;
  all.changer = me;
}

ScreenChange::~ScreenChange() {
  Use& all = use();
  const Lock lock(all.mutex);
  if (--all.changes == 0) all.changed.notify_all();
}

void noteChange() {
  if (attention == Attention::changed) return;
  // exchange() lets just one thread find `asleep`, so the procedure is called once. It runs inside
  // whatever locks the caller of noteChange() holds.
  if (attention.exchange(Attention::changed) == Attention::asleep) wakeUp.load()();
}
void forgetChanges() { attention = Attention::nothingNew; }
bool sleepsUntilChange(void (*wake)()) {
  // The procedure is stored before the state can become `asleep`, so whoever finds that state also
  // finds the right procedure.
  wakeUp = wake;
  Attention expected = Attention::nothingNew;
  return attention.compare_exchange_strong(expected, Attention::asleep);
}

void noteDrawing(const Rect& global) {
  const Rect screen = shownArea();
  Rect part;
  if (!SectRect(&global, &screen, &part)) return;
  const int tileWidth = tileWidthOf(screen);
  const int first = part.left / tileWidth, last = (part.right - 1) / tileWidth;
  // Sets the bits from `first` to `last`. With tiles 64 wide, a part from 100 to 300 touches tiles
  // 1 to 4, which gives 0x1E.
  const std::uint64_t tiles = ~std::uint64_t{0} << first & ~std::uint64_t{0} >> (63 - last);
  for (int row = part.top / tileHeight; row <= (part.bottom - 1) / tileHeight; ++row) {
    drawnTiles[static_cast<std::size_t>(row)].fetch_or(tiles);
  }
  // Comes after the bits, so that a reader it wakes finds them.
  noteChange();
}

void noteDrawing(const BitMap& record, const Rect& local) {
  const GDHandle on = screenOf(&record);
  if (!on) return;
  const bool isInWindow = areWindowPixels(record.baseAddr);
  if (!isInWindow) isItselfDrawn = true;
  // The pixels of windows are placed on the desktop from 0, 0, so taking away the record's bounds
  // is enough: with bounds.left = -200 a local 10 is 210.
  const Rect screen = isInWindow ? Rect{} : (**on).rect;
  noteDrawing(moved(local, screen.left - record.bounds.left, screen.top - record.bounds.top));
}

bool isScreenItselfDrawn() { return isItselfDrawn; }
void forgetScreenItself() { isItselfDrawn = false; }

void takeDrawnRects(std::vector<Rect>& rects) {
  rects.clear();
  const Rect screen = shownArea();
  const int tileWidth = tileWidthOf(screen);
  for (int row = 0; row * tileHeight < screen.bottom; ++row) {
    std::atomic<std::uint64_t>& drawn = drawnTiles[static_cast<std::size_t>(row)];
    if (drawn.load(std::memory_order_relaxed) == 0) continue;
    // Taking and clearing are one step, so a bit set from now on stays for the next call. It pairs
    // with fetch_or() in noteDrawing(), which makes pixels written before the bit visible here.
    std::uint64_t tiles = drawn.exchange(0, std::memory_order_acquire);
    const int top = row * tileHeight, bottom = std::min<int>(top + tileHeight, screen.bottom);
    for (int first = 0; tiles; tiles >>= 1, ++first) {
      if (!(tiles & 1)) continue;
      int last = first;
      // Follows a run of set bits while `first` stays at its start. The bits 0110 give first = 1
      // and last = 2, so with tiles 64 wide a rectangle from 64 to 192.
      for (; tiles >> 1 & 1; tiles >>= 1) ++last;
      const Rect rect{cut(top), cut(first * tileWidth), cut(bottom),
                      std::min(cut((last + 1) * tileWidth), screen.right)};
      first = last;
      // Longer rectangles are fewer: continue the one above where it has the same sides.
      const auto above = std::find_if(rects.rbegin(), rects.rend(), [&](const Rect& each) {
        return each.bottom == rect.top && each.left == rect.left && each.right == rect.right;
      });
      if (above != rects.rend()) {
        above->bottom = rect.bottom;
      } else {
        rects.push_back(rect);
      }
    }
  }
}

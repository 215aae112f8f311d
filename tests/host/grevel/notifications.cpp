/*
 * Tests that a function registered for a rectangle of a port is called before drawing changes the
 * pixels there. One shared callback adds each call to a list and then runs an optional function,
 * through which a test looks at the pixels, draws again or changes the registrations from within
 * the call.
 */
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "tests/host/grevel/scene.h"

namespace {

struct Seen {
  CGrafPtr port;
  Rect rect;
  std::uint32_t kind;
  bool operator==(const Seen&) const = default;
};
std::vector<Seen> seen;
// Captures locals by reference, so a test sets it back to null before those go out of scope.
std::function<void()> during;

// The call is stored before `during` runs, so calls nested inside it come later in the list.
void notice(CGrafPtr port, const Rect* rect, std::uint32_t kind, Word reference) {
  EXPECT_EQ(reference, Word(77));
  seen.push_back({port, *rect, kind});
  if (during) during();
}

void paint(const Rect& rect) { PaintRect(&rect); }

}  // namespace

TEST(Notifications, ComeBeforeVisiblePixelsOfThePortChange) {
  const TestWorld other, world;
  constexpr Rect watched{10, 10, 20, 20}, elsewhere{-20000, -20000, -20000, -20000}, clip{0, 0, 50, 50};
  const DrawingNotification notification = RegisterDrawingNotification(world, &watched, notice, 0, 77);
  ASSERT_NE(notification, nullptr);
  seen.clear();
  std::string art;
  during = [&] { art = world.art(watched); };

  ClipRect(&clip);
  paint({15, 15, 100, 100});
  // The rectangle reported is the drawing cut to the clip, 15 to 50 each way, not its share of the
  // watched square.
  EXPECT_EQ(seen, (std::vector<Seen>{{world, {15, 15, 50, 50}, drawnByGrevel}}));
  EXPECT_EQ(art.find('#'), std::string::npos) << "it came too late";

  seen.clear();
  paint({20, 10, 40, 20});  // beside it
  SetPort(other);
  paint({10, 10, 20, 20});  // another port
  SetPort(world);
  constexpr Rect corner{0, 0, 5, 5};
  ClipRect(&corner);
  paint({10, 10, 20, 20});  // clipped away
  SetPortPenLevel(world, -1);
  paint({0, 0, 20, 20});  // hidden
  SetPortPenLevel(world, 0);
  ClipRect(&clip);
  constexpr Rect around{8, 8, 22, 22};
  // With a pen of one pixel this touches only rows and columns 8 and 21, just outside 10 to 20.
  FrameRect(&around);
  SetDrawingNotificationRect(notification, &elsewhere);
  paint({-32768, -32768, 32767, 32767});
  EXPECT_TRUE(seen.empty());

  // It moves with its pixels, and others' drawing is passed on.
  SetDrawingNotificationRect(notification, &watched);
  // The origin is h 100, v 200, so the watched square is now {210, 110, 220, 120} and its old
  // coordinates no longer match.
  SetOrigin(100, 200);
  CallDrawingNotifications(world, &watched, 32);
  EXPECT_TRUE(seen.empty());
  constexpr Rect moved{210, 110, 211, 111};
  CallDrawingNotifications(world, &moved, 32);
  EXPECT_EQ(seen, (std::vector<Seen>{{world, moved, 32}}));
  during = nullptr;
  UnregisterDrawingNotification(notification);
}

TEST(Notifications, MayDrawAndChangeEachOther) {
  DrawingNotification first, second;
  {
    const TestWorld world;
    constexpr Rect watched{10, 10, 20, 20};
    first = RegisterDrawingNotification(world, &watched, notice, 0, 77);
    second = RegisterDrawingNotification(world, &watched, notice, 0, 77);
    seen.clear();
    during = [&] {
      paint(watched);  // calls the second one, but not this one again
      UnregisterDrawingNotification(first);
    };
    paint(watched);
    during = nullptr;
    EXPECT_EQ(seen.size(), 3u);  // the second one: for the drawing of the first, and for the whole
    seen.clear();
    paint(watched);
    EXPECT_EQ(seen.size(), 1u);

    // One that is moved away before its turn is not called.
    first = RegisterDrawingNotification(world, &watched, notice, 0, 77);
    seen.clear();
    during = [&] {
      constexpr Rect elsewhere{-20000, -20000, -20000, -20000};
      // Registered anew, `first` now comes after `second`, whose call moves it away in time.
      SetDrawingNotificationRect(first, &elsewhere);
    };
    paint(watched);
    during = nullptr;
    EXPECT_EQ(seen.size(), 1u);
  }
  constexpr Rect anywhere{0, 0, 1, 1};
  SetDrawingNotificationRect(second, &anywhere);  // its port is gone
  UnregisterDrawingNotification(second);
}

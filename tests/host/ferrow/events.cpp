/*
 * Tests the event queue against input that is scripted beforehand: what is taken, what stays, and
 * how time passes meanwhile. An InputScript queues actions for now or for later moments, and the
 * calls that wait or poll move the StoppedClock on until those moments come.
 */
#include "host/events.h"

#include <gtest/gtest.h>

#include "host/clock.h"
#include "host/grevel/ports.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"

TEST(Events, ComeInOrderWithTimePlaceAndModifiers) {
  StoppedClock clock;
  InputScript script;
  EventRecord event;
  script.moveMouse({10, 20}).press(keyShift).pressButton();
  script.at(0.5).releaseButton().release(keyShift).type(0, 'a').post(eventUpdate, &clock);

  const std::uint32_t start = TickCount();
  EXPECT_TRUE(EventAvail(everyEvent, &event));
  // EventAvail leaves the event in the queue, so the mouse-down can still be taken here.
  EXPECT_TRUE(GetNextEvent(1 << eventMouseDown, &event));
  EXPECT_EQ(event.what, eventMouseDown);
  EXPECT_EQ(event.where, (Point{10, 20}));
  EXPECT_EQ(event.modifiers, modifierShift);
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.what, eventNull);
  EXPECT_EQ(event.where, (Point{10, 20}));

  // The key comes after half a second, which is 30 ticks of a sixtieth. The mask passes over the
  // mouse-up queued before it, which the next call then finds.
  EXPECT_TRUE(WaitNextEvent(1 << eventKeyDown, &event, 600));
  EXPECT_EQ(event.message, Word('a'));
  EXPECT_EQ(event.modifiers, 0);
  EXPECT_EQ(event.when, start + 30);
  EXPECT_EQ(TickCount(), start + 30);
  EXPECT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.what, eventMouseUp);
  EXPECT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.message.to<StoppedClock*>(), &clock);
  EXPECT_FALSE(WaitNextEvent(everyEvent, &event, 60));
  EXPECT_EQ(TickCount(), start + 90);
}

TEST(Events, TimersRunWhileAProgramWaitsAndIdleTimersAlsoWaitForInput) {
  StoppedClock clock;
  InputScript script;
  EventRecord event;
  int timers = 0, idle = 0;
  const auto count = [](EventLoopTimerRef, void* data) { ++*static_cast<int*>(data); };
  EventLoopTimerRef timer, idleTimer;
  InstallEventLoopTimer(GetMainEventLoop(), 1, 1, count, &timers, &timer);
  InstallEventLoopIdleTimer(GetMainEventLoop(), 1, 1, count, &idle, &idleTimer);
  script.at(2.5).type(0, 'x');
  // 270 ticks are 4.5 seconds, so the plain timer fires at 1, 2, 3 and 4. The idle timer fires at
  // 1 and 2, then holds back while the key typed at 2.5 lies untaken. Once it is taken and a call
  // finds nothing, it fires a third time.
  EXPECT_FALSE(WaitNextEvent(1 << eventUpdate, &event, 270));
  EXPECT_EQ(timers, 4);
  EXPECT_EQ(idle, 2);
  EXPECT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(idle, 3);
  RemoveEventLoopTimer(timer);
  RemoveEventLoopTimer(idleTimer);
}

TEST(Events, KeysAndCancel) {
  InputScript script;
  std::uint8_t keys[16];
  script.press(keyCommand).press(keyCapsLock);
  GetKeys(keys);
  // Key n is bit n % 8 of byte n / 8: 0x80 in byte 6 is key 55, and 0x02 in byte 7 is key 57.
  EXPECT_EQ(keys[6], 0x80);
  EXPECT_EQ(keys[7], 0x02);
  script.type(47, '.').release(keyCommand).type(47, '.').type(keyEscape, 27);
  EXPECT_TRUE(CheckEventQueueForUserCancel());  // Command-period
  EXPECT_TRUE(CheckEventQueueForUserCancel());  // Escape
  EXPECT_FALSE(CheckEventQueueForUserCancel());
  EventRecord event;
  EXPECT_TRUE(EventAvail(everyEvent, &event));  // the period alone is still there
}

TEST(Events, ALoopThatTracksTheMouseComesToItsEnd) {
  StoppedClock clock;
  InputScript script;
  script.at(1).pressButton().at(2).moveMouse({5, 6}).releaseButton();
  // Nothing else moves the clock here, so polling the button must itself let time pass, or this
  // loop would not end.
  while (!Button()) {
  }
  int turns = 0;
  for (; StillDown(); ++turns) {
  }
  EXPECT_GT(turns, 50);
  Point where;
  SetOrigin(100, 200);
  GetMouse(&where);
  // Points are given as v, h but SetOrigin takes h first: 5 + 200 and 6 + 100.
  EXPECT_EQ(where, (Point{205, 106}));
  // It also takes the mouse-up from the queue, so the check below finds none.
  EXPECT_FALSE(WaitMouseUp());
  EventRecord event;
  EXPECT_FALSE(EventAvail(1 << eventMouseUp, &event));
}

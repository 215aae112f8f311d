// Event loops with their timers, and the user's input. An event loop is its thread's run loop (see
// host/mirel/): both have one list of timers, whichever of them runs.
#pragma once

#include <cstdint>
#include <functional>

#include "host/types.h"

// --- Event loops

struct EventLoop;
using EventLoopRef = EventLoop*;
struct EventLoopTimer;
using EventLoopTimerRef = EventLoopTimer*;
using EventLoopTimerProcedure = void (*)(EventLoopTimerRef timer, void* data);

EventLoopRef GetMainEventLoop();
// The calling thread's; it ends with the thread.
EventLoopRef GetCurrentEventLoop();
// Runs the calling thread's timers and sources for so many seconds.
OSErr RunEventLoop(double seconds);

// Calls the procedure on the loop's thread, whenever that runs its loop or waits for events: first after the
// delay, then at the interval, or only once when it is 0. A timer that is late fires once, not once for each
// time missed. It stays installed, also after its only call, until it is removed; its procedure may remove
// it or set another time. The timer out may be NULL. paramErr: no such loop, or no procedure.
OSErr InstallEventLoopTimer(EventLoopRef loop, double firstDelay, double interval,
                            EventLoopTimerProcedure procedure, void* data, EventLoopTimerRef* timer);
// The same, but it waits while input is pending.
OSErr InstallEventLoopIdleTimer(EventLoopRef loop, double firstDelay, double interval,
                                EventLoopTimerProcedure procedure, void* data, EventLoopTimerRef* timer);
// paramErr: no such timer.
OSErr RemoveEventLoopTimer(EventLoopTimerRef timer);
// Counted from now; below 0: never. The interval stays and counts from then on.
OSErr SetEventLoopTimerNextFireTime(EventLoopTimerRef timer, double seconds);

// --- Events. They go to the main thread's queue.

enum EventKind : std::uint16_t {
  eventNull = 0,
  eventMouseDown = 1,
  eventMouseUp = 2,
  // Message: key code in bits 8 to 15, character in bits 0 to 7. For one that Halden Roman lacks that is a
  // question mark, and bits 16 to 31 have it in UTF-16.
  eventKeyDown = 3,
  eventAutoKey = 5,   // the same, from a key that is held
  eventUpdate = 6,    // message: the window
  eventActivate = 8,  // message: the window; modifier bit 0: it becomes active
  eventSystem = 15,   // message: 1 in bits 24 to 31; bit 0: the program goes on, else it is suspended
};

enum EventModifier : std::uint16_t {
  modifierActive = 0x0001,
  modifierCommand = 0x0100,
  modifierShift = 0x0200,
  modifierCapsLock = 0x0400,
  modifierOption = 0x0800,
  modifierControl = 0x1000,
};

struct EventRecord {
  std::uint16_t what;
  Word message;
  std::uint32_t when;  // in ticks
  Point where;         // on the screen
  std::uint16_t modifiers;
};

// A mask has the bit `1 << kind` for each kind that is wanted.
constexpr std::uint16_t everyEvent = 0xFFFF;

// Takes the first wanted event out of the queue. Without one it answers false and a null event, with time,
// mouse and modifiers of now. Due timers run first. Updates that were not drawn come again behind it.
bool GetNextEvent(std::uint16_t mask, EventRecord* event);
// The same, but the event stays in the queue and no timer runs.
bool EventAvail(std::uint16_t mask, EventRecord* event);
// Waits so many ticks for a wanted event; timers run meanwhile. The region is for moves of the mouse, which
// make no events here.
bool WaitNextEvent(std::uint16_t mask, EventRecord* event, std::uint32_t sleep, Word region = nullptr);
// Whether an Escape or Command-period waits in the queue. It is taken out, so that it cancels one thing only.
bool CheckEventQueueForUserCancel();

// Whether there is anybody who can answer: a display, or scripted input. Without one no dialog opens, and no
// program should wait for its user.
bool canUserAnswer();

// --- Keyboard and mouse as they are now

enum : std::uint8_t {
  keyReturn = 36,
  keyEscape = 53,
  keyCommand = 55,
  keyShift = 56,
  keyCapsLock = 57,
  keyOption = 58,
  keyControl = 59,
};

// 16 bytes: key k is bit k mod 8 of byte k / 8.
void GetKeys(std::uint8_t* keys);
// In the coordinates of the current port.
void GetMouse(Point* where);
// Whether the button is down.
bool Button();
// Whether it is still down since the last press: no mouse-up waits in the queue.
bool StillDown();
// The same, and takes that mouse-up out of the queue.
bool WaitMouseUp();
void SysBeep(std::int16_t duration);

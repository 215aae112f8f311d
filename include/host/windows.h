// Windows: ports with a place on the screens, and the events that tell of changes to them.
//
// Windows do not cover each other here, and have no frame: a window is its content.
#pragma once

#include "host/errors.h"
#include "host/grevel/ports.h"

struct OpaqueWindow;
using WindowPtr = OpaqueWindow*;

// A new window over this part of the screens, white at first. NULL when memory is short.
WindowPtr NewWindow(const Rect* global);
void DisposeWindow(WindowPtr window);

// The window's port, whose (0, 0) is the window's corner.
CGrafPtr GetWindowPort(WindowPtr window);
void SetPortWindowPort(WindowPtr window);  // makes it current

// Moves the corner to a place on the screens, and the pixels along.
void MoveWindow(WindowPtr window, std::int16_t h, std::int16_t v, bool toFront);

// Lets the window follow the mouse, which was pressed at `start`, until the button is let go. The mouse
// counts as far as it stays in the global rectangle; NULL: everywhere. Before each move a
// `windowBoundsChanging` event goes to the window, whose handlers may change the place.
void DragWindow(WindowPtr window, Point start, const Rect* limits);

// The part of the main screen's top that the menu bar takes.
std::int16_t GetMBarHeight();

// --- Events for handlers

struct Event;
using EventRef = Event*;
struct EventTarget;
using EventTargetRef = EventTarget*;
struct EventHandler;
using EventHandlerRef = EventHandler*;
struct EventHandlerCall;
using EventHandlerCallRef = EventHandlerCall*;

struct EventType {
  OSType eventClass;
  std::uint32_t kind;
  constexpr bool operator==(const EventType&) const = default;
};
inline constexpr EventType windowBoundsChanging{'wind', 20};
inline constexpr OSType currentBoundsParameter = 'crct', rectangleType = 'gvrt';  // a Rect, global

inline constexpr OSErr eventNotHandledErr = -9874, eventParameterNotFoundErr = -9870;

// Handlers are called from the newest to the oldest until one does not answer eventNotHandledErr.
using EventHandlerProcedure = OSErr (*)(EventHandlerCallRef next, EventRef event, Word data);

EventTargetRef GetWindowEventTarget(WindowPtr window);
OSErr InstallEventHandler(EventTargetRef target, EventHandlerProcedure procedure, EventType type, Word data,
                          EventHandlerRef* handler);
OSErr RemoveEventHandler(EventHandlerRef handler);
// Lets the older handlers have the event first.
OSErr CallNextEventHandler(EventHandlerCallRef next, EventRef event);

// Parameters are bytes under a name, of a type that both sides know. -9870 for one that is not there, or of
// another type or size.
OSErr GetEventParameter(EventRef event, OSType name, OSType type, Size size, void* value);
OSErr SetEventParameter(EventRef event, OSType name, OSType type, Size size, const void* value);

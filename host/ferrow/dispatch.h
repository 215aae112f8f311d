// The way of input to handlers.
#pragma once

#include <functional>

#include "host/events.h"
#include "host/windows.h"

// The window in the message shall be closed. Programs that know no such thing get Command-W.
inline constexpr std::uint16_t eventClose = 13;

// Waits for a wanted record, until that time or until `isDone`, which may be empty. Timers run meanwhile.
bool waitForRecord(std::uint16_t mask, EventRecord* record, std::uint64_t until,
                   const std::function<bool()>& isDone = {});

// While it lives, windows behind this one get no presses. NULL: the program's own loop, for all windows.
struct InputLoop {
  explicit InputLoop(WindowRef window);
  ~InputLoop();
  InputLoop(const InputLoop&) = delete;
  InputLoop& operator=(const InputLoop&) = delete;

  const WindowRef window;
  bool isDone = false;
  InputLoop* const around;  // NULL: none
};

// Whether another window waits for an answer first, or a sheet of its own does.
bool isInputBlocked(WindowRef window);

// Whether the program wants this record through the handlers of the window that it is for.
bool isForHandlers(const EventRecord& record);
// Lets handlers have it. False: nobody took it.
bool sendToHandlers(const EventRecord& record);

// The next turn of the wheel that waits. Programs hear nothing of it.
bool takeWheel(EventRecord* turn);
// Scrolls the list under the mouse, unless another window waits for an answer.
void sendWheel(const EventRecord& turn);

// Asks those who would carry out a menu's commands whether they can, before its items are seen or chosen by
// key.
void updateCommandsOf(struct OpaqueMenu* menu);
// A menu item was chosen, as MenuSelect answers it. False: it has no command, or nobody took it.
bool sendCommandOfItem(std::int32_t choice);

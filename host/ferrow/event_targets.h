// Events and those who handle them.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "host/event_handlers.h"

struct Event {
  EventType type;
  double time = 0;
  std::map<OSType, std::pair<OSType, std::string>> parameters{};  // type and bytes, by name
  int holds = 1;
};

// An event for the time of a call: fill it, send it, read the answer.
template <typename T>
void put(Event& event, OSType name, OSType type, const T& value) {
  SetEventParameter(&event, name, type, sizeof value, &value);
}
template <typename T>
T get(const Event& event, OSType name, OSType type, T otherwise = {}) {
  GetEventParameter(const_cast<Event*>(&event), name, type, sizeof otherwise, &otherwise);
  return otherwise;
}

// One that may be asked, whether a program installed it or a view's class has it.
struct EventHandler {
  std::vector<EventType> types;
  EventHandlerProcedure procedure;
  Word data;
  struct EventTarget* target = nullptr;  // where a program installed it
  bool isRemoved = false;                // also during a call that is under way
};
using Handlers = std::vector<std::shared_ptr<EventHandler>>;

// Windows, views, menus and the program. A target may go while one of its handlers runs.
struct EventTarget {
  EventTarget() = default;
  EventTarget(const EventTarget&) = delete;
  EventTarget& operator=(const EventTarget&) = delete;
  virtual ~EventTarget();

  // The handlers that are asked after the program's own.
  virtual void addClassHandlers(Handlers&) const {}
  // What the system does or answers when no handler takes the event.
  virtual OSErr answer(Event&) { return eventNotHandledErr; }
  // Where input and commands go that nobody here takes; NULL: nowhere.
  virtual EventTarget* around() { return nullptr; }

  Handlers handlers;                                                                // the newest first
  const std::shared_ptr<EventTarget*> self = std::make_shared<EventTarget*>(this);  // NULL when it is gone
};

// Only to this target, with what it answers by itself.
OSErr sendTo(EventTarget& target, Event& event);
// Only to these handlers, with what the target answers by itself.
OSErr sendToHandlers(EventTarget& target, const Handlers& handlers, Event& event);
// Upwards from this target, for events that go that way.
OSErr sendUpwards(EventTarget& target, Event& event);

// Events and those who handle them.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <memory_resource>
#include <string>
#include <utility>
#include <vector>

#include "host/errors.h"
#include "host/event_handlers.h"
#include "host/ferrow/reused_late.h"

// What an event needs lies within itself as long as it is little: views and windows must hear that they end
// also when memory is short.
template <std::size_t size>
class OwnRoom : public std::pmr::monotonic_buffer_resource {
 public:
  OwnRoom() : monotonic_buffer_resource(bytes_, size) {}

 private:
  alignas(std::max_align_t) std::byte bytes_[size];
};

struct Event {
  EventType type;
  double time = 0;
  OwnRoom<1024> room{};
  std::pmr::map<OSType, std::pair<OSType, std::pmr::string>> parameters{&room};  // type and bytes, by name
  bool lacksParameters = false;  // memory was short: nobody gets it
};

// An event for the time of a call: fill it, send it, read the answer.
template <typename T>
void put(Event& event, OSType name, OSType type, const T& value) {
  if (SetEventParameter(&event, name, type, sizeof value, &value) != noErr) event.lacksParameters = true;
}
template <typename T>
T get(const Event& event, OSType name, OSType type, T otherwise = {}) {
  GetEventParameter(const_cast<Event*>(&event), name, type, sizeof otherwise, &otherwise);
  return otherwise;
}

// One that may be asked, whether a program installed it or a view's class has it.
struct EventHandler : ReusedLate<EventHandler> {
  std::vector<EventType> types;
  EventHandlerProcedure procedure;
  Word data;
  struct EventTarget* target = nullptr;  // where a program installed it
  bool isRemoved = false;                // also during a call that is under way
};
using Handlers = std::pmr::vector<std::shared_ptr<EventHandler>>;

// Windows, views, menus and the program. A target may go while one of its handlers runs.
struct EventTarget {
  EventTarget() : EventTarget(std::make_shared<EventTarget*>(this)) {}
  explicit EventTarget(std::shared_ptr<EventTarget*> self) : self(std::move(self)) {}
  EventTarget(const EventTarget&) = delete;
  EventTarget& operator=(const EventTarget&) = delete;
  virtual ~EventTarget();

  // The handlers that are asked after the program's own.
  virtual void addClassHandlers(Handlers&) const {}
  // What the system does or answers when no handler takes the event.
  virtual OSErr answer(Event&) { return eventNotHandledErr; }
  // Where input and commands go that nobody here takes; NULL: nowhere.
  virtual EventTarget* around() { return nullptr; }

  Handlers handlers;                         // the newest first
  const std::shared_ptr<EventTarget*> self;  // NULL when it is gone
};

// None of these throws: memFullErr.
// Only to this target, with what it answers by itself.
OSErr sendTo(EventTarget& target, Event& event);
// Only to these handlers, with what the target answers by itself.
[[nodiscard]] OSErr sendToHandlers(EventTarget& target, const Handlers& handlers, Event& event);
// Upwards from this target, for events that go that way.
[[nodiscard]] OSErr sendUpwards(EventTarget& target, Event& event);

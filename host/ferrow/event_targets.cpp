#include "host/ferrow/event_targets.h"

#include <cstring>
#include <new>

struct EventHandlerCall {
  EventTarget& target;
  std::list<EventHandler>::iterator next;
};

namespace {

OSErr callFrom(EventTarget& target, std::list<EventHandler>::iterator from, Event& event) {
  while (from != target.handlers.end()) {
    const EventHandler handler = *from++;
    if (handler.type != event.type) continue;
    EventHandlerCall call{target, from};
    if (const OSErr error = handler.procedure(&call, &event, handler.data); error != eventNotHandledErr) {
      return error;
    }
  }
  return eventNotHandledErr;
}

}  // namespace

OSErr sendEvent(EventTarget& target, Event& event) {
  return callFrom(target, target.handlers.begin(), event);
}

OSErr CallNextEventHandler(EventHandlerCallRef next, EventRef event) {
  return callFrom(next->target, next->next, *event);
}

OSErr InstallEventHandler(EventTargetRef target, EventHandlerProcedure procedure, EventType type, Word data,
                          EventHandlerRef* handler) try {
  if (!target || !procedure) return paramErr;
  target->handlers.push_front({target, type, procedure, data});
  if (handler) *handler = &target->handlers.front();
  return noErr;
} catch (const std::bad_alloc&) {
  return memFullErr;
}

OSErr RemoveEventHandler(EventHandlerRef handler) {
  if (!handler) return paramErr;
  handler->target->handlers.remove_if([&](const EventHandler& each) { return &each == handler; });
  return noErr;
}

OSErr GetEventParameter(EventRef event, OSType name, OSType type, Size size, void* value) {
  const auto found = event->parameters.find(name);
  if (found == event->parameters.end() || found->second.type != type ||
      found->second.bytes.size() != static_cast<std::size_t>(size)) {
    return eventParameterNotFoundErr;
  }
  std::memcpy(value, found->second.bytes.data(), found->second.bytes.size());
  return noErr;
}

OSErr SetEventParameter(EventRef event, OSType name, OSType type, Size size, const void* value) try {
  event->parameters[name] = {type, {static_cast<const char*>(value), static_cast<std::size_t>(size)}};
  return noErr;
} catch (const std::bad_alloc&) {
  return memFullErr;
}

/*
 * Carries an event through the handlers of a target, then to the target's own answer, and for
 * input and commands on to the targets around it. An answer other than eventNotHandledErr ends the
 * way. Handlers may remove handlers or end the target while they run, so sending works on a copy
 * of the list, skips handlers marked as removed, and watches a shared cell that the target's
 * destructor sets to null.
 */
#include "host/ferrow/event_targets.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <unordered_set>

#include "host/clock.h"
#include "host/lasting.h"

// The rest of the way that an event takes through one target.
struct EventHandlerCall {
  std::shared_ptr<EventTarget*> target;
  // Belongs to the send that is under way, so a handler must not keep its call reference after
  // returning.
  const Handlers& handlers;
  std::size_t next;
};

namespace {

// All that a program has installed: it may hold on to one longer than its target lives.
std::unordered_set<EventHandlerRef>& installed() {
  static Lasting<std::unordered_set<EventHandlerRef>> all;
  return *all;
}

// Works on its own copy of the place, so CallNextEventHandler can go on from there without moving
// the caller's.
OSErr goOn(EventHandlerCall from, Event& event) {
  // The handlers of a view's class must not be asked for a view that has ended.
  while (*from.target && from.next < from.handlers.size()) {
    // Holds the handler while it runs, as it may remove itself. The step to the next one comes
    // before the call, so the reference it gets points behind it.
    const std::shared_ptr<EventHandler> handler = from.handlers[from.next++];
    // The list may have been copied before the handler was removed, hence the mark.
    if (handler->isRemoved || !std::ranges::count(handler->types, event.type)) continue;
    const OSErr result = handler->procedure(&from, &event, handler->data);
    if (result != eventNotHandledErr) return result;
  }
  // The target itself comes last, if it still exists.
  return *from.target ? (**from.target).answer(event) : eventNotHandledErr;
}

// Other kinds, such as window events, concern one target and stop there.
bool goesUpwards(const Event& event) {
  const OSType kind = event.type.eventClass;
  return kind == mouseEvents || kind == keyboardEvents || kind == textEvents || kind == commandEvents;
}

}  // namespace

// Sends under way see the null and stop. Handlers leave the set of installed ones, so a later
// RemoveEventHandler answers paramErr and does not touch them.
EventTarget::~EventTarget() {
  *self = nullptr;
  for (const auto& handler : handlers) {
    handler->isRemoved = true;
    installed().erase(handler.get());
  }
}

OSErr sendTo(EventTarget& target, Event& event) {
  return withoutExceptions([&] {
    OwnRoom<1024> room;
    // Handlers installed while the event is under way are not in the copy and do not get this
    // event.
    Handlers handlers(target.handlers, &room);
    target.addClassHandlers(handlers);
    return sendToHandlers(target, handlers, event);
  });
}

OSErr sendToHandlers(EventTarget& target, const Handlers& handlers, Event& event) {
  if (event.lacksParameters) return memFullErr;
  const OSErr result = withoutExceptions([&] { return goOn({target.self, handlers, 0}, event); });
  // Asked again, because a handler may have failed to store a parameter. sendUpwards ends at this
  // error.
  return event.lacksParameters ? OSErr{memFullErr} : result;
}

OSErr sendUpwards(EventTarget& target, Event& event) {
  // Holds the cell and not the target, so it can still tell after the call whether the target has
  // ended.
  for (std::shared_ptr<EventTarget*> each = target.self; *each;) {
    const OSErr result = sendTo(**each, event);
    if (result != eventNotHandledErr || !*each || !goesUpwards(event)) return result;
    EventTarget* const next = (**each).around();
    if (!next) break;
    each = next->self;
  }
  return eventNotHandledErr;
}

OSErr CallNextEventHandler(EventHandlerCallRef next, EventRef event) {
  return withoutExceptions([&] { return goOn(*next, *event); });
}

OSErr InstallEventHandler(EventTargetRef target, EventHandlerProcedure procedure,
                          std::span<const EventType> types, Word data, EventHandlerRef* handler) {
  return withoutExceptions([&]() -> OSErr {
    if (!target || !procedure) return paramErr;
    auto made = std::shared_ptr<EventHandler>(
        new EventHandler{{}, std::vector(types.begin(), types.end()), procedure, data, target});
    // Makes room first, so that the insertion at the end needs no memory once the handler is
    // registered.
    target->handlers.reserve(target->handlers.size() + 1);
    installed().insert(made.get());
    if (handler) *handler = made.get();
    // At the front: the handler installed last is asked first.
    target->handlers.insert(target->handlers.begin(), std::move(made));
    return noErr;
  });
}

OSErr RemoveEventHandler(EventHandlerRef handler) {
  // Looks up the address before using it, so a handler that went with its target is refused.
  if (installed().erase(handler) == 0) return paramErr;
  // Must come before the erasure, which may drop the last hold on the handler.
  handler->isRemoved = true;
  std::erase_if(handler->target->handlers, [&](const auto& each) { return each.get() == handler; });
  return noErr;
}

// Null when memory is short. The caller gives the event back with ReleaseEvent.
EventRef CreateEvent(EventType type, double time) { return new (std::nothrow) Event{type, time}; }
void ReleaseEvent(EventRef event) { delete event; }
EventType GetEventType(EventRef event) { return event->type; }
double GetEventTime(EventRef event) { return event->time; }
// Seconds: 1500000000 nanoseconds give 1.5.
double GetCurrentEventTime() { return static_cast<double>(HostNanoseconds()) / 1e9; }

OSErr SendEventToEventTarget(EventRef event, EventTargetRef target) {
  return event && target ? sendUpwards(*target, *event) : OSErr{paramErr};
}
OSErr SendEventToEventTargetOnly(EventRef event, EventTargetRef target) {
  return event && target ? sendTo(*target, *event) : OSErr{paramErr};
}

OSErr GetEventParameter(EventRef event, OSType name, OSType type, Size size, void* value) {
  const auto found = event->parameters.find(name);
  if (found == event->parameters.end()) return eventParameterNotFoundErr;
  const auto& [itsType, bytes] = found->second;
  // Type and size must match exactly; a wrong one is answered like a missing parameter, and
  // `value` stays as it was.
  if (itsType != type || bytes.size() != static_cast<std::size_t>(size)) return eventParameterNotFoundErr;
  std::memcpy(value, bytes.data(), bytes.size());
  return noErr;
}

OSErr SetEventParameter(EventRef event, OSType name, OSType type, Size size, const void* value) {
  return withoutExceptions([&]() -> OSErr {
    auto& [itsType, bytes] = event->parameters[name];
    // Copies the bytes and replaces an earlier value of that name, so the caller's need not
    // outlive the call.
    bytes.assign(static_cast<const char*>(value), static_cast<std::size_t>(size));
    itsType = type;
    return noErr;
  });
}

// Events and those who handle them.
#pragma once

#include <list>
#include <map>
#include <string>

#include "host/windows.h"

struct Event {
  struct Parameter {
    OSType type;
    std::string bytes;
  };
  EventType type;
  std::map<OSType, Parameter> parameters;
};

struct EventHandler {
  EventTarget* target;
  EventType type;
  EventHandlerProcedure procedure;
  Word data;
};

struct EventTarget {
  std::list<EventHandler> handlers;  // the newest first
};

OSErr sendEvent(EventTarget& target, Event& event);

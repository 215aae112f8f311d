// What a movie keeps of its controller.
#pragma once

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/lists.h"
#include "kinemo/types.h"

// The controller, and what it works with.
struct AttachedController {
  ComponentInstance instance;
  KMIdleManager idleManager;
  Handle wiredActionProcs;
  KMList kmList;
};

// Offscreen worlds that dispose of themselves.
#pragma once

#include <memory>
#include <type_traits>

#include "host/grevel/worlds.h"

struct DisposesWorld {
  void operator()(GWorldPtr world) const { DisposeGWorld(world); }
};
// Declare it before the SavedWorld that makes another port current at the end.
using OwnedWorld = std::unique_ptr<std::remove_pointer_t<GWorldPtr>, DisposesWorld>;

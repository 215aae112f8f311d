// The storage of components that keep one object for each instance and do nothing else when it opens or
// closes:
//   {openComponentSelector, receiveCall<makeStorage<Parser>>},
//   {closeComponentSelector, receiveCall<deleteStorage<Parser>>},
#pragma once

#include "host/components.h"

template <typename Storage>
OSErr makeStorage(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Storage);
  return noErr;
}

template <typename Storage>
OSErr deleteStorage(Storage* storage, ComponentInstance) {
  delete storage;
  return noErr;
}

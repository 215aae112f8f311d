// The storage of components that keep one object for each instance and do nothing else when it opens or
// closes:
//   {openComponentSelector, receiveCall<makeStorage<Parser>>},
//   {closeComponentSelector, receiveCall<deleteStorage<Parser>>},
#pragma once

#include "host/components.h"
#include "host/errors.h"
#include "host/kept.h"

template <typename Storage>
[[nodiscard]] OSErr makeStorage(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new Storage);
  return noErr;
}

template <typename Storage>
[[nodiscard]] OSErr deleteStorage(Storage* storage, ComponentInstance) {
  delete storage;
  return noErr;
}

// The same for a KeptRecord. Whoever is called back by an operation may close the instance: such an operation
// holds its storage, in a Kept, until it returns.
template <typename Storage>
[[nodiscard]] OSErr makeKeptStorage(Word, ComponentInstance instance) {
  auto* const storage = makeRecord<Storage>();
  if (!storage) return memFullErr;
  SetComponentInstanceStorage(instance, storage);
  return noErr;
}

template <typename Storage>
[[nodiscard]] OSErr letGoOfStorage(Storage* storage, ComponentInstance) {
  letGo(storage);
  return noErr;
}

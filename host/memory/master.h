// Master pointers, and how they come back.
#pragma once

#include "host/component_call.h"
#include "host/types.h"

// What a handle points to: its first field is the master pointer itself.
struct Master {
  char* block;  // NULL: emptied or disposed of
  Size size;
  Size room;  // bytes that the block has
  Master* next;
  std::uint32_t uses;  // how often it came back: tells one handle from a later one in the same place
  std::uint8_t state;
  bool live;
};

// A master pointer that is all zero but for `uses`; NULL when memory is short.
Master* takeMaster();

// Takes back one that holds NULL. It lies idle until some thousand others have come back after it.
void giveBackMaster(Master* master);

// NULL for no handle, for one that was disposed of, and for the error of a component that should have answered one:
// clients go on with what MCCut or MCGetControllerBoundsRgn say without a look at it.
inline Master* masterOf(Handle handle) {
  auto* master = reinterpret_cast<Master*>(handle);
  return isAddress(reinterpret_cast<ComponentResult>(handle)) && master->live ? master : nullptr;
}

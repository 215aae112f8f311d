/*
 * Makes, resizes and disposes of handles. A handle is the address of the block pointer in its
 * master, so the block may move while the handle stays the same. The master also holds the size in
 * use and the room that the block has; size changes within the room need no new memory. As each
 * block's header names its master, every block that is made or moved passes through attach. Locked
 * handles keep their block in place, except when they are disposed of.
 */
#include <algorithm>
#include <limits>

#include "host/memory.h"
#include "host/memory/block.h"

namespace {

// Below this, half as much again still fits into a Size.
constexpr Size smallestHuge = std::numeric_limits<Size>::max() / 2;

void report(OSErr* out, OSErr error) {
  if (out) *out = error;
}

Handle handleOf(Master* master) { return &master->block; }

bool isLocked(const Master* master) { return master->state & lockedHandleState; }

void attach(Master* master, char* block, Size size, Size room) {
  headerOf(block)->owner = master;
  master->block = block;
  master->size = size;
  master->room = room;
}

void freeBlockOf(Master* master) {
  freeBlock(std::exchange(master->block, nullptr));
  // With no room left, a later size above 0 asks for a new block.
  master->size = master->room = 0;
}

Handle newHandle(Size size, bool clear, OSErr* error) {
  char* block = allocateBlock(size, clear);
  Master* master = block ? takeMaster() : nullptr;
  if (!master) {
    // The block exists already when no master can be had, and would be lost. It may also be NULL
    // here, which freeBlock accepts.
    freeBlock(block);
    report(error, memFullErr);
    return nullptr;
  }
  attach(master, block, size, size);
  master->live = true;
  report(error, noErr);
  return handleOf(master);
}

// Grows the room by half at least, so that many small steps cost no more than one large one.
OSErr grow(Master* master, Size size) {
  // A room of 1000 that must hold 1001 becomes 1500, while a room of 100 that must hold 1000
  // becomes just 1000. When memory is short growBlock lowers `room` to the size.
  Size room = std::max(size, master->room < smallestHuge ? master->room + master->room / 2 : 0);
  char* block = growBlock(master->block, size, &room);
  if (!block) return memFullErr;
  // Needed even if the address is the same: a handle that had no block gets one whose header is
  // still unfilled.
  attach(master, block, size, room);
  return noErr;
}

// Gives back what a block has too much, when that is worth the call: half of a large one, nearly all of a
// small one.
void trim(Master* master) {
  constexpr Size worthIt = 1 << 10, large = 1 << 16;
  if (isLocked(master) || master->room < worthIt) return;
  // A room of 4096 is cut at 256 bytes or fewer, one of 65536 already at 32768.
  if (master->size > master->room / (master->room < large ? 16 : 2)) return;
  attach(master, trimBlock(master->block, master->size), master->size, master->size);
}

}  // namespace

Handle QRMemNewHandle(Size size, OSErr* error) { return newHandle(size, false, error); }
Handle QRMemNewHandleClear(Size size, OSErr* error) { return newHandle(size, true, error); }

Handle QRMemNewEmptyHandle(OSErr* error) {
  Master* master = takeMaster();
  report(error, master ? noErr : memFullErr);
  if (!master) return nullptr;
  master->live = true;
  return handleOf(master);
}

OSErr QRMemDisposeHandle(Handle handle) {
  Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  master->live = false;
  freeBlockOf(master);
  // This raises the master's use count, by which a LentHandle notices that its handle is gone.
  giveBackMaster(master);
  return noErr;
}

OSErr QRMemEmptyHandle(Handle handle) {
  Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  if (isLocked(master)) return memLockedErr;
  freeBlockOf(master);
  return noErr;
}

OSErr QRMemReallocateHandle(Handle handle, Size size) {
  Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  if (isLocked(master)) return memLockedErr;
  // The new block comes first, so that a failure leaves the old contents. On success they are not
  // carried over.
  char* block = allocateBlock(size, false);
  if (!block) return memFullErr;
  freeBlockOf(master);
  attach(master, block, size, size);
  return noErr;
}

OSErr QRMemSetHandleSize(Handle handle, Size size) {
  Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  if (size < 0) return memFullErr;
  if (size > master->room || !master->block) {
    // Only a block that exists can be locked in place, so a locked handle without one may still
    // get it.
    return isLocked(master) && master->block ? memLockedErr : grow(master, size);
  }
  // The block stays where it is, so a locked handle can grow this way too, up to its room.
  master->size = size;
  trim(master);
  return noErr;
}

Size QRMemGetHandleSize(Handle handle, OSErr* error) {
  const Master* master = masterOf(handle);
  report(error, master ? noErr : nilHandleErr);
  return master ? master->size : 0;
}

std::uint8_t QRMemHGetState(Handle handle, OSErr* error) {
  const Master* master = masterOf(handle);
  report(error, master ? noErr : nilHandleErr);
  return master ? master->state : 0;
}

OSErr QRMemHSetState(Handle handle, std::uint8_t state) {
  Master* master = masterOf(handle);
  if (!master) return nilHandleErr;
  master->state = state;
  return noErr;
}

Handle QRMemRecoverHandle(const void* block, OSErr* error) {
  // Reads the header right in front of the address, so this must be the start of a block and not a
  // place within it. Fixed blocks have no owner and give nilHandleErr.
  Master* owner = block ? headerOf(block)->owner : nullptr;
  report(error, owner ? noErr : nilHandleErr);
  return owner ? handleOf(owner) : nullptr;
}

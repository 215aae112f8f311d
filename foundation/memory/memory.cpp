#include "kinemo/memory.h"

#include <cstdlib>

#include "host/clock.h"
#include "host/events.h"
#include "host/memory.h"
#include "host/sound.h"
#include "host/text.h"

Handle KMNewHandle(Size size, OSErr* error) { return QRMemNewHandle(size, error); }
Handle KMNewHandleClear(Size size, OSErr* error) { return QRMemNewHandleClear(size, error); }
Handle KMNewEmptyHandle(OSErr* error) { return QRMemNewEmptyHandle(error); }
OSErr KMReallocateHandle(Handle handle, Size size) { return QRMemReallocateHandle(handle, size); }
Handle KMRecoverHandle(const void* block, OSErr* error) { return QRMemRecoverHandle(block, error); }
OSErr KMEmptyHandle(Handle handle) { return QRMemEmptyHandle(handle); }
OSErr KMDisposeHandle(Handle handle) { return QRMemDisposeHandle(handle); }
OSErr KMSetHandleSize(Handle handle, Size size) { return QRMemSetHandleSize(handle, size); }
Size KMGetHandleSize(Handle handle, OSErr* error) { return QRMemGetHandleSize(handle, error); }
std::uint8_t KMHGetState(Handle handle, OSErr* error) { return QRMemHGetState(handle, error); }
OSErr KMHSetState(Handle handle, std::uint8_t state) { return QRMemHSetState(handle, state); }
OSErr KMHandToHand(Handle* handle) { return QRMemHandToHand(handle); }
OSErr KMPtrToXHand(const void* bytes, Handle handle, Size size) {
  return QRMemPtrToXHand(bytes, handle, size);
}
OSErr KMPtrToHand(const void* bytes, Handle* handle, Size size) {
  return QRMemPtrToHand(bytes, handle, size);
}
OSErr KMHandAndHand(Handle from, Handle to) { return QRMemHandAndHand(from, to); }
OSErr KMPtrAndHand(const void* bytes, Handle handle, Size size) {
  return QRMemPtrAndHand(bytes, handle, size);
}
Size KMMunger(Handle handle, Size offset, const void* find, Size findSize, const void* with, Size withSize,
              OSErr* error) {
  return QRMemMunger(handle, offset, find, findSize, with, withSize, error);
}
Ptr KMNewPtr(Size size, OSErr* error) { return QRMemNewPtr(size, error); }
Ptr KMNewPtrClear(Size size, OSErr* error) { return QRMemNewPtrClear(size, error); }
OSErr KMDisposePtr(void* block) { return QRMemDisposePtr(block); }
OSErr KMSetPtrSize(void* block, Size size) { return QRMemSetPtrSize(block, size); }
Size KMGetPtrSize(const void* block, OSErr* error) { return QRMemGetPtrSize(block, error); }
Handle NewHandleSystemSafe(Size size) { return NewHandle(size); }
Ptr NewPtrSystemSafe(Size size) { return NewPtr(size); }

OSErr KMHLock(Handle handle) {
  OSErr error = noErr;
  const std::uint8_t state = QRMemHGetState(handle, &error);
  return error != noErr ? error : QRMemHSetState(handle, state | lockedHandleState);
}

OSErr KMHUnlock(Handle handle) {
  OSErr error = noErr;
  const std::uint8_t state = QRMemHGetState(handle, &error);
  return error != noErr ? error : QRMemHSetState(handle, state & ~lockedHandleState);
}

void* KMMallocWithError(std::size_t size, OSErr* error) {
  void* block = std::malloc(size);
  if (error) *error = block ? noErr : memFullErr;
  return block;
}

void* KMCallocWithError(std::size_t count, std::size_t size, OSErr* error) {
  void* block = std::calloc(count, size);
  if (error) *error = block ? noErr : memFullErr;
  return block;
}

Handle KMrHandToHand(Handle handle, OSErr* error) {
  const OSErr result = QRMemHandToHand(&handle);
  if (error) *error = result;
  return result == noErr ? handle : nullptr;
}

Handle kmrHandToHand(Handle handle) { return HandToHand(&handle) == noErr ? handle : nullptr; }

Handle rPtrToHand(const void* bytes, Size size) {
  Handle handle = nullptr;
  return PtrToHand(bytes, &handle, size) == noErr ? handle : nullptr;
}

std::int32_t rPurgeSpace(std::int32_t* contiguous) { return PurgeSpace(contiguous); }
std::int32_t rTotalSpace() {
  std::int32_t contiguous = 0;
  return PurgeSpace(&contiguous);
}
std::int32_t rContigSpace() {
  std::int32_t contiguous = 0;
  PurgeSpace(&contiguous);
  return contiguous;
}
std::int32_t rContigSysSpace() { return rContigSpace(); }

std::int16_t rRelStringFT(ConstStr255Param a, ConstStr255Param b) {
  if (!a || !b) return 0;
  return static_cast<std::int16_t>(RelString(a, b, false, false));
}

CGrafPtr GetTheGrafPtr() {
  CGrafPtr port = nullptr;
  GetPort(&port);
  return port;
}

std::uint32_t rSndSoundManagerVersion() { return SndSoundManagerVersion(); }

std::uint32_t MicroSeconds() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return static_cast<std::uint32_t>(time);
}

std::int16_t rTrimRect(RgnHandle region, Rect* rect, bool option) {
  return rect ? TrimRect(region, rect, option) : std::int16_t{0};
}

namespace {
bool keyIsDown(int key) {
  std::uint8_t keys[16] = {};
  GetKeys(keys);
  return keys[key / 8] >> key % 8 & 1;
}
}  // namespace

bool ShiftDown() { return keyIsDown(keyShift); }
bool CapsLockDown() { return keyIsDown(keyCapsLock); }
bool OptionDown() { return keyIsDown(keyOption); }
bool ControlDown() { return keyIsDown(keyControl); }
bool CommandDown() { return keyIsDown(keyCommand); }
std::int32_t GetModifierKeys() {
  std::uint8_t keys[16] = {};
  GetKeys(keys);
  return static_cast<std::int8_t>(keys[7]);
}
bool OptionOnlyDown() { return GetModifierKeys() == 1 << (keyOption - 56); }
bool KeypadPeriodDown() { return false; }
bool KeypadZeroDown() { return false; }
bool KeypadStarDown() { return false; }

void kmaddLogEntry() {}
void EndianCommonChunk_NtoB(void*) {}
void EndianContainerChunk_NtoB(void*) {}
void EndianExtCommonChunk_NtoB(void*) {}
void EndianSoundDataChunk_NtoB(void*) {}
void EndianVersionChunk_NtoB(void*) {}
void EndianImageDescription_BtoN(void*) {}
void EndianImageDescription_NtoB(void*) {}
void EndianModifierTrackGraphicsModeRecord_BtoN(void*) {}
void EndianMatrixRecord_BtoN(void*) {}

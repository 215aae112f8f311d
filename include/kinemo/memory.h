// Handles, pointers and a few services of the host under the library's own names. Each call does what the
// host's call of the same name does; see host/memory.h.
#pragma once

#include "host/grevel/ports.h"
#include "host/grevel/regions.h"
#include "host/types.h"

extern "C" {

Handle KMNewHandle(Size size, OSErr* error);
Handle KMNewHandleClear(Size size, OSErr* error);
Handle KMNewEmptyHandle(OSErr* error);
OSErr KMReallocateHandle(Handle handle, Size size);
Handle KMRecoverHandle(const void* block, OSErr* error);
OSErr KMEmptyHandle(Handle handle);
OSErr KMDisposeHandle(Handle handle);
OSErr KMSetHandleSize(Handle handle, Size size);
Size KMGetHandleSize(Handle handle, OSErr* error);
std::uint8_t KMHGetState(Handle handle, OSErr* error);
OSErr KMHSetState(Handle handle, std::uint8_t state);
OSErr KMHandToHand(Handle* handle);
OSErr KMPtrToXHand(const void* bytes, Handle handle, Size size);
OSErr KMPtrToHand(const void* bytes, Handle* handle, Size size);
OSErr KMHandAndHand(Handle from, Handle to);
OSErr KMPtrAndHand(const void* bytes, Handle handle, Size size);
Size KMMunger(Handle handle, Size offset, const void* find, Size findSize, const void* with, Size withSize,
              OSErr* error);
Ptr KMNewPtr(Size size, OSErr* error);
Ptr KMNewPtrClear(Size size, OSErr* error);
OSErr KMDisposePtr(void* block);
OSErr KMSetPtrSize(void* block, Size size);
Size KMGetPtrSize(const void* block, OSErr* error);
Handle NewHandleSystemSafe(Size size);
Ptr NewPtrSystemSafe(Size size);

// Lock and unlock a handle; the other bits of its state stay.
OSErr KMHLock(Handle handle);
OSErr KMHUnlock(Handle handle);

// Heap blocks for free(). The error, when asked for, is 0 or memFullErr.
void* KMMallocWithError(std::size_t size, OSErr* error);
void* KMCallocWithError(std::size_t count, std::size_t size, OSErr* error);

// New handles with a copy of a handle or of bytes; NULL on failure.
Handle KMrHandToHand(Handle handle, OSErr* error);
Handle kmrHandToHand(Handle handle);
Handle rPtrToHand(const void* bytes, Size size);

std::int32_t rTotalSpace();
std::int32_t rContigSpace();
std::int32_t rContigSysSpace();
std::int32_t rPurgeSpace(std::int32_t* contiguous);

// -1, 0 or 1; neither case nor marks count.
std::int16_t rRelStringFT(ConstStr255Param a, ConstStr255Param b);
CGrafPtr GetTheGrafPtr();
std::uint32_t rSndSoundManagerVersion();
// The low 32 bits of the host's counter.
std::uint32_t MicroSeconds();
std::int16_t rTrimRect(RgnHandle region, Rect* rect, bool option);

// Which modifier keys are down. `GetModifierKeys` is the byte of keys 56 to 63 of the key map.
bool ShiftDown();
bool CapsLockDown();
bool OptionDown();
bool ControlDown();
bool CommandDown();
std::int32_t GetModifierKeys();
bool OptionOnlyDown();
bool KeypadPeriodDown();
bool KeypadZeroDown();
bool KeypadStarDown();

// These do nothing: the records that they are for lie in memory as they do in a file.
void kmaddLogEntry();
void EndianCommonChunk_NtoB(void* record);
void EndianContainerChunk_NtoB(void* record);
void EndianExtCommonChunk_NtoB(void* record);
void EndianSoundDataChunk_NtoB(void* record);
void EndianVersionChunk_NtoB(void* record);
void EndianImageDescription_BtoN(void* record);
void EndianImageDescription_NtoB(void* record);
void EndianModifierTrackGraphicsModeRecord_BtoN(void* record);
void EndianMatrixRecord_BtoN(void* record);

}  // extern "C"

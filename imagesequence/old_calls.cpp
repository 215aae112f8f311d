// Calls that have nothing left to do.
#include "host/errors.h"
#include "kinemo/legacy.h"

// The variadic ones accept whatever arguments a caller passes and look at none of them. noErr lets
// that caller carry on as if the work had been done.
OSErr NewCursorNotify(...) { return noErr; }
OSErr DisposeCursorNotify(...) { return noErr; }
OSErr SetCursorNotifyRect(...) { return noErr; }
OSErr CursorShielded(...) { return noErr; }
void InstallDeferredCursorTask(...) {}
OSErr MakeImageBuffer(...) { return noErr; }
void* FindChannel(...) { return nullptr; }
OSErr InstallVBlanks(...) { return noErr; }
void RemoveVBlanks(...) {}
std::int32_t SetMaxZone() { return 0; }
void ICMExitToShell() {}
std::int32_t SelectorForOrrinToDelete() { return -1; }

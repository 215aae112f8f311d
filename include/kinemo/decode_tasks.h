// The thread on which decompressors do what takes long: one for the whole process, which takes the tasks in
// their order.
#pragma once

#include "host/system.h"
#include "kinemo/types.h"

// Stays the caller's, and must live until its procedure is called or it is taken out.
struct ICMVideoDecodeTask {
  QueueElement* next;
  void (*procedure)(Word refCon);
  Word refCon;
};

extern "C" {

// One that waits already goes to the end.
OSErr ICMInstallVideoDecodeTask(ICMVideoDecodeTask* task);
// queueErr when it has begun, or was never there.
OSErr ICMUninstallVideoDecodeTask(ICMVideoDecodeTask* task);

}  // extern "C"

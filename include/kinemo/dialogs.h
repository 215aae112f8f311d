// Dialogs from the current resource files, for programs and plug-ins. All of it is for the main thread.
#pragma once

#include "host/dialogs.h"

// How KMGetNewDialog makes the dialog.
enum KMDialogFlags : std::uint32_t {
  dialogHasDefaultItem = 0x1,  // item 1
  dialogHasCancelItem = 0x2,   // item 2
  dialogTracksCursor = 0x4,
  dialogIsMovable = 0x8,
  dialogItemsHoldOthers = 0x10,
  dialogIsSheet = 0x20,  // for KMShowSheetWindow
};

// Names the window that a dialog belongs to as a sheet.
struct KMSheetDescriptor {
  Size size;   // of this record
  OSType tag;  // 'ferr'
  WindowRef parent;
};

// What happens in a dialog that runs by events: each event comes as a record, and one without an event 30
// times a second. Anything but 0 in the result ends the dialog.
using KMDialogEventProc = void (*)(DialogRef dialog, EventRecord* event, std::uint32_t* result, Word refCon);

extern "C" {

// Makes the dialog that the current resource file describes under this number. NULL when it is not there, or
// when nobody could answer. Only the description says whether it is shown.
DialogRef KMGetNewDialog(std::int16_t id, void* storage, WindowRef behind, std::uint32_t flags);
void KMCloseDialog(DialogRef dialog);

// A filter for ModalDialog that also lets the user move the dialog.
bool KMStdDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);

// A frame for a group of items; below 8 pixels a line. The second one suits SetDialogItemDrawProc.
void KMFrameGrayRect(const Rect* rect);
void KMDrawGrayDialogBox(DialogRef dialog, std::int16_t item);

// Lets the procedure serve the dialog. Show it, and run RunAppModalLoopForWindow: that returns when the
// result is no longer 0. The result goes to the target, which may be NULL, as a command. Closing the window
// has the result 'not!'.
OSErr KMInstallDialogEventHandlers(DialogRef dialog, KMDialogEventProc procedure, Word refCon,
                                   EventTargetRef target);

bool KMIsSheet(const KMSheetDescriptor* sheet);
// Without a sheet they show the window as it is, and leave it. Always 0.
OSErr KMShowSheetWindow(WindowRef window, const KMSheetDescriptor* sheet);
OSErr KMHideSheetWindow(WindowRef window, const KMSheetDescriptor* sheet);

}  // extern "C"

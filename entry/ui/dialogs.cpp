/*
 * Hands the public calls for dialogs, grey frames and sheets through enter to their
 * implementations, and returns what these answer. Dialogs, windows and descriptors go on
 * unchecked, and nothing about them is remembered between calls.
 */
#include "ui/dialogs.h"
#include "entry/enter.h"

DialogRef KMGetNewDialog(std::int16_t id, void* storage, WindowRef behind, std::uint32_t flags) {
  return enter(KMGetNewDialog_priv, id, storage, behind, flags);
}
void KMCloseDialog(DialogRef dialog) { enter(KMCloseDialog_priv, dialog); }
// Two answers come back: the bool, and an item number through the pointer.
bool KMStdDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  return enter(KMStdDialogFilterProc_priv, dialog, event, item);
}
void KMFrameGrayRect(const Rect* rect) { enter(KMFrameGrayRect_priv, rect); }
void KMDrawGrayDialogBox(DialogRef dialog, std::int16_t item) {
  enter(KMDrawGrayDialogBox_priv, dialog, item);
}
OSErr KMInstallDialogEventHandlers(DialogRef dialog, KMDialogEventProc procedure, Word refCon,
                                   EventTargetRef target) {
  return enter(KMInstallDialogEventHandlers_priv, dialog, procedure, refCon, target);
}
// The same descriptor type goes to the calls that show and hide a sheet.
bool KMIsSheet(const KMSheetDescriptor* sheet) { return enter(KMIsSheet_priv, sheet); }
OSErr KMShowSheetWindow(WindowRef window, const KMSheetDescriptor* sheet) {
  return enter(KMShowSheetWindow_priv, window, sheet);
}
OSErr KMHideSheetWindow(WindowRef window, const KMSheetDescriptor* sheet) {
  return enter(KMHideSheetWindow_priv, window, sheet);
}

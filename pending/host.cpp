// Calls of host families that are still to come.
#include "host/controls.h"
#include "host/dialogs.h"
#include "pending/dialogs.h"

OSErr RegisterControlDefinition(std::int16_t, ControlDefinitionProcedure, ControlCNTLToCollectionProc) {
  return 0;
}

DialogAnswers dialogAnswers;
// An unset function counts as cancelling. It is tested first because calling an empty
// std::function throws.
bool ChooseFileToOpen(std::int16_t, const OSType*, FileFilter filter, FSSpec* file) {
  return dialogAnswers.open && dialogAnswers.open(filter, file);
}
bool ChooseFileToSave(ConstStr255Param, FSSpec* file) {
  return dialogAnswers.save && dialogAnswers.save(file);
}
WindowPtr GetDialogWindow(DialogPtr) { return nullptr; }
CGrafPtr GetDialogPort(DialogPtr) { return dialogAnswers.port; }
void DrawDialog(DialogPtr) {}
void DisposeDialog(DialogPtr) {}
void ParamText(ConstStr255Param, ConstStr255Param, ConstStr255Param, ConstStr255Param) {}
// Returns at once with the preset item, so a caller that repeats until a certain button is hit
// only ends if item holds that button.
void ModalDialog(ModalFilter, std::int16_t* item) { *item = dialogAnswers.item; }
void GetDialogItem(DialogPtr, std::int16_t, std::int16_t*, ControlHandle*, Rect*) {}
Word GetDialogRefCon(DialogPtr) { return dialogAnswers.refCon; }
// The dialog is not part of the key: a later procedure for the same item number replaces the
// earlier one.
void SetDialogItemDrawProc(DialogPtr, std::int16_t item, DialogItemDrawProc procedure) {
  dialogAnswers.drawProcs[item] = procedure;
}
// The extra reference keeps the text alive after the caller lets go of its own.
void DrawThemeTextBox(MRStringRef text, ThemeFont, const Rect*) {
  dialogAnswers.drawnTexts.push_back(MRRetain(text));
}
void HiliteControl(ControlHandle, std::int16_t) {}
std::int16_t TrackControl(ControlHandle, Point) { return 0; }

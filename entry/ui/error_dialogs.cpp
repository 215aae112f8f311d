/*
 * Hands the calls for error dialogs through enter to their implementations. The dialog comes out
 * of the first call through a pointer, goes into the one for events, and ends with the one that
 * disposes of it.
 */
#include "entry/enter.h"
#include "ui/error_dialog.h"

OSErr CreateKinemoErrorDialog(KinemoErrorDialog* dialog, ConstStr255Param title, ConstStr255Param fileName,
                              bool hasOkButton, bool hasCancelButton, KMAtomContainer errors) {
  return enter(CreateKinemoErrorDialog_priv, dialog, title, fileName, hasOkButton, hasCancelButton, errors);
}
// Returns a 16-bit number and not an OSErr, so do not compare it with noErr.
std::int16_t ProcessOneKinemoErrorDialogEvent(KinemoErrorDialog dialog, EventRecord* event) {
  return enter(ProcessOneKinemoErrorDialogEvent_priv, dialog, event);
}
OSErr DisposeKinemoErrorDialog(KinemoErrorDialog dialog) {
  return enter(DisposeKinemoErrorDialog_priv, dialog);
}
OSErr KMDrawErrorIntoGWorld(CGrafPtr port, const Rect* rect, Component component, std::int32_t number,
                            const ErrorReplacements* replacements) {
  return enter(KMDrawErrorIntoGWorld_priv, port, rect, component, number, replacements);
}

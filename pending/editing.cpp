/*
 * Ends both export dialogs at once as if the user had cancelled, leaving the handle, type and
 * reply outputs as the caller passed them.
 */
#include "editing/export_dialog.h"

OSErr DoExportFileDialogDataRef(Movie, Track, ComponentDescription*, Handle, OSType, ComponentInstance*, bool,
                                Handle*, OSType*, SaveReply*) {
  return userCanceledErr;
}
OSErr DoExportFileDialog_priv(Movie, Track, ComponentDescription*, FSSpec*, ComponentInstance*, bool,
                              SaveReply*) {
  return userCanceledErr;
}

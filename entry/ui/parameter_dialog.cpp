/*
 * Hands the calls for the standard parameter dialog through enter to their implementations. The
 * dialog made by the first call goes into the others, until the last one dismisses it.
 */
#include "ui/effects/parameter_dialog.h"
#include "entry/enter.h"

OSErr KMCreateStandardParameterDialog(KMAtomContainer effects, KMAtomContainer parameters,
                                      std::uint32_t options, KMParameterDialog* dialog) {
  return enter(KMCreateStandardParameterDialog_priv, effects, parameters, options, dialog);
}
// Here the event comes first and the dialog second.
OSErr KMIsStandardParameterDialogEvent(EventRecord* event, KMParameterDialog dialog) {
  return enter(KMIsStandardParameterDialogEvent_priv, event, dialog);
}
OSErr KMStandardParameterDialogDoAction(KMParameterDialog dialog, std::int32_t action, Word parameter) {
  return enter(KMStandardParameterDialogDoAction_priv, dialog, action, parameter);
}
OSErr KMDismissStandardParameterDialog(KMParameterDialog dialog) {
  return enter(KMDismissStandardParameterDialog_priv, dialog);
}

// The dialog in which the user chooses an effect and sets its parameters.
//
// Make it, hand it every event until it answers that the user has accepted or cancelled, and dismiss it. Only
// then the parameters change.
#pragma once

#include "host/dialogs.h"
#include "host/grevel/pictures.h"
#include "kinemo/atoms.h"
#include "kinemo/dialogs.h"
#include "kinemo/effects.h"

using KMParameterDialog = struct StandardParameterDialogRecord*;

enum ParameterDialogOptions : std::uint32_t {
  parameterDialogIsModal = 0x4,
  parameterDialogForOneEffect = 0x8,  // that of the parameters, without a list
  parameterDialogHidesPreview = 0x10,
  parameterDialogIsSheet = 0x20,
};

// Answers for an event.
inline constexpr OSErr parametersAccepted = -8986, parametersCancelled = -128, parameterEventNotTaken = -2053;

// The actions of KMStandardParameterDialogDoAction, with their parameters. Effects know further ones. 11 and
// from 16 to 18 and 37 to 40 need no dialog.
enum ParameterDialogAction : std::int32_t {
  effectConfirm = 1,             // the dialog says so when the user has accepted
  dialogSetSecondMenu = 2,       // the menu, or NULL
  dialogSetEditMenu = 3,         // the menu, or NULL
  effectGetValues = 4,           // the container for them
  effectSetPreviewItem = 5,      // its number, below 0 when it has moved
  dialogSetSourcePicture = 6,    // *EffectSourcePicture
  effectSetUpdateProcedure = 7,  //
  dialogSetTitle = 8,            // *Str255
  effectGetPanelMenu = 9,        // &menu
  effectShowPanel = 10,          // the number of its item
  dialogShowError = 11,          // *Str255
  dialogDrawPreview = 13,        // *EffectPreview
  dialogRestoreLayout = 14,      // a container
  dialogStoreLayout = 15,        // a container
  dialogSetEditCallout = 19,     // *EffectEditCallout, or NULL
  dialogSetSampleTime = 20,      // *EffectSampleTime, or NULL
  effectDoEditCommand = 21,      // the number of the menu item
  effectGetShownPanel = 22,      // &number
  dialogRunModal = 36,           // *ParameterDialogRun
};

struct EffectSourcePicture {
  std::int32_t source;  // from 1 to 10
  PicHandle picture;    // stays the client's
};
struct EffectPreview {
  GWorldPtr world;
  Fixed progress;
};
struct EffectEditCallout {
  void (*procedure)(Word refCon);
  Word refCon;
};
struct EffectSampleTime {
  std::int32_t values[7];
};
struct ParameterDialogRun {
  KMSheetDescriptor sheet;
  EventTargetRef target;  // gets the result as a command; may be NULL
};

extern "C" {

// Without a list all installed effects are offered. The dialog appears with the first event. userCanceledErr
// where nobody could answer.
OSErr KMCreateStandardParameterDialog(KMAtomContainer effects, KMAtomContainer parameters,
                                      std::uint32_t options, KMParameterDialog* dialog);
// One of the answers above, 0 when the dialog has taken the event, or an error. NULL: it fetches its events
// itself until the user has decided.
OSErr KMIsStandardParameterDialogEvent(EventRecord* event, KMParameterDialog dialog);
OSErr KMStandardParameterDialogDoAction(KMParameterDialog dialog, std::int32_t action, Word parameter);
// Whenever the client wants, also while the dialog calls it. From then on all calls answer paramErr.
OSErr KMDismissStandardParameterDialog(KMParameterDialog dialog);

// Puts another item in the place of one, with the same number.
void kmReplaceDialogItem(DialogRef dialog, std::int16_t item, std::int16_t kind, ControlHandle control,
                         const Rect* bounds);

}  // extern "C"

// Dialogs: windows with numbered items, counted from 1, as resources of types 'DLOG' and 'DITL' describe
// them.
//
// Where nobody can answer, nobody is asked: without a display, and without scripted input, every call that
// makes a dialog or an alert answers NULL or userCanceledErr.
#pragma once

#include "host/controls.h"
#include "host/events.h"
#include "host/file_panels.h"
#include "host/grevel/ports.h"
#include "host/mirel/object.h"
#include "host/theme.h"
#include "host/windows.h"

using DialogPtr = struct OpaqueDialog*;
using DialogRef = DialogPtr;

// --- Making dialogs. The item list is a handle with what a 'DITL' resource holds; the dialog owns it from
// then on. NULL when memory is short or the resources are missing.

enum DialogFeature : std::uint32_t {
  dialogHasThemeBackground = 0x1,
  dialogHasControlHierarchy = 0x2,  // its items can hold others
  dialogIsMovableModal = 0x4,       // ModalDialog lets the user move it
  dialogHasThemeControls = 0x8,
};
// `storage` is not used. Definitions of windows are in windows.h.
DialogRef NewFeaturesDialog(void* storage, const Rect* bounds, ConstStr255Param title, bool visible,
                            std::int16_t definition, WindowRef behind, bool hasCloseBox, Word refCon,
                            Handle items, std::uint32_t features);
DialogRef NewColorDialog(void* storage, const Rect* bounds, ConstStr255Param title, bool visible,
                         std::int16_t definition, WindowRef behind, bool hasCloseBox, Word refCon,
                         Handle items);
void DisposeDialog(DialogRef dialog);

WindowRef GetDialogWindow(DialogRef dialog);
CGrafPtr GetDialogPort(DialogRef dialog);
DialogRef GetDialogFromWindow(WindowRef window);  // NULL: a window of another kind
// What the program has stored with the dialog. It is the window's.
Word GetDialogRefCon(DialogRef dialog);

void DrawDialog(DialogRef dialog);

// The texts that stand for ^0 to ^3 in the items of all dialogs. NULL leaves one as it is.
void ParamText(ConstStr255Param text0, ConstStr255Param text1, ConstStr255Param text2,
               ConstStr255Param text3);
// One of them, by its number, in any letters.
void ParamTextWithMRString(std::int16_t number, MRStringRef text);

// --- Items. Every one is a control too.

enum DialogItemKind : std::int16_t {
  userItem = 0,
  buttonItem = 4,
  checkBoxItem = 5,
  radioButtonItem = 6,
  controlItem = 7,
  staticTextItem = 8,
  editTextItem = 16,
  iconItem = 32,
  pictureItem = 64,
  disabledItem = 128,  // is added: clicks on it are not reported
};
// Hidden items stand this much further right. Whoever asks whether one is hidden compares with half of it.
inline constexpr std::int16_t hiddenItemOffset = 16384;

std::int16_t CountDITL(DialogRef dialog);
// Every address may be NULL. The control is what the item has become, also for texts and user items.
void GetDialogItem(DialogRef dialog, std::int16_t item, std::int16_t* kind, ControlHandle* control,
                   Rect* bounds);
// Gives the item another kind, control and place. The old control is disposed of when it was another one.
void SetDialogItem(DialogRef dialog, std::int16_t item, std::int16_t kind, ControlHandle control,
                   const Rect* bounds);
OSErr GetDialogItemAsControl(DialogRef dialog, std::int16_t item, ControlRef* control);
// Behind the item `after`; 0: to the front. The numbers of those that follow grow.
OSErr InsertDialogItem(DialogRef dialog, std::int16_t after, std::int16_t kind, ControlHandle control,
                       const Rect* bounds);
OSErr RemoveDialogItems(DialogRef dialog, std::int16_t item, std::int16_t count, bool disposeItems);

void HideDialogItem(DialogRef dialog, std::int16_t item);
OSErr MoveDialogItem(DialogRef dialog, std::int16_t item, std::int16_t h, std::int16_t v);
OSErr SizeDialogItem(DialogRef dialog, std::int16_t item, std::int16_t width, std::int16_t height);
// The item at a point of the dialog's port, counted from 0; -1: none.
std::int16_t FindDialogItem(DialogRef dialog, Point local);

void SetDialogItemText(ControlHandle item, ConstStr255Param text);
void GetDialogItemText(ControlHandle item, Str255 text);
void SelectDialogItemText(DialogRef dialog, std::int16_t item, std::int16_t start, std::int16_t end);

// Lets the program draw an item, which keeps its place.
using DialogItemDrawProc = void (*)(DialogPtr dialog, std::int16_t item);
void SetDialogItemDrawProc(DialogPtr dialog, std::int16_t item, DialogItemDrawProc procedure);

// Return and Enter hit the default item, which looks like it; Escape and Command-period the cancel item. 0:
// none.
OSErr SetDialogDefaultItem(DialogRef dialog, std::int16_t item);
OSErr SetDialogCancelItem(DialogRef dialog, std::int16_t item);
// Whether the cursor is a text cursor over texts that can be edited.
OSErr SetDialogTracksCursor(DialogRef dialog, bool tracks);

std::int16_t GetDialogKeyboardFocusItem(DialogRef dialog);  // -1: none
void DialogCut(DialogRef dialog);
void DialogCopy(DialogRef dialog);
void DialogPaste(DialogRef dialog);
void DialogDelete(DialogRef dialog);

// --- Events

// Sees each event first. True: it has handled it, and names the item that was hit, or 0.
using ModalFilter = bool (*)(DialogPtr dialog, EventRecord* event, std::int16_t* item);
// The one that serves default and cancel item, and the cursor.
bool StdFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item);
OSErr GetStdFilterProc(ModalFilter* filter);

// Answers events until the user hits an enabled item. The filter may be NULL, which is StdFilterProc. Item 0
// when the front window is no dialog.
void ModalDialog(ModalFilter filter, std::int16_t* item);

// Whether the event belongs to a dialog: DialogSelect handles it then, and answers true when it hit an
// enabled item.
bool IsDialogEvent(const EventRecord* event);
bool DialogSelect(const EventRecord* event, DialogRef* dialog, std::int16_t* item);

// --- Alerts: a text, an explanation, an icon and up to three buttons

enum AlertKind : std::int16_t { stopAlert = 0, noteAlert = 1, cautionAlert = 2, plainAlert = 3 };
struct AlertButtons {
  ConstStr255Param defaultText, cancelText, otherText;  // NULL: no such button; the default one is "OK"
};
// 1 for the default button, 2 for cancel, 3 for the other one. Both texts may be NULL, and so may the
// buttons.
OSErr StandardAlert(AlertKind kind, ConstStr255Param error, ConstStr255Param explanation,
                    const AlertButtons* buttons, std::int16_t* item);

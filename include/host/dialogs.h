// Dialogs: windows with numbered items, counted from 1.
#pragma once

#include "host/controls.h"
#include "host/events.h"
#include "host/files.h"
#include "host/grevel/ports.h"
#include "host/mirel/object.h"
#include "host/windows.h"

struct OpaqueDialog;
using DialogPtr = OpaqueDialog*;
struct OpaqueControl;
using ControlHandle = OpaqueControl*;

// Stands for a place in front of all windows.
inline const auto inFrontOfAll = Word(-1).to<WindowPtr>();

// The panel in which the user chooses a file to open, of one of the types; a count of 0 shows all. The
// filter, which may be NULL, hides a file by answering true. False when nothing was chosen.
using FileFilter = bool (*)(const CatalogRecord* file);
bool ChooseFileToOpen(std::int16_t typeCount, const OSType* types, FileFilter filter, FSSpec* file);

// The panel in which the user chooses where to save. The file comes with the suggested name. False when
// nothing was chosen.
bool ChooseFileToSave(ConstStr255Param message, FSSpec* file);

void ShowWindow(WindowPtr window);
bool IsWindowVisible(WindowPtr window);

WindowPtr GetDialogWindow(DialogPtr dialog);
CGrafPtr GetDialogPort(DialogPtr dialog);
void DrawDialog(DialogPtr dialog);
void DisposeDialog(DialogPtr dialog);

// The texts that stand for ^0 to ^3 in the items of all dialogs. NULL leaves one as it is.
void ParamText(ConstStr255Param text0, ConstStr255Param text1, ConstStr255Param text2,
               ConstStr255Param text3);

// Answers events until the user hits an enabled item. The filter, which may be NULL, sees each event first
// and may name the item itself.
using ModalFilter = bool (*)(DialogPtr dialog, EventRecord* event, std::int16_t* item);
void ModalDialog(ModalFilter filter, std::int16_t* item);

// An item that is a control, and its place in the dialog's port. Every address may be NULL.
void GetDialogItem(DialogPtr dialog, std::int16_t item, std::int16_t* kind, ControlHandle* control,
                   Rect* bounds);

// What the program has stored with the dialog.
Word GetDialogRefCon(DialogPtr dialog);
// Lets the program draw an item, which keeps its place.
using DialogItemDrawProc = void (*)(DialogPtr dialog, std::int16_t item);
void SetDialogItemDrawProc(DialogPtr dialog, std::int16_t item, DialogItemDrawProc procedure);

// Draws text in a font of the system into a rectangle of the current port, in as many lines as it takes. The
// port's own font and text mode stay.
enum ThemeFont : std::int16_t { themeSmallSystemFont = 1, themeEmphasizedSystemFont = 4 };
void DrawThemeTextBox(MRStringRef text, ThemeFont font, const Rect* bounds);

// Highlights a part of a control, or with 0 none.
void HiliteControl(ControlHandle control, std::int16_t part);
// Follows the mouse until the button is let go; the part in which that happened, or 0.
std::int16_t TrackControl(ControlHandle control, Point start);

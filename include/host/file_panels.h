// The panel in which the user chooses a file to open, or where to save one.
//
// Without a display, and without scripted input, every panel is cancelled at once.
#pragma once

#include "host/descriptors.h"
#include "host/events.h"
#include "host/files.h"
#include "host/mirel/object.h"
#include "host/windows.h"

// --- Short forms

// Chooses a file to open, of one of the types; a count of 0 shows all. The filter, which may be NULL, hides a
// file by answering true. False when nothing was chosen.
using FileFilter = bool (*)(const CatalogRecord* file);
bool ChooseFileToOpen(std::int16_t typeCount, const OSType* types, FileFilter filter, FSSpec* file);

// Chooses where to save. The file comes with the suggested name. False when nothing was chosen.
bool ChooseFileToSave(ConstStr255Param message, FSSpec* file);

// --- The whole panel

enum NavOption : std::uint32_t {
  navNoTypePopup = 0x1,          // no choice of file types when saving
  navAllowMultipleFiles = 0x80,  //
  navDefaultOptions = 0xE4,      // the other bits change nothing here
};
struct NavDialogOptions {
  std::uint32_t flags;
  Point location;  // (-1, -1): the panel finds its place
  Str255 clientName, windowTitle, message, savedFileName;
};
OSErr NavGetDefaultDialogOptions(NavDialogOptions* options);

struct NavReplyRecord {
  bool isValid;  // false: cancelled
  bool isReplacing;
  std::int16_t keyScript;
  VEDesc selection;  // a list of files. For saving, the folder ('fsrf') or the file itself ('fss ')
  MRStringRef saveFileName;
};
OSErr NavDisposeReply(NavReplyRecord* reply);
// Ends what a reply for saving has begun.
OSErr NavCompleteSave(NavReplyRecord* reply, std::uint32_t translation);

// The types that can be chosen, in a handle.
struct NavTypeList {
  Big<OSType> creator;
  Big<std::int16_t> reserved, count;
  Big<OSType> types[1];
};
using NavTypeListHandle = NavTypeList**;

// What the panel tells its caller. The parameters hold for the call.
enum NavMessage : std::int32_t {
  navEvent = 0,           // `event`: one that the panel does not serve itself, or a press in the custom area
  navCustomizeEvent = 1,  // `customRect` is the area that there would be: the caller makes it larger
  navStartEvent = 2,      // the custom area is there
  navTerminateEvent = 3,
  navUserActionEvent = 4,
  navNameEvent = 5,  // the name in the panel is about to be used: the caller may set another one
};
enum NavUserAction : std::uint32_t { navCancelled = 1, navOpened = 2, navSaved = 3 };
using NavDialogRef = struct OpaqueNavDialog*;
struct NavParameters {
  NavDialogRef panel;
  WindowRef window;
  Rect customRect;  // in the window's port; empty: no area
  EventRecord* event;
  NavUserAction userAction;
};
using NavEventProcedure = void (*)(NavMessage message, NavParameters* parameters, Word data);

// Shows an item by answering true. The item is a file ('fss ').
struct NavFileInfo {
  bool isFolder;
  OSType type, creator;
};
using NavFilterProcedure = bool (*)(const VEDesc* item, const NavFileInfo* info, Word data,
                                    std::int16_t mode);

// Both run the panel and return when it is gone. userCanceledErr, and no valid reply, when nothing was
// chosen. The location, procedures and types may be NULL.
OSErr NavGetFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, NavFilterProcedure filter, NavTypeListHandle types, Word data);
OSErr NavPutFile(const VEDesc* location, NavReplyRecord* reply, const NavDialogOptions* options,
                 NavEventProcedure event, OSType type, OSType creator, Word data);

// --- The panel for saving, step by step. This one takes names that an FSSpec has no place for.

OSErr NavCreatePutFileDialog(const VEDesc* location, const NavDialogOptions* options, OSType type,
                             OSType creator, NavEventProcedure event, Word data, NavDialogRef* panel);
OSErr NavDialogRun(NavDialogRef panel);
OSErr NavDialogGetReply(NavDialogRef panel, NavReplyRecord* reply);
void NavDialogDispose(NavDialogRef panel);
MRStringRef NavDialogGetSaveFileName(NavDialogRef panel);  // the panel's
OSErr NavDialogSetSaveFileName(NavDialogRef panel, MRStringRef name);
// Lets the name end with this, as in ".pict", unless it does so: for navNameEvent.
void NavDialogAddExtension(NavDialogRef panel, const char* extension);

// The items of a 'DITL' in the custom area. Their numbers begin behind the panel's own, of which there are so
// many.
OSErr NavAddControlList(NavDialogRef panel, Handle items);
std::int16_t NavGetFirstControlID(NavDialogRef panel);

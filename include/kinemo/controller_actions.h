// The actions of movie controllers, for MCDoAction, with their parameters. It answers 1 when the action was
// carried out, 0 for one that the controller does not know, and else an error.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/types.h"

enum ControllerAction : std::int16_t {
  controllerIdle = 1,
  controllerActivate = 3,
  controllerDeactivate = 4,
  controllerPlay = 8,            // the rate
  controllerGoToTime = 12,       // *TimeRecord
  controllerSetVolume = 14,      // 8.8
  controllerGetVolume = 15,      // &16-bit volume
  controllerStep = 18,           // how many steps, below 0 backward
  controllerSetLooping = 21,     // bool, as for all switches
  controllerGetLooping = 22,     // &bool
  controllerSetPalindrome = 23,  // plays to and fro
  controllerGetPalindrome = 24,
  controllerSizeChanged = 26,     // &Rect
  controllerSelectFrom = 29,      // *TimeRecord
  controllerSelectDuration = 30,  // *TimeRecord
  controllerSetKeys = 32,         // listens to the keyboard
  controllerGetKeys = 33,
  controllerSetPlaysSelection = 34,  // ... and nothing else
  controllerGetPlaysSelection = 35,
  controllerSetBadge = 36,  // shows one while it is hidden
  controllerGetBadge = 37,
  controllerSetFlags = 38,
  controllerGetFlags = 39,      // &32-bit flags
  controllerSetAllFrames = 40,  // plays every frame, however long it takes
  controllerGetAllFrames = 41,
  controllerGetRate = 42,      // &Fixed; also while the movie waits for its data
  controllerShowBalloon = 43,  // &bool
  controllerMovieEdited = 50,
  controllerGetDrag = 51,  // what was set: the controller keeps it, and lets nothing be dragged itself
  controllerSetDrag = 52,
  controllerPrerollAndPlay = 55,   // the rate
  controllerLinkToURL = 59,        // a handle with the text
  controllerShowMessage = 68,      // *Str255
  controllerShowStatus = 69,       // *ControllerStatus
  controllerFindMovie = 70,        // *ControllerMovieQuery
  controllerNextURL = 76,          // a handle with the text
  controllerGoToTimeAndPlay = 79,  // *ControllerTimeAndRate
  controllerGetChapter = 80,       // *ControllerChapter
  controllerAutoPlay = 83,         // the rate
  controllerWaiting = 84,
  controllerWindowEvent = 85,  // 3: close, 4: from full screen, 6: to full screen
  controllerMovieEnded = 86,
  controllerGetMovieName = 90,     // a handle, for a Str255
  controllerGetMovieID = 91,       // &32-bit number
  controllerIsActive = 92,         // &bool
  controllerAddNotification = 95,  // *ControllerNotification
  controllerRemoveNotification = 96,
  controllerChaptersChanged = 99,
  controllerLoadStateChanged = 100,  // the load state
  controllerEditStateChanged = 101,  // bool
  controllerChapterChanged = 102     // its number
};

struct ControllerTimeAndRate {
  TimeValue time;
  Fixed rate;
};

struct ControllerStatus {
  std::int16_t code;
  std::uint16_t flags;
  const char* text;
};

struct ControllerMovieQuery {
  OSType by;  // 'moid' or 'mona'
  ConstStr255Param name;
  std::uint32_t id;
  Movie* movie;
  ComponentInstance* controller;
};

struct ControllerChapter {
  std::uint32_t index;  // from 1
  TimeValue start;      // receives -1 when there is no such chapter
  Str255 name;          // in UTF-8 where Halden Roman lacks a letter
};

// The procedure is called before an action or after it. Before it, `true` together with `actionIsPrevented`
// in the word behind `outFlags` stops the action.
struct ControllerNotification {
  static constexpr std::uint32_t before = 1, after = 2;
  OSType answer;  // receives 'noti' from controllers that send notifications
  MCActionNotificationUPP procedure;
  Word refCon;
  std::uint32_t flags;
};
inline constexpr std::uint32_t actionIsPrevented = 0x200;

// The items that MCGetMenuString names, by their places in a usual edit menu, and the commands that
// MCSetUpEditMenu and movie views know them by. Programs make such a menu themselves (host/menus.h).
enum EditMenuItem : std::int16_t {
  editMenuUndo = 1,       // 'undo'; a line follows
  editMenuCut = 3,        // 'cut '
  editMenuCopy = 4,       // 'copy'
  editMenuPaste = 5,      // 'past'; with Option beside what is there
  editMenuClear = 6,      // 'clea'
  editMenuSelectAll = 8,  // 'sall', behind another line
};

// What MCGetControllerInfo answers.
enum ControllerInfo : std::uint32_t {
  controllerCanUndo = 0x1,
  controllerCanCut = 0x2,
  controllerCanCopy = 0x4,
  controllerCanPaste = 0x8,
  controllerCanClear = 0x10,
  controllerHasSound = 0x20,
  controllerIsPlaying = 0x40,
  controllerIsLooping = 0x80,
  controllerIsInPalindrome = 0x100,
  controllerCanEdit = 0x200,
  controllerIsInteractive = 0x400
};

// Menus, the menu bar at the top of the main screen, and menus that pop up.
//
// Items are counted from 1. A menu's number is what a program knows it by; resources of type 'MENU' have
// the same one.
#pragma once

#include "host/event_handlers.h"
#include "host/mirel/object.h"

using MenuRef = struct OpaqueMenu*;

// --- Making menus. NULL when the resource is missing or memory is short.

MenuRef NewMenu(std::int16_t id, ConstStr255Param title);
// Reads the menu from the current resource files. One that is in the menu bar, or was read before and not
// disposed of, is answered again.
MenuRef GetMenu(std::int16_t id);
void DisposeMenu(MenuRef menu);
std::int16_t GetMenuID(MenuRef menu);
EventTargetRef GetMenuEventTarget(MenuRef menu);

// --- Items. A number that the menu has not got is ignored; GetMenuItemText answers an empty text.

std::uint16_t CountMenuItems(MenuRef menu);
// Texts with marks: ";" begins the next item, "(" disables it, "/K" gives it the key K, "!c" the mark c, and
// an item "-" is a line.
void AppendMenu(MenuRef menu, ConstStr255Param text);
// The text as it stands. The item goes behind `after`; 0: to the front.
OSErr InsertMenuItemText(MenuRef menu, ConstStr255Param text, std::uint16_t after);
void DeleteMenuItem(MenuRef menu, std::uint16_t item);

void SetMenuItemText(MenuRef menu, std::uint16_t item, ConstStr255Param text);
void GetMenuItemText(MenuRef menu, std::uint16_t item, Str255 text);
OSErr SetMenuItemTextWithMRString(MenuRef menu, std::uint16_t item, MRStringRef text);

void EnableMenuItem(MenuRef menu, std::uint16_t item);  // item 0: the whole menu
void DisableMenuItem(MenuRef menu, std::uint16_t item);
bool IsMenuItemEnabled(MenuRef menu, std::uint16_t item);

// What the item stands for in command events; 0: nothing.
OSErr SetMenuItemCommandID(MenuRef menu, std::uint16_t item, OSType command);
OSErr GetMenuItemCommandID(MenuRef menu, std::uint16_t item, OSType* command);

std::int16_t GetMenuWidth(MenuRef menu);  // in pixels, as it stands now

// --- The menu bar. It is empty, but there, until a program inserts menus.

// Behind the menu of this number; 0: at the end. -1: the menu can pop up, but is not in the bar.
void InsertMenu(MenuRef menu, std::int16_t before);
void DeleteMenu(std::int16_t id);        // takes it out; it is not disposed of
MenuRef GetMenuHandle(std::int16_t id);  // NULL: not inserted
void DrawMenuBar();
// Each HideMenuBar needs its ShowMenuBar. While it is hidden windows reach to the top of the screen, and the
// desktop region includes its place.
void HideMenuBar();
void ShowMenuBar();
bool IsMenuBarVisible();
void HiliteMenu(std::int16_t id);  // 0: none

// What the user chooses: the menu's number in the high half, the item in the low one; 0: nothing. The menu's
// title stays highlighted until HiliteMenu(0).
std::int32_t MenuSelect(Point start);  // from a press in the menu bar on
std::int32_t MenuKey(char character);  // by the item's key
// Shows the menu with this item at a global point until something is chosen.
std::int32_t PopUpMenuSelect(MenuRef menu, std::int16_t top, std::int16_t left, std::uint16_t item);

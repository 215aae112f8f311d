// Windows: ports with a place on the screens, that cover each other.
//
// A window has a content, which is its port, and around it a structure: title bar and frame. (0, 0) of the
// port is the content's top-left corner. Only what no window in front covers is in the port's visible region;
// what comes free is white, then the window gets an update (host/events.h or host/event_handlers.h).
//
// The main thread makes, moves and orders windows. Any thread may draw into their ports meanwhile.
//
// A window holds views (host/views.h). One of them covers the content and holds the others.
#pragma once

#include "host/errors.h"
#include "host/event_handlers.h"
#include "host/grevel/ports.h"
#include "host/mirel/object.h"

using WindowRef = struct OpaqueWindow*;
using WindowPtr = WindowRef;

// Stands for a place in front of all windows; NULL stands for one behind them.
inline const auto inFrontOfAll = Word(-1).to<WindowRef>();

// --- Making windows. All begin hidden unless they say otherwise. NULL or memFullErr when memory is short.

enum WindowClass : std::uint32_t {
  alertWindow = 1,
  movableAlertWindow = 2,
  modalWindow = 3,
  movableModalWindow = 4,
  floatingWindow = 5,
  documentWindow = 6,
  sheetWindow = 11,
  overlayWindow = 13,  // above everything, without structure
  plainWindow = 14,    // without structure
};
enum WindowAttribute : std::uint32_t {
  windowHasCloseBox = 0x1,
  windowIsResizable = 0x10,
  windowIsCompositing = 0x80000,  // its views are drawn by updates only, never at once
  windowHasStandardHandler = 0x2000000,
};
// The rectangle is the content's, global.
OSErr CreateNewWindow(WindowClass windowClass, std::uint32_t attributes, const Rect* content,
                      WindowRef* window);

// The windows that resources name by number; the last four bits are its variant.
enum WindowDefinition : std::int16_t {
  documentDefinition = 0,  // 4 without, 8 with a zoom box
  modalDefinition = 1,
  plainDefinition = 2,
  movableModalDefinition = 5,
  modalDialogDefinition = 1042,
  modalAlertDefinition = 1044,
  movableModalDialogDefinition = 1043,
  movableModalGrowDefinition = 1046,
  sheetDefinition = 1088,
};
WindowRef NewColorWindow(const Rect* content, ConstStr255Param title, bool visible, std::int16_t definition,
                         WindowRef behind, bool hasCloseBox, Word refCon);
std::int16_t GetWVariant(WindowRef window);  // of a movable modal one: 5

// A visible one without structure over this part of the screens, in front of all.
WindowRef NewWindow(const Rect* global);

// Its views and handlers go too. Movies that play in it learn that the port is gone. NULL does nothing.
void DisposeWindow(WindowRef window);

// --- What belongs to a window

CGrafPtr GetWindowPort(WindowRef window);
void SetPortWindowPort(WindowRef window);    // makes it current
WindowRef GetWindowFromPort(CGrafPtr port);  // NULL for another port
EventTargetRef GetWindowEventTarget(WindowRef window);
bool IsValidWindow(WindowRef window);  // also for one that may be gone

void SetWTitle(WindowRef window, ConstStr255Param title);
void GetWTitle(WindowRef window, Str255 title);
void SetWindowTitleWithMRString(WindowRef window, MRStringRef title);

// A value of the program's.
Word GetWRefCon(WindowRef window);
void SetWRefCon(WindowRef window, Word value);

OSErr ChangeWindowAttributes(WindowRef window, std::uint32_t set, std::uint32_t clear);

// What erases the content before it is drawn: a brush of host/theme.h. White at first.
OSErr SetThemeWindowBackground(WindowRef window, std::int16_t brush, bool update);
OSErr GetWindowBackground(WindowRef window, RGBColor* color);  // with which the content is erased

// --- Order and looks. The front window is the first that is neither floating nor hidden; it looks active.

void ShowWindow(WindowRef window);  // in its place; a window in front becomes active
void HideWindow(WindowRef window);
bool IsWindowVisible(WindowRef window);
void SelectWindow(WindowRef window);  // brings it to the front and makes it active
void BringToFront(WindowRef window);
void HiliteWindow(WindowRef window, bool active);
bool IsWindowHilited(WindowRef window);
WindowRef FrontWindow();          // NULL: none
WindowRef GetFrontWindowOfAll();  // floating ones and overlays too

// --- Places. Rectangles are global.

enum WindowRegionCode : std::uint16_t {
  titleBarRegion = 0,
  closeBoxRegion = 2,
  growRegion = 6,
  structureRegion = 32,
  contentRegion = 33,
};
OSErr GetWindowBounds(WindowRef window, std::uint16_t region, Rect* bounds);

// Moves the content's corner; the pixels move along.
void MoveWindow(WindowRef window, std::int16_t h, std::int16_t v, bool toFront);
// New sizes of the content. `update`: what is added gets an update.
void SizeWindow(WindowRef window, std::int16_t width, std::int16_t height, bool update);

enum PositionMethod : std::uint32_t {
  centerOnMainScreen = 1,
  centerOnParent,
  centerOnParentScreen,
  cascadeOnMainScreen,
  cascadeOnParent,
  cascadeOnParentScreen,
  alertOnMainScreen,  // centred, a fifth of the free height from the top
  alertOnParent,
  alertOnParentScreen,
};
// The parent may be NULL for the methods of the main screen. The title stays on the screen.
OSErr RepositionWindow(WindowRef window, WindowRef parent, PositionMethod method);

enum WindowPart : std::int16_t {
  inDesktop = 0,
  inMenuBar = 1,
  inContent = 3,
  inDrag = 4,
  inGrow = 5,
  inGoAway = 6,
};
// What lies at a global point. The window is NULL for the first two.
WindowPart FindWindow(Point where, WindowRef* window);

// Lets the window follow the mouse, which was pressed at `start`, until the button is let go. The mouse
// counts as far as it stays in the global rectangle; NULL: everywhere. Before each move a
// `windowBoundsChanging` event goes to the window, whose handlers may change the place.
void DragWindow(WindowRef window, Point start, const Rect* limits);
// Follows the mouse with an outline of the new size and answers it, the height in the high half; 0: as it
// was. The limits are the least height (top) and width (left) and the greatest (bottom, right).
std::int32_t GrowWindow(WindowRef window, Point start, const Rect* limits);
// Whether the button is let go in the close box.
bool TrackGoAway(WindowRef window, Point start);
// Follows the mouse with the outline of a region of the current port. How far it went, vertically in the high
// half; 0x80008000 when it was let go outside of `slop`. `axis`: 1 only sideways, 2 only up and down. The
// action, which may be NULL, is called all the while.
std::int32_t DragGrayRgn(RgnHandle region, Point start, const Rect* limits, const Rect* slop,
                         std::int16_t axis, void (*action)());

// --- Updates. Rectangles and regions are in the port's coordinates.

OSErr InvalWindowRect(WindowRef window, const Rect* rect);
OSErr InvalWindowRgn(WindowRef window, RgnHandle region);
OSErr ValidWindowRect(WindowRef window, const Rect* rect);
// Between these two only what needs it can be drawn.
void BeginUpdate(WindowRef window);
void EndUpdate(WindowRef window);
// Sends what waits for updates to the windows with the standard handler now.
void UpdateWindows();

// Fills what comes free when a window is shown or grows. It gets the port, the device, the window, the region
// that came free and the region that the system would paint after it; empty that to have nothing painted.
using WindowPaintProcedure = OSErr (*)(CGrafPtr port, GDHandle device, WindowRef window, RgnHandle free,
                                       RgnHandle toPaint);
OSErr InstallWindowContentPaintProc(WindowRef window, WindowPaintProcedure procedure);  // NULL: none

// --- Sheets belong to a window, move with it and keep input from it.

OSErr ShowSheetWindow(WindowRef sheet, WindowRef parent);
OSErr HideSheetWindow(WindowRef sheet);
WindowRef GetSheetWindowParent(WindowRef sheet);  // NULL: shown as no sheet

// --- Groups keep their windows together at one level. The levels are those of the window server.

using WindowGroupRef = struct OpaqueWindowGroup*;
OSErr CreateWindowGroup(std::uint32_t attributes, WindowGroupRef* group);
// Its windows go back to the group of their class.
OSErr ReleaseWindowGroup(WindowGroupRef group);
OSErr SetWindowGroupLevel(WindowGroupRef group, std::int32_t level);
OSErr SetWindowGroup(WindowRef window, WindowGroupRef group);

// --- Loops

// Hands all input to handlers until QuitApplicationEventLoop is called. Closing the last window quits too.
void RunApplicationEventLoop();
void QuitApplicationEventLoop();
// The same, but only this window, and those in front of it, get input, until the loop is ended. They nest.
// paramErr: no window.
OSErr RunAppModalLoopForWindow(WindowRef window);
OSErr QuitAppModalLoopForWindow(WindowRef window);

// The part of the main screen's top that the menu bar takes, also while that is hidden.
std::int16_t GetMBarHeight();

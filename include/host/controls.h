// Controls: views with a value, a title and a look of their own, and what older dialogs expect of them.
//
// A control is a view (host/views.h): its place, its visibility, the focus and its events are found there.
// Rectangles here are in the coordinates of the window's port. What changes the look redraws it at once,
// unless the window is a compositing one: then with the next update.
#pragma once

#include "host/collections.h"
#include "host/types.h"
#include "host/views.h"

// --- Kinds of control, by number

enum ControlKind : std::int16_t {
  pushButton = 0,
  checkBox = 1,
  radioButton = 2,
  scrollBar = 16,
  sliderControl = 48,
  disclosureTriangle = 64,
  progressBar = 80,
  groupBox = 160,
  userPane = 256,  // see CreateUserPaneControl
  editText = 272,
  staticText = 288,
  pictureControl = 304,
  iconControl = 320,
  pushButtonByLook = 368,
  checkBoxByLook = 369,
  radioButtonByLook = 370,
  scrollBarByLook = 384,
  popUpButton = 400,
  popUpButtonOldStyle = 1008,  // minimum: the number of its menu. + 8: the button as wide as its bounds
};

enum ControlPartCode : std::int16_t {
  buttonPart = 10,
  checkBoxPart = 11,
  upPart = 20,
  downPart = 21,
  pageUpPart = 22,
  pageDownPart = 23,
  thumbPart = 129,
  disabledPart = 254,
  inactivePart = 255,
};

// The value must lie between minimum and maximum, or goes to the nearer one. NULL: no such kind, no window or
// no memory.
ControlRef NewControl(WindowRef window, const Rect* bounds, ConstStr255Param title, bool visible,
                      std::int16_t value, std::int16_t minimum, std::int16_t maximum, std::int16_t kind,
                      Word refCon);
// From a resource of type 'CNTL'.
ControlRef GetNewControl(std::int16_t id, WindowRef window);
void DisposeControl(ControlRef control);

// --- Controls that the program defines

// A definition procedure answers messages about one control. The parameter is a collection, a region, or a
// point with v in bits 16 to 31.
enum ControlMessage : std::int16_t {
  drawControlMessage = 0,
  hitTestControlMessage = 1,     // the point; answers the part
  initializeControlMessage = 3,  // the collection that the control is made with
  disposeControlMessage = 4,
  dragControlMessage = 7,     // follows the mouse all by itself; 0: the system does
  controlRegionMessage = 10,  // fills the region, answers 1
  indicatorRegionMessage = 11,
};
using ControlDefinitionProcedure = std::int32_t (*)(std::int16_t variation, ControlRef control,
                                                    std::int16_t message, Word parameter);
// Turns the fields of an old control resource into items that the kind of control understands.
using ControlCNTLToCollectionProc = OSErr (*)(const Rect* bounds, std::int16_t value, bool visible,
                                              std::int16_t maximum, std::int16_t minimum,
                                              std::int16_t procedureID, std::int32_t refCon,
                                              ConstStr255Param title, Collection collection);
// A control of kind 16 * number + variation is drawn by this procedure.
OSErr RegisterControlDefinition(std::int16_t number, ControlDefinitionProcedure procedure,
                                ControlCNTLToCollectionProc converter);

// A control of a class that the program has registered. The collection is handed to `controlInitialize`.
OSErr CreateCustomControl(WindowRef window, const Rect* bounds, UXObjectClassRef objectClass,
                          Collection collection, ControlRef* control);

// Draws with what is given to it as data: 'uidi' the item's number (2 bytes), 'uidp' the procedure, called
// with the dialog and that number; or 'draw', a UserPaneDrawProcedure.
OSErr CreateUserPaneControl(WindowRef window, const Rect* bounds, std::uint32_t features,
                            ControlRef* control);
using UserPaneDrawProcedure = void (*)(ControlRef control, std::int16_t part);

// --- Other controls with calls of their own. They begin visible.

OSErr CreateProgressBarControl(WindowRef window, const Rect* bounds, std::int32_t value, std::int32_t minimum,
                               std::int32_t maximum, bool indeterminate, ControlRef* control);
OSErr CreatePopupButtonControl(WindowRef window, const Rect* bounds, MRStringRef title, std::int16_t menu,
                               ControlRef* control);
// Moves what moves by itself: indeterminate progress bars, the caret.
void IdleControls(WindowRef window);

// --- What a control has

std::int16_t GetControlValue(ControlRef control);
void SetControlValue(ControlRef control, std::int16_t value);  // redraws, also when the value stays
std::int16_t GetControlMinimum(ControlRef control);
std::int16_t GetControlMaximum(ControlRef control);
void SetControlMaximum(ControlRef control, std::int16_t maximum);
std::int32_t GetControl32BitValue(ControlRef control);
void SetControl32BitValue(ControlRef control, std::int32_t value);
std::int32_t GetControl32BitMinimum(ControlRef control);
void SetControl32BitMinimum(ControlRef control, std::int32_t minimum);
std::int32_t GetControl32BitMaximum(ControlRef control);
void SetControl32BitMaximum(ControlRef control, std::int32_t maximum);

void GetControlTitle(ControlRef control, Str255 title);
void SetControlTitle(ControlRef control, ConstStr255Param title);
OSErr SetControlTitleWithMRString(ControlRef control, MRStringRef title);

// A value of the program's, and one of the definition's.
Word GetControlReference(ControlRef control);
void SetControlReference(ControlRef control, Word value);
Handle GetControlDataHandle(ControlRef control);
void SetControlDataHandle(ControlRef control, Handle data);

// Called while the mouse is followed. -1 stands for the control's own.
using ControlActionProcedure = void (*)(ControlRef control, std::int16_t part);
ControlActionProcedure GetControlAction(ControlRef control);
void SetControlAction(ControlRef control, ControlActionProcedure action);

WindowRef GetControlOwner(ControlRef control);

// --- Place and state

void GetControlBounds(ControlRef control, Rect* bounds);
void SetControlBounds(ControlRef control, const Rect* bounds);
void MoveControl(ControlRef control, std::int16_t h, std::int16_t v);
void SizeControl(ControlRef control, std::int16_t width, std::int16_t height);

void ShowControl(ControlRef control);
void HideControl(ControlRef control);

// Highlights a part of a control, or with 0 none. 254 and 255 make it disabled and inactive.
void HiliteControl(ControlRef control, std::int16_t part);
std::int16_t GetControlHilite(ControlRef control);
OSErr EnableControl(ControlRef control);
OSErr DisableControl(ControlRef control);
OSErr DeactivateControl(ControlRef control);
bool IsControlActive(ControlRef control);
bool IsControlEnabled(ControlRef control);

// --- Controls in controls

// The window's content view, which holds those that are embedded nowhere else.
OSErr GetRootControl(WindowRef window, ControlRef* control);
OSErr EmbedControl(ControlRef control, ControlRef container);
// Into the smallest control around it that takes others.
OSErr AutoEmbedControl(ControlRef control, WindowRef window);
// Clicks in the control are the other one's.
OSErr SetControlSupervisor(ControlRef control, ControlRef boss);

// --- Drawing and clicks, for programs that handle events themselves

void DrawControls(WindowRef window);
void UpdateControls(WindowRef window, RgnHandle region);
void DrawOneControl(ControlRef control);

// The part of the active control at a point; the control is NULL and the part 0 where there is none.
std::int16_t FindControl(Point local, WindowRef window, ControlRef* control);
// Follows the mouse until the button is let go; the part in which that happened, or 0.
std::int16_t TrackControl(ControlRef control, Point start);
// The same with an action, and with the modifiers.
std::int16_t HandleControlClick(ControlRef control, Point start, std::uint32_t modifiers,
                                ControlActionProcedure action);
// Gives the key to the control; the part that took it, or 0.
std::int16_t HandleControlKey(ControlRef control, std::int16_t keyCode, std::int16_t character,
                              std::uint32_t modifiers);

// Views: the parts of a window that draw themselves and take clicks and keys.
//
// Views lie in views. The outermost one of a window, its root or content view, covers the content and holds
// everything that programs add. Every control (host/controls.h) is a view.
//
// Who does what:
// - A window sends its views what concerns them, as 'cntl' events. A view's own handlers are asked first, the
//   newest first of all, then the handler of its class, of the class that this one is based on, and so on.
// - Drawing goes from back to front: a view, then the views in it. While `controlDraw` is handled the
//   window's port is current, with (0, 0) at the corner of the content, and clipped to what is to be drawn of
//   this view: its part region, cut by the views around it. The place has been erased. Views in front of it
//   are drawn afterwards, so a view need not leave them out.
// - A press goes to the frontmost view that has a part there (`controlHitTest` does not answer 0), which then
//   follows the mouse (`controlTrack`). When nobody takes it, the views around it are asked.
// - Keys go to the view with the keyboard focus (`textInput`), and from there outwards.
// - Disabled and inactive views get no presses; hidden ones get nothing and are not drawn.
//
// Coordinates are floats. A view's frame lies in the view around it, its bounds begin at (0, 0). The content
// view's coordinates are those of the window's port.
#pragma once

#include "host/event_handlers.h"
#include "host/plavo.h"
#include "host/windows.h"

using UXPoint = PVPoint;
using UXRect = PVRect;
struct UXSize {
  float width, height;
  constexpr bool operator==(const UXSize&) const = default;
};

using ControlRef = struct OpaqueControl*;
using ControlHandle = ControlRef;
using UXViewRef = ControlRef;

// --- Classes. Views are the only objects that have any.

// Every class is based on this one in the end, also one that names none.
inline constexpr char baseViewClass[] = "velmar.uxview";

using UXObjectClassRef = struct OpaqueObjectClass*;
// The handler gets events of these types. Its data is what it made of `instanceParameter` when the object was
// constructed, else `data`. -22080: the name is taken; -22081: no such base class.
OSErr UXObjectRegisterClass(MRStringRef name, MRStringRef base, std::uint32_t options,
                            EventHandlerProcedure handler, std::span<const EventType> types, Word data,
                            UXObjectClassRef* objectClass);
// -22082: there are still objects of the class.
OSErr UXObjectUnregisterClass(UXObjectClassRef objectClass);
inline constexpr OSErr classExistsErr = -22080, noSuchClassErr = -22081, classHasObjectsErr = -22082;

// Makes a view that lies nowhere yet. The caller releases it. The event, which
// may be NULL, is handed to `objectInitialize` with its parameters.
OSErr UXObjectCreate(MRStringRef className, EventRef initialize, UXViewRef* view);

// Views are counted: who made one has a hold on it, and so has the view that it lies in. The last release, or
// the end of its window, ends it.
UXViewRef UXViewRetain(UXViewRef view);
void UXViewRelease(UXViewRef view);

// Construct has `instanceParameter` (pointerType): the view, where the handler puts the address that it wants
// to get as its data. An error there fails the creation. Each class's handler gets construct and destruct for
// its own part, the base class first and last; call the next handler first in initialize.
inline constexpr EventType objectConstruct{objectEvents, 1}, objectInitialize{objectEvents, 2},
    objectDestruct{objectEvents, 3};
inline constexpr OSType instanceParameter = 'hioi';

// --- Views in views

UXViewRef UXViewGetRoot(WindowRef window);
inline constexpr std::uint32_t windowContentViewID = 'cont';
OSErr UXViewFindByID(UXViewRef start, std::uint32_t id, UXViewRef* view);

OSErr UXViewAddSubview(UXViewRef parent, UXViewRef view);  // in front of its other views
OSErr UXViewRemoveFromSuperview(UXViewRef view);
UXViewRef UXViewGetSuperview(UXViewRef view);
UXViewRef UXViewGetFirstSubview(UXViewRef view);  // the frontmost
UXViewRef UXViewGetNextView(UXViewRef view);      // the one behind it
WindowRef UXViewGetWindow(UXViewRef view);        // NULL: in none
EventTargetRef GetControlEventTarget(UXViewRef view);
bool IsValidView(UXViewRef view);  // also for one that may be gone

// --- Places

void UXViewGetFrame(UXViewRef view, UXRect* frame);
OSErr UXViewSetFrame(UXViewRef view, const UXRect* frame);
void UXViewGetBounds(UXViewRef view, UXRect* bounds);
// Between views of one window; NULL stands for its content view.
OSErr UXViewConvertPoint(UXPoint* point, UXViewRef from, UXViewRef to);
OSErr UXViewConvertRect(UXRect* rect, UXViewRef from, UXViewRef to);
// The bounds in the window's port, in whole pixels.
void UXViewGetPortRect(UXViewRef view, Rect* rect);
// What the view would like to be, see `controlOptimalBounds`; its bounds when it does not say.
OSErr UXViewGetOptimalBounds(UXViewRef view, UXRect* bounds);

// --- States

bool UXViewIsVisible(UXViewRef view);  // and so are all views around it, and the window
OSErr UXViewSetVisible(UXViewRef view, bool visible);
bool UXViewIsEnabled(UXViewRef view);  // and so are all views around it
OSErr UXViewSetEnabled(UXViewRef view, bool enabled);
bool UXViewIsActive(UXViewRef view);  // and so are all views around it; follows the window
OSErr UXViewSetActivated(UXViewRef view, bool active);

enum ViewFeature : std::uint64_t {
  viewHoldsViews = 0x2,
  viewGetsFocusOnClick = 0x100,
};
OSErr UXViewChangeFeatures(UXViewRef view, std::uint64_t set, std::uint64_t clear);

// --- Drawing

// The view is drawn with the window's next update.
OSErr UXViewSetNeedsDisplay(UXViewRef view, bool needed);
OSErr UXViewSetNeedsDisplayInRect(UXViewRef view, const UXRect* rect, bool needed);
// Draws it and the views in it, and those that lie in front of it, now.
OSErr UXViewRender(UXViewRef view);
// Where the view's content can be seen now: inside the views around it, and not behind the opaque parts of
// those in front of it. In the port's coordinates. For views that draw also without being told to: whenever
// something in front of a view comes, goes or moves, the view is drawn, and finds another region here.
OSErr UXViewGetUncoveredRegion(UXViewRef view, RgnHandle region);
// The structure, and with it the focus ring, has changed its form.
OSErr UXViewReshapeStructure(UXViewRef view);

// --- The keyboard focus. A window has one view with the focus, or none.

enum ViewPart : std::int16_t {
  noPart = 0,
  structurePart = -1,  // with the focus ring
  contentPart = -2,
  opaquePart = -3,
  clickablePart = -4,
};
enum FocusPart : std::int16_t { focusNone = 0, focusNext = -1, focusPrevious = -2 };

// focusRefusedErr: the view does not want it.
inline constexpr OSErr focusRefusedErr = -30585;
OSErr SetKeyboardFocus(WindowRef window, UXViewRef view, std::int16_t part);
OSErr GetKeyboardFocus(WindowRef window, UXViewRef* view);
OSErr ClearKeyboardFocus(WindowRef window);
// Tab and Shift-Tab: to the next or previous part that takes it, in the order of the views, round and round.
OSErr AdvanceKeyboardFocus(WindowRef window);
OSErr ReverseKeyboardFocus(WindowRef window);

// --- Input

// The frontmost view at a point of the window's port that has a part there, and the part. NULL: none.
UXViewRef UXViewFindAt(WindowRef window, Point local, std::int16_t* part);
// Lets the view follow the mouse from a press on, as a press by the user does. Answers the part in which the
// button was let go, 0: outside.
std::int16_t UXViewTrack(UXViewRef view, Point local, std::uint32_t modifiers);

// --- What views are told and asked. The direct object is the view.

inline constexpr OSType partParameter = 'cprt';  // controlPartType
inline constexpr EventType
    // The part at `mouseLocationParameter` (floatPointType) goes into `partParameter`. The bounds are part 1
    // of a view that does not answer.
    controlHitTest{controlEvents, 3},
    // `contextParameter`, whose origin is the view's, and `regionParameter`, in the view's coordinates.
    controlDraw{controlEvents, 4},
    // `partParameter` is the part that shall have the focus, or one of FocusPart; the handler puts there the
    // part that has it now. A view that does not answer never has the focus.
    controlSetFocusPart{controlEvents, 7}, controlGetFocusPart{controlEvents, 8},  // into `partParameter`
    // The view's window, or a view around it, has become active, or no longer is.
    controlActivate{controlEvents, 9}, controlDeactivate{controlEvents, 10},
    controlHiliteChanged{controlEvents, 11},  // see HiliteControl
    controlTitleChanged{controlEvents, 12},
    // A press at `mouseLocationParameter` with `modifiersParameter`. The handler returns when the button is
    // up, and puts the part into `partParameter`. Instead, a view that does not answer gets `controlHit`.
    controlTrack{controlEvents, 51},
    // Somebody has clicked `partParameter`.
    controlHit{controlEvents, 1},
    // Sets `regionParameter` to the region of `partParameter`, in the view's coordinates. The bounds are all
    // parts of a view that does not answer; but one that only holds others has no opaque part.
    controlPartRegion{controlEvents, 101},
    // Data under a tag, see below.
    controlSetData{controlEvents, 103}, controlGetData{controlEvents, 104},
    controlBoundsChanged{controlEvents, 154},  // the frame is a new one: moved or sized
    controlVisibilityChanged{controlEvents, 157},
    controlWindowChanged{controlEvents, 159},  // it lies in another window now, or in none
    controlEnabledChanged{controlEvents, 160},
    // `messageParameter` (integerType) and `messageDataParameter` (pointerType), for the control's
    // definition.
    controlMessage{controlEvents, 201},
    // For controls that a program defines itself, behind construct and before destruct. The collection that
    // it was made with is in `collectionParameter`.
    controlInitialize{controlEvents, 1000}, controlDispose{controlEvents, 1001},
    // The answer goes into `optimalBoundsParameter` (floatRectType).
    controlOptimalBounds{controlEvents, 1003},
    // Its place in the window has changed because a view around it moved or was sized.
    controlPlaceChanged{controlEvents, 2014},
    // Somebody is about to move its pixels to another place, and has done so.
    controlPixelsMoving{controlEvents, 2015}, controlPixelsMoved{controlEvents, 2016};
inline constexpr OSType collectionParameter = 'icol', featuresParameter = 'cftr', messageParameter = 'cmsg',
                        messageDataParameter = 'cmpr', optimalBoundsParameter = 'cobn';

// controlMessage 17: a key was pressed, for the view with the focus. The data is the address of this record.
inline constexpr std::int32_t keyDownMessage = 17;
struct ControlKeyRecord {
  std::uint16_t modifiers, keyCode, character;
};

// The parameters of controlSetData and controlGetData: tag (codeType), buffer (pointerType) and its size
// (sizeType). Get reports the size of the data there, also when the buffer is NULL or too small.
inline constexpr OSType dataTagParameter = 'cdtg', dataBufferParameter = 'cdbf', dataSizeParameter = 'cdbs';
OSErr SetControlData(UXViewRef view, std::int16_t part, OSType tag, Size size, const void* data);
OSErr GetControlData(UXViewRef view, std::int16_t part, OSType tag, Size size, void* data, Size* actual);

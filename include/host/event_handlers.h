// Toolbox events: what happens to windows, controls, views, menus and the program, told to handlers.
//
// An event has a class, a kind and parameters. It goes to a target, and from there upwards until a handler
// takes it:
//
//   keys, text    the view with the keyboard focus, the views around it, its window, the program
//   mouse         the window under the mouse, which lets its views have the press; the program
//   commands      the view with the focus ... as for keys
//   all others    only the target that they are sent to
//
// A program gets its input in one of two ways, and each piece of input once:
// - as records (host/events.h). It finds out itself what was hit: FindWindow, FindControl, DialogSelect.
// - through handlers, while RunApplicationEventLoop or RunAppModalLoopForWindow runs, and with
//   WaitNextEvent for windows that have the standard handler. What a handler takes makes no record.
#pragma once

#include <span>

#include "host/errors.h"
#include "host/types.h"

using EventRef = struct Event*;
using EventTargetRef = struct EventTarget*;
using EventHandlerRef = struct EventHandler*;
using EventHandlerCallRef = struct EventHandlerCall*;
struct EventRecord;

struct EventType {
  OSType eventClass;
  std::uint32_t kind;
  constexpr bool operator==(const EventType&) const = default;
};

inline constexpr OSErr eventNotHandledErr = -9874, eventParameterNotFoundErr = -9870;

// --- Handlers

// Answers 0, or an error, when it has taken the event; eventNotHandledErr lets the next handler have it.
using EventHandlerProcedure = OSErr (*)(EventHandlerCallRef next, EventRef event, Word data);

// The newest handler of a target is called first. The handler out may be NULL; it ends with its target.
// paramErr: no target or no procedure.
OSErr InstallEventHandler(EventTargetRef target, EventHandlerProcedure procedure,
                          std::span<const EventType> types, Word data, EventHandlerRef* handler);
inline OSErr InstallEventHandler(EventTargetRef target, EventHandlerProcedure procedure, EventType type,
                                 Word data, EventHandlerRef* handler) {
  return InstallEventHandler(target, procedure, std::span(&type, 1), data, handler);
}
// A handler may remove itself.
OSErr RemoveEventHandler(EventHandlerRef handler);
// Lets the older handlers have the event first, and the answers that the system itself has for it.
OSErr CallNextEventHandler(EventHandlerCallRef next, EventRef event);

EventTargetRef GetApplicationEventTarget();
// The others are in windows.h (GetWindowEventTarget), views.h (GetControlEventTarget) and menus.h.

// The behaviour that users expect of a window: a press in the title bar moves it, in the close box closes it,
// in the corner sizes it; a press in it brings it to the front and goes to the view there; keys go to the
// view with the focus; updates draw the views. On the program's target it serves the menu bar.
OSErr InstallStandardEventHandler(EventTargetRef target);

// --- Events

// The caller releases it. NULL when memory is short. The time is that of the host's clock, in seconds.
EventRef CreateEvent(EventType type, double time);
void ReleaseEvent(EventRef event);
EventType GetEventType(EventRef event);
double GetEventTime(EventRef event);
double GetCurrentEventTime();

// Answers what the handler answers that takes it.
OSErr SendEventToEventTarget(EventRef event, EventTargetRef target);
// The same, but only this target's own handlers get it.
OSErr SendEventToEventTargetOnly(EventRef event, EventTargetRef target);

// Makes a record for programs that know only these: mouse, keys, updates and activations. False, and a null
// event, for all others.
bool ConvertEventRefToEventRecord(EventRef event, EventRecord* record);

// Parameters are bytes under a name, of a type that both sides know. -9870 for one that is not there, or of
// another type or size.
OSErr GetEventParameter(EventRef event, OSType name, OSType type, Size size, void* value);
OSErr SetEventParameter(EventRef event, OSType name, OSType type, Size size, const void* value);

// Types of parameters.
enum : OSType {
  rectangleType = 'gvrt',     // Rect
  pointType = 'gvpt',         // Point
  floatPointType = 'hipt',    // UXPoint
  floatRectType = 'hirc',     // UXRect
  regionType = 'rgnh',        // RgnHandle
  windowType = 'wind',        // WindowRef
  controlType = 'ctrl',       // ControlRef, which is also UXViewRef
  controlPartType = 'cprt',   // std::int16_t
  menuType = 'menu',          // MenuRef
  commandType = 'hcmd',       // CommandRecord, 14 bytes on the 32-bit machine
  pointerType = 'void',       // an address
  eventRefType = 'eref',      // EventRef
  codeType = 'enum',          // OSType
  integerType = 'long',       // std::int32_t
  unsignedType = 'magn',      // std::uint32_t
  longUnsignedType = 'mag8',  // std::uint64_t
  booleanType = 'bool',       // bool
  sizeType = 'size',          // Size
  stringType = 'cfst',        // an object of Mirel; the event keeps no hold on it
  collectionType = 'cltn',    // Collection
  contextType = 'cntx',       // PVContextRef
};

// Names of parameters that many events have.
enum : OSType {
  directObject = '----',            // whom it is about: a window, control, menu or command
  mouseLocationParameter = 'mloc',  // pointType: global. In 'cntl' events floatPointType: in the view
  modifiersParameter = 'kmod',      // unsignedType: see EventModifier
  mouseButtonParameter = 'mbtn',    // unsignedType: 1
  clickCountParameter = 'ccnt',     // unsignedType
  regionParameter = 'rgnh',         // regionType
  contextParameter = 'cntx',        // contextType
  windowParameter = 'wind',         // windowType
};

// --- Classes and kinds, with their parameters

inline constexpr OSType mouseEvents = 'mous', keyboardEvents = 'keyb', textEvents = 'text',
                        commandEvents = 'cmds', windowEvents = 'wind', controlEvents = 'cntl',
                        menuEvents = 'menu', applicationEvents = 'appl', objectEvents = 'hiob',
                        accessibilityEvents = 'acce';

// Location, modifiers, and for presses button and click count.
inline constexpr EventType mouseDown{mouseEvents, 1}, mouseUp{mouseEvents, 2}, mouseMoved{mouseEvents, 5};

// The key's code ('kcod', unsignedType), its character ('kchr', one byte of type 'TEXT') and the modifiers.
inline constexpr EventType rawKeyDown{keyboardEvents, 1}, rawKeyRepeat{keyboardEvents, 2},
    rawKeyUp{keyboardEvents, 3};
inline constexpr OSType keyCodeParameter = 'kcod', keyCharacterParameter = 'kchr', characterType = 'TEXT';

// What a key means as text. The text ('tstx', of type 'utxt', UniChars in the machine's order) and the
// keyboard event behind it ('tske', eventRefType).
inline constexpr EventType textInput{textEvents, 2};
inline constexpr OSType textParameter = 'tstx', unicodeTextType = 'utxt', textKeyboardEventParameter = 'tske';

// A command to carry out, or whose menu item is about to be seen: enable or disable it. The direct object is
// a CommandRecord.
inline constexpr EventType processCommand{commandEvents, 1}, updateCommandStatus{commandEvents, 2};
struct CommandRecord {
  std::uint32_t attributes;  // bit 0: it comes from a menu
  OSType command;
  struct OpaqueMenu* menu;
  std::uint16_t item;
};
inline constexpr std::uint32_t commandFromMenu = 0x1;
inline constexpr OSType quitCommand = 'quit';

// The direct object is the window.
inline constexpr EventType windowUpdate{
    windowEvents, 1},                    // something must be drawn. The standard handler makes the next one
    windowDrawContent{windowEvents, 2},  // ... draw it: port, clip and visible region are set
    windowActivated{windowEvents, 5},    // ... in front of the others
    windowDeactivated{windowEvents, 6},  //
    windowBoundsChanging{windowEvents, 20},  // 'crct', global: handlers may change it
    windowShown{windowEvents, 24},           //
    windowHidden{windowEvents, 25},          //
    windowBoundsChanged{windowEvents, 27},   // moved or sized; 'crct' and 'attr'
    windowClose{windowEvents, 72},           // the close box was hit. Not taken: the window goes
    windowClosed{windowEvents, 73};          // is about to be disposed of
inline constexpr OSType currentBoundsParameter = 'crct', previousBoundsParameter = 'prct';
inline constexpr OSType changeParameter = 'attr';  // unsignedType
inline constexpr std::uint32_t windowMoved = 0x1, windowSized = 0x2;

// The program comes to the front, or another program does.
inline constexpr EventType applicationActivated{applicationEvents, 1},
    applicationDeactivated{applicationEvents, 2}, applicationQuit{applicationEvents, 3};

// Those of views and controls are in views.h.

/*
 * Puts a movie with its controller into a window as a custom control. CreateMovieControl_priv
 * makes a record and the controller first, then the control, whose initialize handler receives the
 * record and takes a hold of its own. From then on control events go through the handlers table to
 * the controller, while callbacks from the controller and from the movie's place change the
 * control. Both directions share the record's bounds, which keep a change from going round in a
 * circle. Handlers and callbacks hold the record while they run, as the control may be disposed of
 * meanwhile.
 */
#include "ui/movie_control.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <utility>

#include "foundation/movies_error.h"
#include "host/cut.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/kept.h"
#include "kinemo/controller_actions.h"
#include "kinemo/controllers.h"
#include "movie/controllers.h"
#include "movie/movie_regions.h"
#include "movie/records.h"
#include "output/visual_context.h"
#include "ui/controller_idler.h"
#include "ui/edit_commands.h"
#include "ui/movie_place.h"

namespace {

// The control holds it, and whoever works with it meanwhile.
struct MovieControlRecord : KeptRecord {
  MoviePlace place;
  ComponentInstance controller = nullptr;
  WindowRef window = nullptr;
  ControlRef control = nullptr;  // NULL before and behind its life
  // Either 0 or moviePart; setFocus switches between them.
  std::int16_t focusPart = 0;
  // The rectangle last agreed on by controller and control. followBounds and takeBounds store it
  // before they tell the other side, so the change that comes back finds the same value and stops
  // there.
  Rect bounds{};
  bool editingEnabled = false, keysEnabled = false, manuallyIdled = false;
};

constexpr std::int16_t moviePart = 1000;
constexpr OSType recordItem = 'mvst';

ControllerIdler& idler() {
  // Not deleted, so it can still be used while other statics are destroyed at exit.
  static auto& one = *new ControllerIdler(17);
  return one;
}

void endController(MovieControlRecord& record) {
  // Emptied first, so a second call does nothing. The idler must let go before the controller is
  // disposed of, or it would go on serving one that is gone.
  const ComponentInstance controller = std::exchange(record.controller, nullptr);
  if (!controller) return;
  idler().remove(controller);
  DisposeMovieController_priv(controller);
}

// Handed to the place as a callback, with the record as its data. The control itself stays and is
// asked to draw anew.
void loseMovie(Word data) {
  const Kept record(data.to<MovieControlRecord*>());
  endController(*record.get());
  record->place.giveBack();
  if (record->control) UXViewSetNeedsDisplay(record->control, true);
}

// Movie and bar are drawn where the control can be seen now.
void followView(MovieControlRecord& record) {
  record.place.usePort();
  if (!record.place.followView()) return;
  // Elsewhere the movie keeps the limit that the program has given it.
  const OwnedRgn ofMovie(GetMovieDisplayClipRgn_priv(record.place.movie()));
  MCSetClip(record.controller, ofMovie.get(), record.place.visibleRegion());
}

// The controller places the movie with its bar.
void followBounds(MovieControlRecord& record) {
  if (record.place.isElsewhere()) return;
  Rect bounds{};
  UXViewGetPortRect(record.control, &bounds);
  if (bounds == record.bounds) return;
  record.bounds = bounds;
  MCSetControllerBoundsRect(record.controller, &bounds);
  record.place.noteBox();
}

// The controller has another size: so has the control, which holds the movie with its bar.
void takeBounds(MovieControlRecord& record) {
  if (MCIsControllerAttached(record.controller) == 0) MCSetControllerAttached(record.controller, true);
  if (!record.control) return;  // the program hears of it
  Rect bounds{};
  MCGetControllerBoundsRect(record.controller, &bounds);
  record.place.noteBox();
  if (bounds == record.bounds) return;
  record.bounds = bounds;
  SetControlBounds(record.control, &bounds);
}

// Meanwhile the control may have been moved or got another size, and the movie may have been edited. Then the
// control has the movie's new size.
void followMovie(Word data, bool isHere) {
  const Kept record(data.to<MovieControlRecord*>());
  if (!record->control || !isHere) return;
  record->place.findNewSize();
  followView(*record.get());
  // Noted before MCMovieChanged, whose notification may reach takeBounds and overwrite the field.
  const Rect before = record->bounds;
  Rect place{}, bounds{};
  UXViewGetPortRect(record->control, &place);
  MCMovieChanged(record->controller, record->place.movie());
  // The control may have been disposed of during the call above; only the hold on the record is
  // certain.
  if (!record->control) return;
  MCGetControllerBoundsRect(record->controller, &bounds);
  // The same bounds as before mean that the movie has kept its size, so the control's present
  // place counts. Otherwise the new size moves to the control's corner: 0, 0 to 320, 256 with the
  // control at 100, 50 becomes 100, 50 to 420, 306.
  if (bounds == before) {
    bounds = place;
  } else {
    OffsetRect(&bounds, cut(place.left - bounds.left), cut(place.top - bounds.top));
  }
  // Emptied so that followBounds does not take the rectangle for known. If SetControlBounds sends
  // an event, changeBounds does the work and the last call finds nothing to do; if the control did
  // not change, the last call does it.
  record->bounds = {};
  SetControlBounds(record->control, &bounds);
  followBounds(*record.get());
}

OSErr initialize(EventRef event) {
  UXViewRef control = nullptr;
  Collection collection = nullptr;
  MovieControlRecord* record = nullptr;
  // The item is the pointer to the record, not the record itself.
  Size size = sizeof record;
  OSErr error = GetEventParameter(event, directObject, controlType, sizeof control, &control);
  if (error == noErr)
    error = GetEventParameter(event, collectionParameter, collectionType, sizeof collection, &collection);
  if (error == noErr) error = GetCollectionItem(collection, recordItem, 1, &size, &record);
  if (error != noErr) return error;
  constexpr std::uint32_t features = 0x00F10734;
  SetEventParameter(event, featuresParameter, unsignedType, sizeof features, &features);
  // Comes before the record is tied to the control: if the idler refuses, record->control stays
  // NULL and CreateMovieControl_priv cleans up.
  if (!record->manuallyIdled) {
    if (const OSErr full = idler().add(record->controller)) return full;
  }
  record->control = control;
  record->place.lieIn(control);
  // A plain record pointer in a field meant for a handle; it must not be resized or disposed of as
  // one.
  SetControlDataHandle(control, reinterpret_cast<Handle>(record));
  // The control's own hold, which dispose gives up.
  ++record->holders;
  return noErr;
}

OSErr dispose(MovieControlRecord& record, EventRef) {
  endController(record);
  record.place.giveBack();
  // Needs record.control, so it comes before that is emptied. The record outlasts letGo because
  // handleControl still holds it.
  SetControlDataHandle(record.control, nullptr);
  record.control = nullptr;
  letGo(&record);
  return noErr;
}

OSErr draw(MovieControlRecord& record, EventRef) {
  followView(record);
  MCDraw(record.controller, record.window);
  return noErr;
}

OSErr hitTest(MovieControlRecord&, EventRef event) {
  // The mouse position is not looked at: a hit anywhere in the control counts as the movie.
  return SetEventParameter(event, partParameter, controlPartType, sizeof moviePart, &moviePart);
}

OSErr activate(MovieControlRecord& record, EventRef event) {
  // Serves activation and deactivation alike; the event's type tells them apart.
  MCActivate(record.controller, record.window, GetEventType(event) == controlActivate);
  return noErr;
}

OSErr changeVisibility(MovieControlRecord& record, EventRef) {
  followView(record);
  // Not handled, so that the usual treatment of the event goes on.
  return eventNotHandledErr;
}

OSErr changeBounds(MovieControlRecord& record, EventRef) {
  Rect bounds{};
  UXViewGetPortRect(record.control, &bounds);
  CGrafPtr port = nullptr;
  GetPort(&port);
  // The caller's port is put back at the end. The controller gets its rectangle first, and then
  // the clip for what can be seen of it.
  SetPortWindowPort(record.window);
  followBounds(record);
  followView(record);
  if (IsValidWindow(record.window)) InvalWindowRect(record.window, &bounds);
  SetPort(port);
  return eventNotHandledErr;
}

OSErr track(MovieControlRecord& record, EventRef event) {
  UXPoint where{};
  std::uint32_t modifiers = 0;
  if (const OSErr error =
          GetEventParameter(event, mouseLocationParameter, floatPointType, sizeof where, &where))
    return error;
  GetEventParameter(event, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
  // From the control's coordinates to those of the window.
  UXViewConvertPoint(&where, record.control, nullptr);
  // A Point has its vertical part first.
  const Point point{static_cast<std::int16_t>(where.y), static_cast<std::int16_t>(where.x)};
  // Event times are in seconds, ticks in sixtieths of one: 2.5 becomes 150.
  const auto ticks = static_cast<std::uint32_t>(std::lround(GetEventTime(event) * 60));
  MCClick(record.controller, record.window, point, ticks, modifiers);
  constexpr std::int16_t part = 1;
  return SetEventParameter(event, partParameter, controlPartType, sizeof part, &part);
}

OSErr takeKey(MovieControlRecord& record, EventRef event) {
  std::int32_t message = 0;
  const ControlKeyRecord* key = nullptr;
  GetEventParameter(event, messageParameter, integerType, sizeof message, &message);
  if (!record.keysEnabled || message != keyDownMessage) return eventNotHandledErr;
  if (const OSErr error = GetEventParameter(event, messageDataParameter, pointerType, sizeof key, &key))
    return error;
  // Goes through an unsigned byte, so that characters above 127 do not become negative.
  MCKey(record.controller, static_cast<std::uint8_t>(key->character), key->modifiers);
  return noErr;
}

OSErr setFocus(MovieControlRecord& record, EventRef event) {
  if (!record.keysEnabled) return eventNotHandledErr;
  std::int16_t part = 0;
  if (const OSErr error = GetEventParameter(event, partParameter, controlPartType, sizeof part, &part))
    return error;
  // Next, previous and the part itself work as a switch: with focusPart at 0 the answer is 1000,
  // and a further request answers 0, which lets the focus move on. Other parts clear the focus.
  const bool toggles = part == focusNext || part == focusPrevious || part == moviePart;
  record.focusPart = toggles && !record.focusPart ? moviePart : std::int16_t{0};
  return SetEventParameter(event, partParameter, controlPartType, sizeof record.focusPart, &record.focusPart);
}

OSErr handleData(MovieControlRecord& record, EventRef event) {
  OSType tag = 0;
  void* buffer = nullptr;
  Size size = 0;
  OSErr error = GetEventParameter(event, dataTagParameter, codeType, sizeof tag, &tag);
  if (error == noErr)
    error = GetEventParameter(event, dataBufferParameter, pointerType, sizeof buffer, &buffer);
  if (error == noErr) error = GetEventParameter(event, dataSizeParameter, sizeType, sizeof size, &size);
  if (error != noErr) return error;

  if (GetEventType(event) == controlSetData) {
    if (tag != movieControlManual || !buffer || size != 1) return eventNotHandledErr;
    const bool isManual = *static_cast<const std::uint8_t*>(buffer) != 0;
    // The idler is touched only when the value changes, so repeating a setting does not add the
    // controller twice.
    if (isManual == std::exchange(record.manuallyIdled, isManual)) return noErr;
    if (!isManual) return idler().add(record.controller);
    idler().remove(record.controller);
    return noErr;
  }
  const auto answer = [&](const void* value, Size valueSize) {
    // The size is answered even when the buffer is missing or too small, so a caller can ask for
    // it first.
    if (buffer && valueSize <= size) std::memcpy(buffer, value, static_cast<std::size_t>(valueSize));
    return SetEventParameter(event, dataSizeParameter, sizeType, sizeof valueSize, &valueSize);
  };
  const Movie movie = record.place.movie();
  // One byte, the same size that controlSetData asks for.
  const std::uint8_t isManual = record.manuallyIdled;
  if (tag == movieControlController) return answer(&record.controller, sizeof record.controller);
  if (tag == movieControlMovie) return answer(&movie, sizeof movie);
  if (tag == movieControlManual) return answer(&isManual, sizeof isManual);
  return eventNotHandledErr;
}

// Both the dispatch and the list of events that the class registers are made from this table, so a
// new event needs a row here and nothing else. controlInitialize stands apart because the control
// has no record yet at that time.
constexpr struct {
  EventType type;
  OSErr (*handle)(MovieControlRecord& record, EventRef event);
} handlers[] = {
    {controlDispose, dispose},
    {controlDraw, draw},
    {controlHitTest, hitTest},
    {controlActivate, activate},
    {controlDeactivate, activate},
    {controlTrack, track},
    {controlBoundsChanged, changeBounds},
    {controlPlaceChanged, changeBounds},
    {controlVisibilityChanged, changeVisibility},
    {controlMessage, takeKey},
    {controlGetData, handleData},
    {controlSetData, handleData},
    {controlSetFocusPart, setFocus},
};

OSErr handleControl(EventHandlerCallRef, EventRef event, Word) {
  const EventType type = GetEventType(event);
  if (type == controlInitialize) return initialize(event);
  UXViewRef control = nullptr;
  if (const OSErr error = GetEventParameter(event, directObject, controlType, sizeof control, &control))
    return error;
  // Holds the record until the handler is back, since dispose gives up the control's hold on the
  // way. A control without a record leaves its events unhandled.
  const Kept record(reinterpret_cast<MovieControlRecord*>(GetControlDataHandle(control)));
  const auto* const found = std::ranges::find(handlers, type, [](const auto& each) { return each.type; });
  return record && found != std::end(handlers) ? found->handle(*record.get(), event) : eventNotHandledErr;
}

OSErr handleCommand(EventHandlerCallRef, EventRef event, Word data) {
  const Kept record(data.to<MovieControlRecord*>());
  return handleEditCommand(record->controller, event);
}

ComponentResult followController(Word, Word action, Word, Word, Word, Word data) {
  const Kept record(data.to<MovieControlRecord*>());
  // Until initialize has run there is no control whose size could follow.
  if (action.to<std::int16_t>() != controllerSizeChanged || !record->control) return false;
  if (!record->place.isElsewhere()) takeBounds(*record.get());
  return true;
}

OSErr controlClass(UXObjectClassRef* made) {
  // Registered once; after a failure it stays NULL and the next call tries again.
  static UXObjectClassRef objectClass = nullptr;
  // controlInitialize in front and the 13 rows of the table behind it.
  std::array<EventType, std::size(handlers) + 1> types{controlInitialize};
  std::ranges::transform(handlers, types.begin() + 1, [](const auto& each) { return each.type; });
  if (!objectClass) {
    const OSErr error = UXObjectRegisterClass(MRLiteral("KinemoMovieControl"), nullptr, 0, handleControl,
                                              types, nullptr, &objectClass);
    if (error != noErr) return error;
  }
  *made = objectClass;
  return noErr;
}

OSErr makeController(MovieControlRecord& record, const Rect* wanted, Movie movie, std::uint32_t options) {
  record.place.take(movie, false, {loseMovie, followMovie, &record});
  record.place.usePort(GetWindowPort(record.window));
  Rect box = record.place.naturalBox();
  // A rectangle with a size is taken as it is. An empty one gives only the corner: a natural box
  // of 0, 0 to 320, 240 with left 20 and top 10 becomes 20, 10 to 340, 250. Without a rectangle
  // the natural box stays where it is.
  const bool hasSize = wanted && !EmptyRect(wanted);
  if (hasSize) {
    box = *wanted;
  } else if (wanted) {
    OffsetRect(&box, wanted->left, wanted->top);
  }
  const std::uint32_t flags = (options & movieControlHidesController ? std::uint32_t{controllerHidden} : 0) |
                              (options & movieControlLocateTopLeft ? std::uint32_t{movieAtTopLeft} : 0);
  record.controller = NewMovieController_priv(movie, &box, flags);
  if (!record.controller) {
    // Should no error have been noted, the caller must still see a failure.
    const OSErr error = GetMoviesError_priv();
    return error != noErr ? error : OSErr{memFullErr};
  }
  // The bar lies in the control too. A movie that only has its corner there keeps its size.
  if (hasSize && !(options & movieControlLocateTopLeft)) MCSetControllerBoundsRect(record.controller, &box);
  MCEnableEditing(record.controller, record.editingEnabled);
  MCDoAction(record.controller, controllerSetDrag, record.editingEnabled);
  MCDoAction(record.controller, controllerSetKeys, record.keysEnabled);
  // Read back because the controller may have settled on another rectangle than the one asked for.
  // makeControl builds the control with it.
  MCGetControllerBoundsRect(record.controller, &record.bounds);
  record.place.noteBox();
  ControllerNotification notification{0, followController, &record, ControllerNotification::after};
  MCDoAction(record.controller, controllerAddNotification, &notification);
  return noErr;
}

OSErr makeControl(MovieControlRecord* record, ControlRef* control) {
  UXObjectClassRef objectClass = nullptr;
  if (const OSErr error = controlClass(&objectClass)) return error;
  const Collection collection = NewCollection();
  if (!collection) return memFullErr;
  // initialize takes the pointer out of the collection while CreateCustomControl runs, so the
  // collection can go right afterwards.
  OSErr error = AddCollectionItem(collection, recordItem, 1, sizeof record, &record);
  if (error == noErr)
    error = CreateCustomControl(record->window, &record->bounds, objectClass, collection, control);
  DisposeCollection(collection);
  return error;
}

}  // namespace

OSErr CreateMovieControl_priv(WindowRef window, const Rect* bounds, Movie movie, std::uint32_t options,
                              ControlRef* control) {
  if (!window || !movie || !control) return paramErr;
  *control = nullptr;
  // From here on a failure before the control is made leaves NULL in the caller's variable.
  if (!isMovie(movie) || !IsValidWindow(window)) return paramErr;
  MovieControlRecord* const record = makeRecord<MovieControlRecord>();
  if (!record) return memFullErr;
  CGrafPtr port = nullptr;
  GetPort(&port);
  SetPortWindowPort(window);
  record->window = window;
  // Window and flags are set before anything is made, as makeController and initialize read them.
  // Taking edit commands switches editing on too.
  record->editingEnabled = options & (movieControlIsEditable | movieControlTakesEditCommands);
  record->keysEnabled = options & movieControlTakesKeys;
  record->manuallyIdled = options & movieControlIsNotServed;
  OSErr error = makeController(*record, bounds, movie, options);
  if (error == noErr) error = makeControl(record, control);
  if (error == noErr) {
    if (options & movieControlTakesEditCommands) {
      constexpr EventType commands[] = {processCommand, updateCommandStatus};
      InstallEventHandler(GetControlEventTarget(*control), handleCommand, commands, record, nullptr);
    }
    if (record->keysEnabled) SetKeyboardFocus(window, *control, moviePart);
  } else if (!record->control) {
    // The control was not tied to the record, so its dispose handler will not end the controller;
    // that has to happen here.
    endController(*record);
    record->place.giveBack();
  }
  SetPort(port);
  letGo(record);  // the control has it now
  return error;
}

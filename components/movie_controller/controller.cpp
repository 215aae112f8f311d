// The standard movie controller. It holds a movie, puts it into its place and plays it, with a bar under it.
#include <algorithm>

#include "bar.h"
#include "host/components.h"
#include "host/event_handlers.h"
#include "host/events.h"
#include "host/grevel/geometry.h"
#include "host/kept.h"
#include "host/plavo.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/calls/standard.h"
#include "kinemo/controllers.h"
#include "kinemo/errors.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_pictures.h"
#include "kinemo/movie_regions.h"
#include "kinemo/movie_time.h"
#include "kinemo/objects.h"
#include "kinemo/properties.h"
#include "shared/whole_call.h"

namespace {

struct Controller : KeptRecord {
  CGrafPtr portInUse() const { return port ? port : IsValidWindow(window) ? GetWindowPort(window) : nullptr; }
  BarSurface surface() const {
    BarSurface surface = views;
    surface.port = portInUse();
    return surface;
  }
  // The bar hangs on the movie, as wide as that is, while the controller is seen. A movie without pictures
  // leaves it the whole width. A detached one lies where it was put.
  void placeBar() {
    if (!isAttached) {
      bar.setPlace(isVisible ? detachedPlace : Rect{});
      return;
    }
    Rect box{};
    if (player.movie()) GetMovieBox(player.movie(), &box);
    if (EmptyRect(&box)) box = {place.top, place.left, place.top, place.right};
    box = {box.bottom, box.left, static_cast<std::int16_t>(box.bottom + Bar::height), box.right};
    bar.setPlace(player.movie() && isVisible ? box : Rect{});
  }
  // The movie with its bar, or a detached bar.
  Rect bounds() const {
    Rect bounds{};
    if (isAttached && player.movie()) GetMovieBox(player.movie(), &bounds);
    UnionRect(&bounds, &bar.place(), &bounds);
    return bounds;
  }
  // Tells others when the bounds are no longer what they were told of.
  void reportBounds() {
    Rect now = bounds();
    if (now == reported) return;
    reported = now;
    player.act(controllerSizeChanged, &now);
  }

  Player player;
  Bar bar{player};
  WindowRef window = nullptr;  // may be gone
  CGrafPtr port = nullptr;     // NULL: the window's
  Rect place{};                // that it was given
  Rect detachedPlace{}, reported{};
  BarSurface views;  // without the port
  bool isAttached = true, isVisible = true;
  KMIdleManager idleManager = nullptr;  // the movie's, for this controller
  KMObjectToken token{}, parent{};
};

OSErr open(Word, ComponentInstance instance) {
  auto* controller = makeRecord<Controller>();
  if (controller) controller->player.open(instance);
  SetComponentInstanceStorage(instance, controller);
  return controller ? OSErr{noErr} : memFullErr;
}
OSErr close(Controller* controller, ComponentInstance) {
  if (!controller) return noErr;
  // Whoever is told of an action may do this, and then the action goes on.
  controller->player.close();
  controller->window = nullptr;
  controller->port = nullptr;
  controller->views = {};
  controller->idleManager = nullptr;
  letGo(controller);
  return noErr;
}

OSErr setMovie(Controller* controller, Movie movie, WindowRef window, Point) {
  controller->player.setMovie(movie);
  controller->window = window;
  controller->placeBar();
  return noErr;
}
Movie getIndMovie(Controller* controller, std::int16_t index) {
  return index == 0 ? controller->player.movie() : nullptr;
}
OSErr removeAllMovies(Controller* controller) {
  controller->player.setMovie(nullptr);
  return noErr;
}

OSErr setFilter(Controller* controller, MCActionFilterUPP filter) {
  controller->player.setFilter(filter);
  return noErr;
}
OSErr setFilterWithRefCon(Controller* controller, MCActionFilterWithRefConUPP filter, Word refCon) {
  controller->player.setFilter(filter, refCon);
  return noErr;
}

// ---- The object that it is for others. The movie's object gives it both tokens.

KMObjectToken* tokenOf(Controller* controller, OSType propertyClass, OSType property) {
  if (propertyClass != 'objt') return nullptr;
  return property == 'tokn' ? &controller->token : property == 'momy' ? &controller->parent : nullptr;
}
OSErr getPropertyInfo(Controller* controller, OSType propertyClass, OSType property, OSType* type,
                      std::uint32_t* size, std::uint32_t* flags) {
  if (!tokenOf(controller, propertyClass, property)) return noSuchProperty;
  if (type) *type = 'mobj';
  if (size) *size = sizeof(KMObjectToken);
  if (flags) *flags = propertyIsReadable | propertyIsWritable;
  return noErr;
}
OSErr getProperty(Controller* controller, OSType propertyClass, OSType property, std::uint32_t size,
                  KMObjectToken* value, std::uint32_t* used) {
  const KMObjectToken* const token = tokenOf(controller, propertyClass, property);
  if (!token) return noSuchProperty;
  if (!value) return paramErr;
  if (size < sizeof *value) return bufferTooSmall;
  *value = *token;
  if (used) *used = sizeof *value;
  return noErr;
}
// What it does not know the movie keeps for it.
ComponentResult setProperty(Controller* controller, OSType propertyClass, OSType property, std::uint32_t size,
                            const KMObjectToken* value) {
  KMObjectToken* const token = tokenOf(controller, propertyClass, property);
  if (!token) return badSelector;
  if (!value || size != sizeof *value) return paramErr;
  *token = *value;
  return noErr;
}

std::int32_t doAction(Controller* controller, std::int16_t action, Word parameter) {
  const Kept hold(controller);
  return controller->player.act(static_cast<ControllerAction>(action), parameter);
}
// While the movie plays the bar follows it, 10 times a second.
void setNextIdleTime(const Controller& controller) {
  if (!controller.idleManager) return;
  if (controller.player.movie() && GetMovieRate(controller.player.movie()) != 0) {
    KMIdleManagerSetNextIdleTimeDelta(controller.idleManager, 100, 1000);
  } else {
    KMIdleManagerSetNextIdleTimeNever(controller.idleManager);
  }
}

OSErr idle(Controller* controller) {
  const Kept hold(controller);
  controller->player.act(controllerIdle, nullptr);
  controller->bar.follow(controller->surface());
  setNextIdleTime(*controller);
  return noErr;
}
OSErr getInfo(Controller* controller, std::uint32_t* flags) {
  *flags = controller->player.info();
  return noErr;
}
OSErr movieChanged(Controller* controller, Movie) {
  const Kept hold(controller);
  controller->placeBar();
  controller->reportBounds();
  return noErr;
}

OSErr enableEditing(Controller* controller, bool isEnabled) {
  controller->player.canBeEdited = isEnabled;
  return noErr;
}
bool isEditingEnabled(Controller* controller) { return controller->player.canBeEdited; }
Movie copy(Controller* controller) { return controller->player.copy(); }
Movie cut(Controller* controller) {
  const Kept hold(controller);
  return controller->player.cut();
}
OSErr paste(Controller* controller, Movie source) {
  const Kept hold(controller);
  return controller->player.paste(source);
}
OSErr clear(Controller* controller) {
  const Kept hold(controller);
  return controller->player.clear();
}
OSErr trim(Controller* controller) {
  const Kept hold(controller);
  return controller->player.trim();
}
OSErr undo(Controller* controller) {
  const Kept hold(controller);
  return controller->player.undo();
}

OSErr setAttached(Controller* controller, bool isAttached) {
  if (controller->isAttached && !isAttached) controller->detachedPlace = controller->bar.place();
  controller->isAttached = isAttached;
  controller->placeBar();
  return noErr;
}
bool isAttached(Controller* controller) { return controller->isAttached; }
OSErr setVisible(Controller* controller, bool isVisible) {
  const Kept hold(controller);
  controller->isVisible = isVisible;
  const Rect before = controller->bar.place();
  controller->placeBar();
  if (IsValidWindow(controller->window))
    InvalWindowRect(controller->window, isVisible ? &controller->bar.place() : &before);
  controller->reportBounds();
  return noErr;
}
bool getVisible(Controller* controller) { return controller->isVisible; }

// The movie keeps its size. Where there is room it stands in the middle, unless the top left corner is
// wanted.
OSErr position(Controller* controller, const Rect* place, const Rect*, std::uint32_t flags) {
  if (!place) return paramErr;
  Movie movie = controller->player.movie();
  if (!movie) return paramErr;
  controller->place = *place;
  if (flags & controllerHidden) controller->isVisible = false;
  if (flags & controllerDetached) {
    controller->isAttached = false;
    controller->detachedPlace = {0, 0, Bar::height, static_cast<std::int16_t>(place->right - place->left)};
    controller->placeBar();
    controller->reported = controller->bounds();
    return noErr;
  }
  Rect box{};
  GetMovieBox(movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(place->left - box.left),
             static_cast<std::int16_t>(place->top - box.top));
  if (!(flags & movieAtTopLeft)) {
    OffsetRect(&box, static_cast<std::int16_t>(std::max(0, (place->right - box.right) / 2)),
               static_cast<std::int16_t>(std::max(0, (place->bottom - box.bottom) / 2)));
  }
  if (!EmptyRect(&box)) SetMovieBox(movie, &box);
  controller->placeBar();
  controller->reported = controller->bounds();
  return noErr;
}

OSErr getBounds(Controller* controller, Rect* bounds) {
  *bounds = controller->bounds();
  return noErr;
}
OSErr setBounds(Controller* controller, const Rect* bounds) {
  const Kept hold(controller);
  if (!controller->isAttached) {
    controller->detachedPlace = *bounds;
    controller->placeBar();
    controller->reportBounds();
    return noErr;
  }
  Movie movie = controller->player.movie();
  if (!movie) return paramErr;
  Rect box = *bounds;
  if (controller->isVisible && controller->isAttached)
    box.bottom = static_cast<std::int16_t>(std::max<int>(box.top, box.bottom - Bar::height));
  SetMovieBox(movie, &box);
  controller->placeBar();
  controller->reportBounds();
  return noErr;
}

OSErr setPort(Controller* controller, CGrafPtr port) {
  controller->port = port;
  return noErr;
}
CGrafPtr getPort(Controller* controller) { return controller->portInUse(); }

// The bar is never wider than its place: only the movie is cut.
OSErr setClip(Controller* controller, RgnHandle movieClip, RgnHandle) {
  if (!controller->player.movie()) return paramErr;
  SetMovieDisplayClipRgn(controller->player.movie(), movieClip);
  return noErr;
}

// ---- Bars in views

OSErr setNeedsDisplay(Controller* controller, ControllerNeedsDisplayProcedure procedure, Word refCon) {
  controller->views.needsDisplay = procedure;
  controller->views.needsDisplayData = refCon;
  return noErr;
}
OSErr setTranslation(Controller* controller, ControllerTranslationProcedure procedure, Word refCon) {
  controller->views.translate = procedure;
  controller->views.translateData = refCon;
  return noErr;
}
OSErr drawWithContext(Controller* controller, const PVRect*, PVContextRef context) {
  const Kept hold(controller);
  const Rect& place = controller->bar.place();
  const PVRect all{
      {0, 0}, static_cast<float>(place.right - place.left), static_cast<float>(place.bottom - place.top)};
  const Rect there = PVContextConvertRectToPort(context, all);
  controller->bar.drawAt(PVContextGetPort(context), {there.top, there.left});
  return noErr;
}

// ---- What the user sees and does

OSErr draw(Controller* controller, Word) {
  const Kept hold(controller);
  if (controller->player.movie()) UpdateMovie(controller->player.movie());
  controller->bar.draw(controller->surface());
  return noErr;
}

OSErr activate(Controller* controller, Word, bool isActive) {
  const Kept hold(controller);
  controller->player.act(isActive ? controllerActivate : controllerDeactivate, nullptr);
  return noErr;
}

// The point is in the port.
bool click(Controller* controller, Word, Point where, Word, Word) {
  const Kept hold(controller);
  if (!PtInRect(where, &controller->bar.place())) return false;
  controller->bar.track(controller->surface(), where);
  setNextIdleTime(*controller);
  return true;
}

bool key(Controller* controller, std::uint8_t character, Word) {
  const Kept hold(controller);
  enum : std::uint8_t { enter = 3, returnKey = 13, left = 28, right = 29, up = 30, down = 31, space = ' ' };
  if (!controller->player.isOn(controllerSetKeys)) return false;
  if (character == space || character == returnKey || character == enter) {
    controller->player.toggle();
  } else if (character == left || character == right) {
    controller->player.act(controllerStep, character == left ? -1 : 1);
  } else if (character == up || character == down) {
    std::int16_t volume = 0;
    controller->player.act(controllerGetVolume, &volume);
    controller->player.act(controllerSetVolume, std::clamp(volume + (character == up ? 32 : -32), 0, 256));
  } else {
    return false;
  }
  controller->bar.follow(controller->surface());
  setNextIdleTime(*controller);
  return true;
}

// Updates are drawn, but the program still has to end them.
bool isPlayerEvent(Controller* controller, const EventRecord* event) {
  if (!event) return false;
  const Kept hold(controller);
  const bool isOwn = event->message.to<WindowRef>() == controller->window;
  if (event->what == eventMouseDown || event->what == eventKeyDown)
    controller->player.editKeys = event->modifiers;
  switch (event->what) {
    case eventMouseDown: {
      WindowRef hit = nullptr;
      if (FindWindow(event->where, &hit) != inContent || hit != controller->window) return false;
      CGrafPtr port = nullptr;
      GetPort(&port);
      SetPort(controller->portInUse());
      Point local = event->where;
      GlobalToLocal(&local);
      SetPort(port);
      return click(controller, controller->window, local, event->when, event->modifiers);
    }
    case eventKeyDown:
    case eventAutoKey:
      if (event->modifiers & modifierCommand) return false;
      return key(controller, static_cast<std::uint8_t>(event->message.to<std::uint32_t>()), event->modifiers);
    case eventUpdate:
      if (isOwn) draw(controller, nullptr);
      return false;
    case eventActivate:
      if (isOwn) activate(controller, nullptr, event->modifiers & modifierActive);
      return false;
    default:
      idle(controller);
      return false;
  }
}

// An event for a view, `which` of a press being a ControllerView: presses in the bar, and keys. The movie
// takes no presses.
OSErr handleEvent(Controller* controller, OSType kind, EventRef event, std::uint32_t which) {
  if (kind != eventRefType || !event) return paramErr;
  const Kept hold(controller);
  const EventType type = GetEventType(event);
  if (type == mouseDown) {
    Point where{};
    if (GetEventParameter(event, mouseLocationParameter, pointType, sizeof where, &where) != noErr)
      return eventNotHandledErr;
    if (controller->views.translate) {
      controller->views.translate(translateFromWindow, &which, &where, controller->views.translateData);
      if (which != inControllerBar) return eventNotHandledErr;
    }
    return click(controller, nullptr, where, nullptr, nullptr) ? OSErr{noErr} : eventNotHandledErr;
  }
  if (type == rawKeyDown || type == rawKeyRepeat) {
    std::uint8_t character = 0;
    std::uint32_t modifiers = 0;
    GetEventParameter(event, keyCharacterParameter, characterType, 1, &character);
    GetEventParameter(event, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
    if (modifiers & modifierCommand || !key(controller, character, modifiers)) return eventNotHandledErr;
    return noErr;
  }
  return eventNotHandledErr;
}

// The movie has one of its own.
OSErr setIdleManager(Controller* controller, KMIdleManager manager) {
  controller->idleManager = manager;
  setNextIdleTime(*controller);
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<close>},
    {MCSetMovieSelector, receiveCall<setMovie>},
    {MCGetIndMovieSelector, receiveCall<getIndMovie>},
    {MCRemoveAllMoviesSelector, receiveCall<removeAllMovies>},
    {MCDoActionSelector, receiveCall<doAction>},
    {MCIdleSelector, receiveCall<idle>},
    {MCGetControllerInfoSelector, receiveWhole<getInfo>},
    {MCMovieChangedSelector, receiveCall<movieChanged>},
    {MCEnableEditingSelector, receiveCall<enableEditing>},
    {MCIsEditingEnabledSelector, receiveCall<isEditingEnabled>},
    {MCCopySelector, receiveCall<copy>},
    {MCCutSelector, receiveCall<cut>},
    {MCPasteSelector, receiveCall<paste>},
    {MCClearSelector, receiveCall<clear>},
    {MCTrimMovieSegmentSelector, receiveCall<trim>},
    {MCSetActionFilterSelector, receiveCall<setFilter>},
    {MCSetActionFilterWithRefConSelector, receiveCall<setFilterWithRefCon>},
    {KMGetComponentPropertyInfoSelector, receiveCall<getPropertyInfo>},
    {KMGetComponentPropertySelector, receiveCall<getProperty>},
    {KMSetComponentPropertySelector, receiveCall<setProperty>},
    {MCUndoSelector, receiveCall<undo>},
    {MCSetControllerAttachedSelector, receiveCall<setAttached>},
    {MCIsControllerAttachedSelector, receiveCall<isAttached>},
    {MCSetVisibleSelector, receiveCall<setVisible>},
    {MCGetVisibleSelector, receiveCall<getVisible>},
    {MCPositionControllerSelector, receiveCall<position>},
    {MCSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MCGetControllerBoundsRectSelector, receiveWhole<getBounds>},
    {MCSetControllerBoundsRectSelector, receiveWhole<setBounds>},
    {MCSetControllerPortSelector, receiveCall<setPort>},
    {MCGetControllerPortSelector, receiveCall<getPort>},
    {MCSetClipSelector, receiveCall<setClip>},
    {MCSetControllerNeedsDisplayCallbackSelector, receiveCall<setNeedsDisplay>},
    {MCSetViewTranslationCallbackSelector, receiveCall<setTranslation>},
    {MCDrawControllerWithPVContextSelector, receiveCall<drawWithContext>},
    {MCHandleEventSelector, receiveCall<handleEvent>},
    {MCDrawSelector, receiveCall<draw>},
    {MCActivateSelector, receiveCall<activate>},
    {MCClickSelector, receiveCall<click>},
    {MCKeySelector, receiveCall<key>},
    {MCIsPlayerEventSelector, receiveCall<isPlayerEvent>},
};

const ComponentRegistration registrations[] = {
    {{'play', 0x00737464, 'vlmr', componentIsThreadSafe, 0}, 1, "Movie Controller", operations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}

// The standard movie controller. It holds a movie, puts it into its place and plays it, with a bar under it.
#include <algorithm>

#include "bar.h"
#include "host/components.h"
#include "host/events.h"
#include "host/grevel/geometry.h"
#include "host/kept.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controllers.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_pictures.h"
#include "kinemo/movie_regions.h"

namespace {

struct Controller : KeptRecord {
  CGrafPtr portInUse() const { return port ? port : IsValidWindow(window) ? GetWindowPort(window) : nullptr; }
  // The bar hangs on the movie, as wide as that is, while the controller is seen. A movie without pictures
  // leaves it the whole width.
  void placeBar() {
    Rect box{};
    if (player.movie()) GetMovieBox(player.movie(), &box);
    if (EmptyRect(&box)) box = {place.top, place.left, place.top, place.right};
    box = {box.bottom, box.left, static_cast<std::int16_t>(box.bottom + Bar::height), box.right};
    bar.setPlace(player.movie() && isVisible && isAttached ? box : Rect{});
  }

  Player player;
  Bar bar{player};
  WindowRef window = nullptr;  // may be gone
  CGrafPtr port = nullptr;     // NULL: the window's
  Rect place{};                // that it was given
  bool isAttached = true, isVisible = true;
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

std::int32_t doAction(Controller* controller, std::int16_t action, Word parameter) {
  const Kept hold(controller);
  return controller->player.act(static_cast<ControllerAction>(action), parameter);
}
OSErr idle(Controller* controller) {
  const Kept hold(controller);
  controller->player.act(controllerIdle, nullptr);
  controller->bar.follow(controller->portInUse());
  return noErr;
}
OSErr getInfo(Controller* controller, std::uint32_t* flags) {
  *flags = controller->player.info();
  return noErr;
}
OSErr movieChanged(Controller* controller, Movie) {
  controller->placeBar();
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
OSErr undo(Controller* controller) {
  const Kept hold(controller);
  return controller->player.undo();
}

OSErr setAttached(Controller* controller, bool isAttached) {
  controller->isAttached = isAttached;
  return noErr;
}
bool isAttached(Controller* controller) { return controller->isAttached; }
OSErr setVisible(Controller* controller, bool isVisible) {
  controller->isVisible = isVisible;
  const Rect before = controller->bar.place();
  controller->placeBar();
  if (IsValidWindow(controller->window))
    InvalWindowRect(controller->window, isVisible ? &controller->bar.place() : &before);
  return noErr;
}
bool getVisible(Controller* controller) { return controller->isVisible; }

// The movie keeps its size. Where there is room it stands in the middle, unless the top left corner is
// wanted.
OSErr position(Controller* controller, const Rect* place, const Rect*, std::uint32_t flags) {
  Movie movie = controller->player.movie();
  if (!movie) return paramErr;
  controller->place = *place;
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
  return noErr;
}

// The movie with its bar.
OSErr getBounds(Controller* controller, Rect* bounds) {
  *bounds = {};
  if (controller->player.movie()) GetMovieBox(controller->player.movie(), bounds);
  UnionRect(bounds, &controller->bar.place(), bounds);
  return noErr;
}
OSErr setBounds(Controller* controller, const Rect* bounds) {
  Movie movie = controller->player.movie();
  if (!movie) return paramErr;
  Rect box = *bounds;
  if (controller->isVisible && controller->isAttached)
    box.bottom = static_cast<std::int16_t>(std::max<int>(box.top, box.bottom - Bar::height));
  SetMovieBox(movie, &box);
  controller->placeBar();
  return noErr;
}

OSErr setPort(Controller* controller, CGrafPtr port) {
  controller->port = port;
  return noErr;
}
CGrafPtr getPort(Controller* controller) { return controller->portInUse(); }

// ---- What the user sees and does

OSErr draw(Controller* controller, Word) {
  const Kept hold(controller);
  if (controller->player.movie()) UpdateMovie(controller->player.movie());
  controller->bar.draw(controller->portInUse());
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
  controller->bar.track(controller->portInUse(), where);
  return true;
}

bool key(Controller* controller, std::uint8_t character, Word) {
  const Kept hold(controller);
  enum : std::uint8_t { enter = 3, returnKey = 13, left = 28, right = 29, space = ' ' };
  if (!controller->player.isOn(controllerSetKeys)) return false;
  if (character == space || character == returnKey || character == enter) {
    controller->player.toggle();
  } else if (character == left || character == right) {
    controller->player.act(controllerStep, character == left ? -1 : 1);
  } else {
    return false;
  }
  controller->bar.follow(controller->portInUse());
  return true;
}

// Updates are drawn, but the program still has to end them.
bool isPlayerEvent(Controller* controller, const EventRecord* event) {
  const Kept hold(controller);
  const bool isOwn = event->message.to<WindowRef>() == controller->window;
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

// Only the movie wants to be served.
OSErr setIdleManager(Controller*, KMIdleManager manager) {
  if (manager) KMIdleManagerSetNextIdleTimeNever(manager);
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
    {MCGetControllerInfoSelector, receiveCall<getInfo>},
    {MCMovieChangedSelector, receiveCall<movieChanged>},
    {MCEnableEditingSelector, receiveCall<enableEditing>},
    {MCIsEditingEnabledSelector, receiveCall<isEditingEnabled>},
    {MCCopySelector, receiveCall<copy>},
    {MCCutSelector, receiveCall<cut>},
    {MCPasteSelector, receiveCall<paste>},
    {MCClearSelector, receiveCall<clear>},
    {MCUndoSelector, receiveCall<undo>},
    {MCSetControllerAttachedSelector, receiveCall<setAttached>},
    {MCIsControllerAttachedSelector, receiveCall<isAttached>},
    {MCSetVisibleSelector, receiveCall<setVisible>},
    {MCGetVisibleSelector, receiveCall<getVisible>},
    {MCPositionControllerSelector, receiveCall<position>},
    {MCSetIdleManagerSelector, receiveCall<setIdleManager>},
    {MCGetControllerBoundsRectSelector, receiveCall<getBounds>},
    {MCSetControllerBoundsRectSelector, receiveCall<setBounds>},
    {MCSetControllerPortSelector, receiveCall<setPort>},
    {MCGetControllerPortSelector, receiveCall<getPort>},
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

// How the controller is drawn, and what clicks, keys and events do.
#include <algorithm>

#include "controller.h"
#include "host/drop_error.h"
#include "host/event_handlers.h"
#include "host/events.h"
#include "host/grevel/cursor.h"
#include "host/plavo.h"
#include "kinemo/movie_pictures.h"

// Gives the film its turn, then brings the bar up to date and sets the next turn. The hold spans
// the whole call, since a filter or notification that hears of the action may close the controller
// while the bar is still to be used.
OSErr idle(Controller* controller) {
  const Kept hold(controller);
  const std::int32_t result = controller->player.act(controllerIdle, nullptr);
  controller->bar.follow(controller->surface());
  controller->setNextIdleTime();
  // A positive result means carried out, and 0 that nobody took the action, as without a film:
  // both give noErr. So does userCanceledErr, by which a notification merely prevented this turn.
  // Other negative results go to the caller as errors.
  return result < 0 && result != userCanceledErr ? static_cast<OSErr>(result) : OSErr{noErr};
}

OSErr draw(Controller* controller, Word) {
  const Kept hold(controller);
  // Without a film there is nothing to update, but the bar is drawn all the same.
  if (controller->player.movie()) UpdateMovie(controller->player.movie());
  controller->bar.draw(controller->surface());
  return noErr;
}

OSErr drawWithContext(Controller* controller, const PVRect*, PVContextRef context) {
  const Kept hold(controller);
  const Rect& place = controller->bar.place();
  // The bar's size, moved to the origin of the context: a place from left 10 to right 330 becomes
  // 0 to 320. The conversion then tells where that lies in the context's port, and the bar is
  // drawn from that top left corner.
  const PVRect all{
      {0, 0}, static_cast<float>(place.right - place.left), static_cast<float>(place.bottom - place.top)};
  const Rect there = PVContextConvertRectToPort(context, all);
  controller->bar.drawAt({.port = PVContextGetPort(context)}, {there.top, there.left});
  return noErr;
}

OSErr activate(Controller* controller, Word, bool isActive) {
  const Kept hold(controller);
  // Goes through the actions, so that a filter hears of it and may prevent it. That is no error
  // for the caller. The player keeps this state itself, so it works without a film.
  controller->player.act(isActive ? controllerActivate : controllerDeactivate, nullptr);
  return noErr;
}

// The point is in the port.
bool click(Controller* controller, Word, Point where, Word, Word modifiers) {
  const Kept hold(controller);
  // An empty place holds no point, so a bar without a place takes no clicks and they stay with the
  // program.
  if (!PtInRect(where, &controller->bar.place())) return false;
  controller->bar.track(controller->surface(), where, modifiers.to<std::uint32_t>() & modifierShift);
  // Tracking may have started or stopped the film, so the time of the next turn is set anew.
  controller->setNextIdleTime();
  return true;
}

static bool startsAndStops(std::uint8_t character) {
  enum : std::uint8_t { enter = 3, returnKey = 13, space = ' ' };
  return character == space || character == returnKey || character == enter;
}

// True means that the key is used up. With the keys switched off, or for a character not known
// here, the answer is false and the program may use it.
bool key(Controller* controller, std::uint8_t character, Word) {
  const Kept hold(controller);
  enum : std::uint8_t { left = 28, right = 29, up = 30, down = 31 };
  Player& player = controller->player;
  if (!player.isOn(controllerSetKeys)) return false;
  if (startsAndStops(character)) {
    player.toggle();
  } else if (character == left || character == right) {
    player.act(controllerStep, character == left ? -1 : 1);
  } else if (character == up || character == down) {
    constexpr int change = 32, full = 256;
    // Stays 0 where nobody fills it in, as without a film.
    std::int16_t volume = 0;
    player.act(controllerGetVolume, &volume);
    // A muted film is heard again as loud as it was, and one that is louder than usual stays so.
    if (volume < 0) {
      // A negative volume is a muted one: from -128, up gives 128. Down leaves it muted, yet the
      // key counts as taken.
      if (character == up) player.act(controllerSetVolume, -volume);
    } else {
      // Up from 240 gives 256, not 272, and 300 stays 300. Down from 20 gives 0, as a value below
      // that would mean muted.
      player.act(controllerSetVolume, character == up ? std::max(+volume, std::min(volume + change, full))
                                                      : std::max(volume - change, 0));
    }
  } else {
    return false;
  }
  controller->bar.follow(controller->surface());
  controller->setNextIdleTime();
  return true;
}

namespace {

// GlobalToLocal works on the current port, so the port is changed for the call and put back
// afterwards.
Point inPort(CGrafPtr port, Point global) {
  CGrafPtr before = nullptr;
  GetPort(&before);
  SetPort(port);
  GlobalToLocal(&global);
  SetPort(before);
  return global;
}

// The user holds the key: steps and the volume go on, but the film starts or stops only once.
bool repeat(Controller* controller, std::uint8_t character) {
  // Held down, such a key is still reported as taken while the keys are on, or the program would
  // get the repeats.
  if (startsAndStops(character)) return controller->player.isOn(controllerSetKeys);
  return key(controller, character, nullptr);
}

// The film takes no presses.
bool press(Controller* controller, EventRef event, std::uint32_t which) {
  Point where{};
  std::uint32_t modifiers = 0;
  if (GetEventParameter(event, mouseLocationParameter, pointType, sizeof where, &where) != noErr)
    return false;
  // Without this parameter the modifiers stay 0, and the press counts as a plain one.
  GetEventParameter(event, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
  // The translation changes both the part and the point in place. A press that is not in the bar
  // afterwards is refused. Without a translation the point is used as it came.
  if (controller->views.translate) {
    controller->views.translate(translateFromWindow, &which, &where, controller->views.translateData);
    if (which != inControllerBar) return false;
  }
  return click(controller, nullptr, where, nullptr, modifiers);
}

bool type(Controller* controller, EventRef event) {
  std::uint8_t character = 0;
  std::uint32_t modifiers = 0;
  GetEventParameter(event, keyCharacterParameter, characterType, 1, &character);
  GetEventParameter(event, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
  // Keys with Command are left to the program, whose menus use them.
  if (modifiers & modifierCommand) return false;
  return GetEventType(event) == rawKeyRepeat ? repeat(controller, character)
                                             : key(controller, character, modifiers);
}

}  // namespace

// Updates are drawn, but the program still has to end them.
bool isPlayerEvent(Controller* controller, const EventRecord* event) {
  if (!event) return false;
  const Kept hold(controller);
  // The message names a window in update and activate events only, so the other cases must not use
  // this.
  const bool isOwn = event->message.to<WindowRef>() == controller->window;
  if (event->what == eventMouseDown || event->what == eventKeyDown)
    controller->player.editKeys = event->modifiers;
  switch (event->what) {
    case eventMouseDown: {
      WindowRef hit = nullptr;
      // A press in another window, or outside the content of this one, belongs to the program.
      if (FindWindow(event->where, &hit) != inContent || hit != controller->window) return false;
      const Point where = inPort(controller->portInUse(), event->where);
      return click(controller, controller->window, where, event->when, event->modifiers);
    }
    case eventKeyDown:
    case eventAutoKey: {
      if (event->modifiers & modifierCommand) return false;
      // The character is the lowest byte of the message; the cast drops what lies above it.
      const auto character = static_cast<std::uint8_t>(event->message.to<std::uint32_t>());
      return event->what == eventAutoKey ? repeat(controller, character)
                                         : key(controller, character, event->modifiers);
    }
    case eventUpdate:
      if (isOwn) dropError("the event is answered in any case", draw(controller, nullptr));
      return false;
    case eventActivate:
      if (isOwn) activate(controller, nullptr, event->modifiers & modifierActive);
      return false;
    default:
      // Any other event, such as an empty one, gives the film a turn but stays with the program.
      idle(controller);
      return false;
  }
}

// An event for a view, `which` of a press being a ControllerView: presses in the bar, and keys.
OSErr handleEvent(Controller* controller, OSType kind, EventRef event, std::uint32_t which) {
  if (kind != eventRefType || !event) return paramErr;
  const Kept hold(controller);
  const EventType what = GetEventType(event);
  const bool isTaken = what == mouseDown                            ? press(controller, event, which)
                       : what == rawKeyDown || what == rawKeyRepeat ? type(controller, event)
                                                                    : false;
  return isTaken ? OSErr{noErr} : eventNotHandledErr;
}

bool adjustCursor(Controller* controller, WindowRef window, Point where, Word) {
  bool isInside = false;
  if (window != controller->window || isPointInside(controller, where, &isInside) != noErr || !isInside)
    return false;
  InitCursor();
  return true;
}

// The standard movie controller. It holds a movie, puts it into its place and plays it; it has nothing to
// draw.
#include <algorithm>
#include <new>

#include "host/components.h"
#include "host/grevel/geometry.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controllers.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_regions.h"
#include "player.h"

namespace {

struct Controller {
  Player player;
  bool isAttached = true, isVisible = true;
};

OSErr open(Word, ComponentInstance instance) {
  auto* controller = new (std::nothrow) Controller{Player(instance)};
  SetComponentInstanceStorage(instance, controller);
  return controller ? OSErr{noErr} : memFullErr;
}
OSErr close(Controller* controller, ComponentInstance) {
  delete controller;
  return noErr;
}

OSErr setMovie(Controller* controller, Movie movie, Word, Point) {
  controller->player.setMovie(movie);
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
  return controller->player.act(static_cast<ControllerAction>(action), parameter);
}
OSErr idle(Controller* controller) {
  controller->player.act(controllerIdle, nullptr);
  return noErr;
}
OSErr getInfo(Controller* controller, std::uint32_t* flags) {
  *flags = controller->player.info();
  return noErr;
}
OSErr movieChanged(Controller*, Movie) { return noErr; }  // it keeps nothing of the movie's

OSErr enableEditing(Controller* controller, bool isEnabled) {
  controller->player.canBeEdited = isEnabled;
  return noErr;
}
bool isEditingEnabled(Controller* controller) { return controller->player.canBeEdited; }
Movie copy(Controller* controller) { return controller->player.copy(); }
Movie cut(Controller* controller) { return controller->player.cut(); }
OSErr paste(Controller* controller, Movie source) { return controller->player.paste(source); }
OSErr clear(Controller* controller) { return controller->player.clear(); }
OSErr undo(Controller* controller) { return controller->player.undo(); }

OSErr setAttached(Controller* controller, bool isAttached) {
  controller->isAttached = isAttached;
  return noErr;
}
bool isAttached(Controller* controller) { return controller->isAttached; }
OSErr setVisible(Controller* controller, bool isVisible) {
  controller->isVisible = isVisible;
  return noErr;
}
bool getVisible(Controller* controller) { return controller->isVisible; }

// The movie keeps its size. Where there is room it stands in the middle, unless the top left corner is
// wanted.
OSErr position(Controller* controller, const Rect* place, const Rect*, std::uint32_t flags) {
  Movie movie = controller->player.movie();
  if (!movie) return paramErr;
  Rect box{};
  GetMovieBox(movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(place->left - box.left),
             static_cast<std::int16_t>(place->top - box.top));
  if (!(flags & movieAtTopLeft)) {
    OffsetRect(&box, static_cast<std::int16_t>(std::max(0, (place->right - box.right) / 2)),
               static_cast<std::int16_t>(std::max(0, (place->bottom - box.bottom) / 2)));
  }
  if (!EmptyRect(&box)) SetMovieBox(movie, &box);
  return noErr;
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
};

const ComponentRegistration registrations[] = {
    {{'play', 0x00737464, 'vlmr', componentIsThreadSafe, 0}, 1, "Movie Controller", operations},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}

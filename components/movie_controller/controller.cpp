// The standard movie controller. It holds a movie and puts it into its place; it has nothing to draw.
#include <algorithm>
#include <new>

#include "host/components.h"
#include "host/grevel/geometry.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controllers.h"
#include "kinemo/idle_managers.h"
#include "kinemo/movie_regions.h"

namespace {

struct Controller {
  Movie movie = nullptr;
  std::uint32_t flags = 0;
  bool isAttached = true, isVisible = true;
};

OSErr open(Word, ComponentInstance instance) {
  auto* controller = new (std::nothrow) Controller;
  SetComponentInstanceStorage(instance, controller);
  return controller ? OSErr{noErr} : memFullErr;
}
OSErr close(Controller* controller, ComponentInstance) {
  delete controller;
  return noErr;
}

OSErr setMovie(Controller* controller, Movie movie, Word, Point) {
  controller->movie = movie;
  return noErr;
}
Movie getIndMovie(Controller* controller, std::int16_t index) {
  return index == 0 ? controller->movie : nullptr;
}
OSErr removeAllMovies(Controller* controller) {
  controller->movie = nullptr;
  return noErr;
}

// 1 when the action was carried out.
std::int32_t doAction(Controller* controller, std::int16_t action, Word parameter) {
  enum : std::int16_t { changeLook = 36, setFlags = 38, getFlags = 39 };
  switch (action) {
    case changeLook:
      return 1;
    case setFlags:
      controller->flags = parameter.to<std::uint32_t>();
      return 1;
    case getFlags:
      *parameter.to<std::uint32_t*>() = controller->flags;
      return 1;
    default:
      return 0;
  }
}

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
  if (!controller->movie) return paramErr;
  Rect box{};
  GetMovieBox(controller->movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(place->left - box.left),
             static_cast<std::int16_t>(place->top - box.top));
  if (!(flags & movieAtTopLeft)) {
    OffsetRect(&box, static_cast<std::int16_t>(std::max(0, (place->right - box.right) / 2)),
               static_cast<std::int16_t>(std::max(0, (place->bottom - box.bottom) / 2)));
  }
  if (!EmptyRect(&box)) SetMovieBox(controller->movie, &box);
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

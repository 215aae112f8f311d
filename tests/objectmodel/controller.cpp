/*
 * Registers a component that plays the part of a movie's controller and lets a test look at both
 * directions of the traffic. Actions asked of it go to the log or are answered from its fields,
 * while act sends an action out to the notifications that were left with it. The component's
 * functions get no pointer to the object and reach it through one global, so only one controller
 * can be in use at a time.
 */
#include "tests/objectmodel/controller.h"

#include <algorithm>
#include <utility>

#include "host/components.h"
#include "kinemo/controllers.h"

namespace {

TestController* self;

template <typename T>
void answer(Word address, T value) {
  *address.to<T*>() = value;
}

ComponentResult getChapter(ControllerChapter* chapter) {
  // Indexes count from 1: with two chapters, 2 reads chapters[1] and 3 answers a start of -1. The
  // name is a Pascal string of a single digit, which fits chapters 1 to 9.
  chapter->start = chapter->index > self->chapters.size() ? -1 : self->chapters[chapter->index - 1];
  chapter->name[0] = 1;
  chapter->name[1] = static_cast<unsigned char>('0' + chapter->index);
  return noErr;
}

ComponentResult doAction(Word, std::int16_t action, Word parameter) {
  switch (action) {
    case controllerAddNotification:
      // Must be copied first, because the answer is written over the beginning of the same
      // parameter.
      self->notifications.push_back(*parameter.to<const ControllerNotification*>());
      answer(parameter, OSType{'noti'});
      return noErr;
    case controllerRemoveNotification: {
      const auto gone = parameter.to<const ControllerNotification*>()->procedure;
      std::erase_if(self->notifications, [&](const auto& n) { return n.procedure == gone; });
      return noErr;
    }
    case controllerGetRate:
      answer(parameter, self->rate);
      return noErr;
    case controllerGetChapter:
      return getChapter(parameter.to<ControllerChapter*>());
    case controllerPlay:
    case controllerPrerollAndPlay:
      self->rate = parameter.to<Fixed>();
      break;
    default:
      break;
  }
  self->log += std::to_string(action) + " ";
  return 1;  // more than 0 is no error
}
ComponentResult getInfo(Word, std::uint32_t* flags) {
  *flags = self->info;
  return noErr;
}
ComponentResult movieChanged(Word, Movie) {
  self->log += "changed ";
  return noErr;
}

constexpr ComponentOperation operations[] = {{MCDoActionSelector, receiveCall<doAction>},
                                             {MCGetControllerInfoSelector, receiveCall<getInfo>},
                                             {MCMovieChangedSelector, receiveCall<movieChanged>}};

}  // namespace

TestController::TestController(Movie movie)
    : component_(RegisterComponent(
          {{'play', 'test', 'test', componentIsThreadSafe, 0}, 1, "Controller", operations})),
      movie_(movie) {
  self = this;
  EXPECT_EQ(OpenAComponent(component_, &instance), noErr);
  SetMovieMovieControllerAssociationForIdleManager(movie, instance);
}

TestController::~TestController() {
  SetMovieMovieControllerAssociationForIdleManager(movie_, nullptr);
  CloseComponent(instance);
  UnregisterComponent(component_);
}

bool TestController::act(ControllerAction action, Word parameter) {
  std::uint32_t flags = 0;
  // Works on a copy, since a handler may add or remove notifications while it is called. The first
  // handler that answers true ends both rounds, so none of the later ones hears of the action.
  const auto all = notifications;
  for (const std::uint32_t when : {ControllerNotification::before, ControllerNotification::after}) {
    for (const ControllerNotification& n : all) {
      if (n.flags == when && n.procedure(instance, action, parameter, 0, &flags, n.refCon)) return true;
    }
  }
  return false;
}

std::string TestController::told() { return std::exchange(log, {}); }

/*
 * Gives movie controllers and movies their time from one event loop timer. The first controller
 * added starts the timer; serve idles the controllers, tasks the movies and asks the library when
 * to come back. In between, the library can call isDueSooner, which moves the next time forward
 * through wakeAfter.
 */
#include "ui/controller_idler.h"

#include <algorithm>
#include <utility>

#include "foundation/movie_list.h"
#include "host/errors.h"
#include "kinemo/calls/movie_controller.h"
#include "movie/next_task.h"

bool ControllerIdler::has(ComponentInstance controller) const {
  return std::ranges::find(controllers_, controller) != controllers_.end();
}

OSErr ControllerIdler::add(ComponentInstance controller) {
  return withoutExceptions([&]() -> OSErr {
    if (has(controller)) return noErr;
    // Makes room before anything is installed, so that push_back cannot throw once the timer and
    // the callback are there.
    controllers_.reserve(controllers_.size() + 1);
    if (const OSErr error = begin()) return error;
    controllers_.push_back(controller);
    // Later controllers join a timer that is already running.
    if (controllers_.size() == 1) wakeAfter(0);
    return noErr;
  });
}

void ControllerIdler::remove(ComponentInstance controller) { std::erase(controllers_, controller); }

OSErr ControllerIdler::begin() {
  OSErr error = noErr;
  if (!timer_)
    error = InstallEventLoopTimer(
        GetMainEventLoop(), 0, usualWait_ / 1000.0,
        [](EventLoopTimerRef, void* idler) { static_cast<ControllerIdler*>(idler)->serve(); }, this, &timer_);
  // Also when there is a timer: who leaves the library takes the procedures away.
  if (error == noErr) error = KMInstallNextTaskNeededSoonerCallback_priv(isDueSooner, 1000, 0, this);
  if (error != noErr) end();
  return error;
}

void ControllerIdler::end() {
  controllers_.clear();
  KMUninstallNextTaskNeededSoonerCallback_priv(isDueSooner, this);
  // The timer is null from here on, so a late wakeAfter does nothing and begin can install a new
  // one.
  if (timer_) RemoveEventLoopTimer(std::exchange(timer_, nullptr));
}

void ControllerIdler::wakeAfter(TimeValue milliseconds) {
  if (timer_) SetEventLoopTimerNextFireTime(timer_, milliseconds / 1000.0);
}
void ControllerIdler::isDueSooner(TimeValue milliseconds, std::uint32_t, Word idler) {
  idler.to<ControllerIdler*>()->wakeAfter(milliseconds);
}

void ControllerIdler::serve() {
  // What a controller does may take others away.
  for (std::size_t i = 0; i < controllers_.size(); ++i) MCIdle(controllers_[i]);
  // The library leaves all movies to this timer, also those that have no controller here.
  frequentlyTaskMovies(nullptr, nullptr);
  TimeValue wait = 0;
  // A wait of 0 would make the timer fire without a pause, so it is replaced like a failed answer.
  if (timeUntilTimerIsNeeded(&wait, 1000) != noErr || wait == 0) wait = usualWait_;
  constexpr TimeValue never = -1;
  if (controllers_.empty() && GetNumMoviesInGlobals_priv() == 0) wait = never;
  wakeAfter(wait);
}

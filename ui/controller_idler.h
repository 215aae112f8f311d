// Serves movie controllers on the main event loop whenever the library says that something is due.
#pragma once

#include <vector>

#include "host/components.h"
#include "host/errors.h"
#include "host/events.h"
#include "kinemo/types.h"

class ControllerIdler {
 public:
  // When nobody knows the next time, it comes after so many milliseconds.
  explicit constexpr ControllerIdler(TimeValue usualWait) : usualWait_(usualWait) {}

  // Nothing is changed after an error.
  [[nodiscard]] OSErr add(ComponentInstance controller);
  void remove(ComponentInstance controller);
  bool has(ComponentInstance controller) const;

  // Ends the timer and forgets all controllers.
  void end();

 private:
  [[nodiscard]] OSErr begin();
  void serve();
  void wakeAfter(TimeValue milliseconds);
  static void isDueSooner(TimeValue milliseconds, std::uint32_t flags, Word idler);

  const TimeValue usualWait_;
  EventLoopTimerRef timer_ = nullptr;
  std::vector<ComponentInstance> controllers_;
};

// What the update service keeps for the process. All of it is for the main thread.
#pragma once

#include "host/events.h"
#include "kinemo/types.h"

// Something that is done a moment after it was asked for, on the main event loop.
struct EventLoopResponse {
  EventLoopTimerProcedure procedure = nullptr;
  EventLoopTimerRef timer = nullptr;  // installed from then until the procedure runs

  // Does nothing more when it waits already.
  void arm(EventLoopTimerProcedure wanted, double delay) {
    procedure = wanted;
    if (!timer) InstallEventLoopTimer(GetMainEventLoop(), delay, 0, procedure, nullptr, &timer);
  }
  void disarm() {
    if (timer) RemoveEventLoopTimer(timer);
    timer = nullptr;
  }
};

struct UpdateState {
  KMAtomContainer missing = nullptr;  // what was reported since the last notice, see missing_list.h
  EventLoopResponse report, installRequest, deferredAction;
  bool noticeIsShown = false;
  std::uint32_t requestingApplication = 0;  // whom to tell when all is done; 0: nobody
  std::uint32_t flags = 0;
  KMAtomContainer deferredActions = nullptr;  // see deferred_actions.h
};
inline constexpr std::uint32_t userWasTold = 0x1;  // how an installation ended

UpdateState& updateState();

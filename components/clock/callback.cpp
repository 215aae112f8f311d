/*
 * Makes the callback that both clocks hand out, and chooses by its event which changes of the time
 * base it is told of.
 */
#include "callback.h"

#include <new>

ClockCallBack* newCallBack(Word, TimeBase base, std::int16_t type) {
  constexpr std::int16_t eventMask = 0xFFF;
  const std::int16_t event = type & eventMask;
  if (event < callBackAtTime || event > callBackAtExtremes) return nullptr;
  // Running out of memory thus answers NULL, like an unknown event.
  auto* callBack = new (std::nothrow) ClockCallBack;
  if (!callBack) return nullptr;
  callBack->base = base;
  callBack->event = event;
  callBack->notifyFlags = event == callBackAtRateChange ? notifyOfRateChanges
                          : event == callBackAtTimeJump
                              ? notifyOfTimeChanges
                              : notifyOfRateChanges | notifyOfTimeChanges | notifyOfStartStopChanges;
  return callBack;
}

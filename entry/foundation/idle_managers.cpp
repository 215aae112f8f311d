/*
 * Opens idle managers and sets or asks when they are next due. Calls on a manager pass through
 * enterManager, which answers paramErr for one that is gone, so that the operation never gets it.
 * Opening goes straight to enter, as there is no manager yet to check.
 */
#include "kinemo/idle_managers.h"

#include "entry/enter.h"
#include "foundation/idle_manager.h"

namespace {

// What each call does with none it does not do with one that is gone.
template <typename... Parameters, typename... Arguments>
OSErr enterManager(OSErr (*operation)(KMIdleManager, Parameters...), KMIdleManager manager,
                   Arguments... arguments) {
  // A null manager goes on, because the operation has its own answer for none. The null test comes
  // first, so isIdleManager is asked only about real values.
  if (!manager || isIdleManager(manager)) return enter(operation, manager, arguments...);
  // enter is not reached on this path, so the error is cleared here. paramErr is only returned and
  // not recorded as the movies error.
  ZeroOutMoviesError();
  return paramErr;
}

}  // namespace

KMIdleManager KMIdleManagerOpen() { return enter(KMIdleManagerOpen_priv); }
OSErr KMIdleManagerClose(KMIdleManager manager) { return enterManager(KMIdleManagerClose_priv, manager); }
OSErr KMIdleManagerSetParent(KMIdleManager manager, KMIdleManager parent) {
  // enterManager checks only its first manager, so the parent is checked here. A null parent is
  // let through to the operation.
  if (parent && !isIdleManager(parent)) {
    ZeroOutMoviesError();
    return paramErr;
  }
  return enterManager(KMIdleManagerSetParent_priv, manager, parent);
}
OSErr KMIdleManagerSetNextIdleTime(KMIdleManager manager, const TimeRecord* time) {
  return enterManager(KMIdleManagerSetNextIdleTime_priv, manager, time);
}
OSErr KMIdleManagerSetNextIdleTimeDelta(KMIdleManager manager, TimeValue fromNow, TimeScale scale) {
  return enterManager(KMIdleManagerSetNextIdleTimeDelta_priv, manager, fromNow, scale);
}
OSErr KMIdleManagerSetNextIdleTimeNow(KMIdleManager manager) {
  return enterManager(KMIdleManagerSetNextIdleTimeNow_priv, manager);
}
OSErr KMIdleManagerSetNextIdleTimeNever(KMIdleManager manager) {
  return enterManager(KMIdleManagerSetNextIdleTimeNever_priv, manager);
}
OSErr KMIdleManagerGetNextIdleTime(KMIdleManager manager, TimeRecord* time) {
  return enterManager(KMIdleManagerGetNextIdleTime_priv, manager, time);
}
OSErr KMIdleManagerNeedsAnIdle(KMIdleManager manager, bool* needsOne) {
  return enterManager(KMIdleManagerNeedsAnIdle_priv, manager, needsOne);
}

#include "kinemo/idle_managers.h"

#include "entry/enter.h"
#include "foundation/idle_manager.h"

KMIdleManager KMIdleManagerOpen() { return enter(KMIdleManagerOpen_priv); }
OSErr KMIdleManagerClose(KMIdleManager manager) { return enter(KMIdleManagerClose_priv, manager); }
OSErr KMIdleManagerSetParent(KMIdleManager manager, KMIdleManager parent) {
  return enter(KMIdleManagerSetParent_priv, manager, parent);
}
OSErr KMIdleManagerSetNextIdleTime(KMIdleManager manager, const TimeRecord* time) {
  return enter(KMIdleManagerSetNextIdleTime_priv, manager, time);
}
OSErr KMIdleManagerSetNextIdleTimeDelta(KMIdleManager manager, TimeValue fromNow, TimeScale scale) {
  return enter(KMIdleManagerSetNextIdleTimeDelta_priv, manager, fromNow, scale);
}
OSErr KMIdleManagerSetNextIdleTimeNow(KMIdleManager manager) {
  return enter(KMIdleManagerSetNextIdleTimeNow_priv, manager);
}
OSErr KMIdleManagerSetNextIdleTimeNever(KMIdleManager manager) {
  return enter(KMIdleManagerSetNextIdleTimeNever_priv, manager);
}
OSErr KMIdleManagerGetNextIdleTime(KMIdleManager manager, TimeRecord* time) {
  return enter(KMIdleManagerGetNextIdleTime_priv, manager, time);
}
OSErr KMIdleManagerNeedsAnIdle(KMIdleManager manager, bool* needsOne) {
  return enter(KMIdleManagerNeedsAnIdle_priv, manager, needsOne);
}

/*
 * Hands the public tween calls through enter to their _priv counterparts, with the arguments in
 * the same order, and returns the resulting error. No tween is looked at here, so a null one goes
 * on as it came.
 */
#include "entry/enter.h"
#include "output/tweens/tween.h"

OSErr KMNewTween(KMTween* tween, KMAtomContainer container, KMAtom tweenAtom, TimeValue duration) {
  return enter(KMNewTween_priv, tween, container, tweenAtom, duration);
}
OSErr KMDisposeTween(KMTween tween) { return enter(KMDisposeTween_priv, tween); }
OSErr KMDoTween(KMTween tween, TimeValue time, Handle result, std::int32_t* size, TweenerDataUPP dataProc,
                void* dataRef) {
  return enter(KMDoTween_priv, tween, time, result, size, dataProc, dataRef);
}
OSErr KMDoTweenPtr(KMTween tween, TimeValue time, void* result, std::int32_t room) {
  return enter(KMDoTweenPtr_priv, tween, time, result, room);
}

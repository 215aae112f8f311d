/*
 * Hands the public calls for effects through enter to their implementations, with lists and speeds
 * coming back through pointers.
 */
#include "entry/enter.h"
#include "ui/effects/effects_list.h"

OSErr KMGetEffectsListExtended(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                               std::uint32_t options, OSType majorClass, OSType minorClass,
                               KMEffectListFilterUPP filter, Word refCon) {
  return enter(KMGetEffectsListExtended_priv, list, leastSources, mostSources, options, majorClass,
               minorClass, filter, refCon);
}
// Has an implementation of its own and does not call the extended form, so what holds for classes
// and filter is not decided here.
OSErr KMGetEffectsList(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                       std::uint32_t options) {
  return enter(KMGetEffectsList_priv, list, leastSources, mostSources, options);
}
OSErr KMGetEffectSpeed(KMAtomContainer parameters, Fixed* speed) {
  return enter(KMGetEffectSpeed_priv, parameters, speed);
}

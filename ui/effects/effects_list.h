// The installed effects; the calls are described in kinemo/effects.h.
#pragma once

#include <vector>

#include "host/components.h"
#include "kinemo/effects.h"

// What an effect says of itself.
struct EffectCacheEntry {
  Component component;
  OSType type, manufacturer;
  std::int32_t version, sources;
  OSType majorClass, minorClass;
  std::uint8_t className[33];  // length byte first
};

// All effects whose descriptions are sound, in the registry's order.
[[nodiscard]] OSErr CheckAndUpdateEffectCache(std::vector<EffectCacheEntry>* effects);

[[nodiscard]] OSErr KMGetEffectsListExtended_priv(KMAtomContainer* list, std::int32_t leastSources,
                                                  std::int32_t mostSources, std::uint32_t options,
                                                  OSType majorClass, OSType minorClass,
                                                  KMEffectListFilterUPP filter, Word refCon);
[[nodiscard]] OSErr KMGetEffectsList_priv(KMAtomContainer* list, std::int32_t leastSources,
                                          std::int32_t mostSources, std::uint32_t options);
[[nodiscard]] OSErr KMGetEffectSpeed_priv(KMAtomContainer parameters, Fixed* speed);

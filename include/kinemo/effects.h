// Visual effects: transitions and filters, which are decompressors that work on the frames of other tracks.
//
// An effect describes itself in a public resource 'atms' 1, or answers the same bytes to
// ImageCodecGetParameterListHandle. Parameters are an atom container; its atom 'what' 1 holds the effect's
// type.
#pragma once

#include "kinemo/atoms.h"
#include "kinemo/callbacks.h"
#include "kinemo/errors.h"

inline constexpr std::uint32_t effectComponentFlag = 0x00040000;
// For the lists: an entry at the top that stands for no effect, and has type 0.
inline constexpr std::uint32_t effectListHasNoEffect = 0x1;

extern "C" {

// The installed effects in the order of their names; the caller disposes of the list. The k-th atoms of types
// 'name' (without a length byte), 'type', 'manu' and 'vers' describe the k-th effect. Only those are listed
// that take at least and at most so many sources, -1: any, and that are of these classes, 0: any. The filter,
// which may be NULL, gets the component, twice its number of sources, both classes and the constant, and
// answers whether the effect belongs there.
OSErr KMGetEffectsListExtended(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                               std::uint32_t options, OSType majorClass, OSType minorClass,
                               KMEffectListFilterUPP filter, Word refCon);
OSErr KMGetEffectsList(KMAtomContainer* list, std::int32_t leastSources, std::int32_t mostSources,
                       std::uint32_t options);

// How many frames the effect makes in a second with these parameters; 0 when it does not say.
OSErr KMGetEffectSpeed(KMAtomContainer parameters, Fixed* speed);

}  // extern "C"

/*
 * Reads reference atoms and speed ratings; no argument is a movie, track or media, so enter
 * refuses none of these calls.
 */
#include "kinemo/reference_movies.h"

#include "editing/reference_movies/reference_movies.h"
#include "entry/enter.h"

OSErr KMParseReferenceAtom(Handle atom, KMAtomContainer* choices) {
  return enter(KMParseReferenceAtom_priv, atom, choices);
}
OSErr KMAltGetComputerSpeed(std::uint16_t* rating) { return enter(KMAltGetComputerSpeed_priv, rating); }
OSErr KMGetConnectionSpeedFromPrefs(std::uint32_t* speed) {
  return enter(KMGetConnectionSpeedFromPrefs_priv, speed);
}

/*
 * Hands reports of missing software, deferred actions and the update check of a movie through
 * enter to their implementations. Nothing is queued or remembered here.
 */
#include "update/missing_software.h"
#include "entry/enter.h"
#include "update/deferred_actions.h"
#include "update/update_check.h"

OSErr KMReportMissingSoftware(Word target, Word description, Word message, std::uint32_t flags) {
  return enter(KMReportMissingSoftware_priv, target, description, message, flags);
}
OSErr KMGetMissingSoftwareNotificationInfo(Word reserved, std::uint32_t* pending,
                                           KMMissingSoftwareCallbackUPP procedure, Word refCon) {
  return enter(KMGetMissingSoftwareNotificationInfo_priv, reserved, pending, procedure, refCon);
}
// Locator and parameter are plain Words, each with an OSType before it; keep these pairs together,
// as the compiler may not notice a swap.
OSErr KMAddDeferredAction(std::uint32_t flags, OSType locatorKind, Word locator, OSType parameterKind,
                          Word parameter) {
  return enter(KMAddDeferredAction_priv, flags, locatorKind, locator, parameterKind, parameter);
}
void DoMovieUpdateCheck(Movie movie, std::uint32_t flags) { enter(DoMovieUpdateCheck_priv, movie, flags); }

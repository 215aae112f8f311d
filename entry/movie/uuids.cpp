/*
 * Publishes the creation, comparison, validation and copying of UUIDs, each through enter to a
 * private operation.
 */
#include "kinemo/uuids.h"

#include "entry/enter.h"
#include "entry/internal.h"
#include "movie/uuids.h"

OSErr KMCreateUUID(KMUUID* uuid) { return enter(KMCreateUUID_priv, uuid); }
bool KMEqualUUIDs(const KMUUID* a, const KMUUID* b) { return enter(KMEqualUUIDs_priv, a, b); }
bool KMIsValidUUID(const KMUUID* uuid) { return enter(KMIsValidUUID_priv, uuid); }
// The destination comes first, as in memcpy.
void KMSetUUID(KMUUID* destination, const KMUUID* source) { enter(KMSetUUID_priv, destination, source); }

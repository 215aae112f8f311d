// Unique identifiers.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// A new one. paramErr without an address to fill.
OSErr KMCreateUUID(KMUUID* uuid);
// Two NULLs are equal.
bool KMEqualUUIDs(const KMUUID* a, const KMUUID* b);

}  // extern "C"

// Unique identifiers inside the library, and the clock that they may be made from.
#pragma once

#include "kinemo/types.h"

[[nodiscard]] OSErr KMCreateUUID_priv(KMUUID* uuid);
bool KMEqualUUIDs_priv(const KMUUID* a, const KMUUID* b);
// False for NULL and for sixteen zeros.
bool KMIsValidUUID_priv(const KMUUID* uuid);
// Copies; NULL as the source gives zeros.
void KMSetUUID_priv(KMUUID* destination, const KMUUID* source);

bool UUIDsAreEqual(const KMUUID* a, const KMUUID* b);

// The 36 characters "00112233-4455-6677-8899-AABBCCDDEEFF", without a zero at the end. bufferTooSmall below
// that.
[[nodiscard]] OSErr UUIDToString(const KMUUID* uuid, char* buffer, std::uint32_t size,
                                 std::uint32_t* written);

// Seconds since 1 January 2001, in universal time. It runs evenly and follows the wall clock at most twice a
// second.
double GetCurrentAbsoluteTime();

// A new identifier from the host, or when it has none, one made of a node (6 bytes) and a time (in units of
// 100 nanoseconds since 15 October 1582). Both may be NULL: then they are found. Always answers 0.
[[nodiscard]] OSErr KMGenerateUUID(KMUUID* uuid, const std::uint8_t* node, const std::uint64_t* time);
// The second kind.
KMUUID timeBasedUUID(const std::uint8_t* node, const std::uint64_t* time);

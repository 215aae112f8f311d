// Which data references a movie may use.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/types.h"

extern "C" {

// Without a policy the one of the process decides. The status, which may be NULL, is -9472 after a refusal.
bool KMSecurityPolicyCanUseDataRef(KMSecurityPolicy policy, Handle dataRef, OSType type,
                                   std::int32_t* status);

// Every address may be NULL.
OSErr KMSecurityPolicyGetPropertyInfo(KMSecurityPolicy policy, OSType propertyClass, OSType property,
                                      OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMSecurityPolicySetProperty(KMSecurityPolicy policy, OSType propertyClass, OSType property,
                                  std::uint32_t size, const void* value);
// NULL is ignored by both.
KMSecurityPolicy KMSecurityPolicyRetain(KMSecurityPolicy policy);
void KMSecurityPolicyRelease(KMSecurityPolicy policy);
// NULL when there is nothing to copy or no memory.
KMSecurityPolicy KMSecurityPolicyCreateCopy(MRAllocatorRef allocator, KMSecurityPolicy policy, OSErr* error);

}  // extern "C"

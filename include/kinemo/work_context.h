// Work contexts: small values that travel with a movie through its creation, import and property calls.
//
// A value is named by a property class and identifier, and has 0 to 4 bytes or the size of an address. What
// is larger is stored as a reference, with a procedure that lets go of it when the value is replaced or the
// context ends. One context is for one thread at a time.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

struct KMWorkContextReleaseInfo {
  KMWorkContextDataReleaseUPP release;  // (value, reference constant)
  Word refCon;
};

extern "C" {

OSErr KMWorkContextCreate(MRAllocatorRef allocator, KMWorkContext* context);
KMWorkContext KMWorkContextRetain(KMWorkContext context);
void KMWorkContextRelease(KMWorkContext context);
MRTypeID KMWorkContextGetTypeID();

// `value` is the address of the value's bytes; the old value under the same name is let go.
// workContextMismatch for another size.
OSErr KMWorkContextSetValue(KMWorkContext context, OSType propertyClass, OSType property, std::uint32_t size,
                            const void* value, const KMWorkContextReleaseInfo* release);
// A reference that is read stays the context's. noSuchProperty without such a value, bufferTooSmall when the
// buffer is too small.
OSErr KMWorkContextGetValue(KMWorkContext context, OSType propertyClass, OSType property, std::uint32_t size,
                            void* value, std::uint32_t* sizeUsed);
bool KMWorkContextHasValue(KMWorkContext context, OSType propertyClass, OSType property, std::uint32_t* size);

// For core objects, handles and heap blocks.
const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForMRType();
const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForHandle();
const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForKMCalloc();
void KMWorkContextReleaseProcForMRType(Word value, Word refCon);
void KMWorkContextReleaseProcForHandle(Word value, Word refCon);
void KMWorkContextReleaseProcForKMCalloc(Word value, Word refCon);

// The one property, 'kmim'/'uuid': the identifier that a context shares with its movie's time base.
OSErr KMWorkContextGetPropertyInfo(KMWorkContext context, OSType propertyClass, OSType property, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags);
OSErr KMWorkContextGetProperty(KMWorkContext context, OSType propertyClass, OSType property,
                               std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMWorkContextSetProperty(KMWorkContext context, OSType propertyClass, OSType property,
                               std::uint32_t size, const void* value);
// The context that was made last among those with this identifier, retained. workContextMismatch when there
// is none.
OSErr KMWorkContextCopyForMediaContextID(const KMUUID* identifier, KMWorkContext* context);

}  // extern "C"

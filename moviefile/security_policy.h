// Which data references a movie may use. A movie has a policy of its own, and the process may have one that
// counts for all of them. Whoever reads a stored movie asks whyNotUsed before anything that it names is opened.
//
// What decides is where the movie comes from and where the data is: in memory, on this machine or elsewhere.
// Properties, of class 'fbi ' and readable and writable:
//
//   'zone'  bits: 1 no local data, 2 no remote data, 4 nothing that is not where the movie is
//   'site'  a URL only leads to the site that the movie's own URL names: protocol, host and port
//   'rtla'  a movie from elsewhere does not use local files
//   'ltor'  a local movie does not use remote data
//   'ltol'  a local movie uses no file but its own
//   'self'  kept for whoever asks
//
// The property 'kmim'/'uuid' is the movie's identifier; once it is set the others stay as they are.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "host/mirel/object.h"
#include "kinemo/error_numbers.h"
#include "kinemo/types.h"

struct PublicMovieReadState;

extern "C" {

MRTypeID KMSecurityPolicyGetTypeID();
// Allows everything.
[[nodiscard]] OSErr KMSecurityPolicyCreate(MRAllocatorRef allocator, KMSecurityPolicy* policy);
// NULL when there is nothing to copy or no memory. `error` may be NULL.
KMSecurityPolicy KMSecurityPolicyCreateCopy(MRAllocatorRef allocator, KMSecurityPolicy policy, OSErr* error);
// NULL is ignored by both.
KMSecurityPolicy KMSecurityPolicyRetain(KMSecurityPolicy policy);
void KMSecurityPolicyRelease(KMSecurityPolicy policy);

// The addresses of answers may be NULL, that of a value not.
[[nodiscard]] OSErr KMSecurityPolicyGetPropertyInfo(KMSecurityPolicy policy, OSType propertyClass,
                                                    OSType property, OSType* type, std::uint32_t* size,
                                                    std::uint32_t* flags);
[[nodiscard]] OSErr KMSecurityPolicyGetProperty(KMSecurityPolicy policy, OSType propertyClass,
                                                OSType property, std::uint32_t size, void* value,
                                                std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMSecurityPolicySetProperty(KMSecurityPolicy policy, OSType propertyClass,
                                                OSType property, std::uint32_t size, const void* value);

// The movie's own policy, which stays the movie's. `error` may be NULL.
KMSecurityPolicy KMGetMovieSecurityPolicy(Movie movie, OSErr* error);

// Whether the policy's movie may use the data. Without a policy only the one of the process decides. The
// status, which may be NULL, is refusedByPolicy after a refusal. The second form names where the request
// comes from.
bool KMSecurityPolicyCanUseDataRef(KMSecurityPolicy policy, Handle dataRef, OSType type,
                                   std::int32_t* status);
bool KMSecurityPolicyCanUseDataRefWithParentDataRef(KMSecurityPolicy policy, Handle parent, OSType parentType,
                                                    Handle dataRef, OSType type, std::int32_t* status);
bool KMSecurityPolicyCanUseFile(KMSecurityPolicy policy, const FSSpec* file, std::int32_t* status);

}  // extern "C"

// Why the stored movie that is being read cannot have what it names, be it data or another movie: refusedByPolicy, or
// unresolvedDataRef for a file of this machine, of which a movie from a server knows nothing. noErr when it can.
[[nodiscard]] OSErr whyNotUsed(const PublicMovieReadState& reading, Handle dataRef, OSType type);

// Tells a data handler what it has to know of the rules before it gets its data reference.
void tellRules(KMSecurityPolicy policy, ComponentInstance dataHandler);

// The rules for a movie that a client opens: those that he gives, which then decide alone, also about movies from
// servers; or else those of the movie that gets the content, which may be NULL. His own object stays as it is, and
// serves for any number of movies. NULL when memory is short.
KMSecurityPolicy newMoviePolicy(KMSecurityPolicy given, Movie inPlaceOf);

// The names under which scripts reach objects.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// The movie's own object, which is made when it has none.
OSErr KMGetMovieObjectToken(std::uint32_t* token, Movie movie);

// Makes an object below another one. Messages to it go to the procedure. The registration is what the object
// is disposed of with.
OSErr KMAllocateObjectToken(std::uint32_t* token, KMObjectToken* registration, std::uint32_t parent,
                            std::uint32_t reserved, KMMessageDispatchUPP dispatch, Word refCon);
OSErr KMDisposeObjectToken(KMObjectToken registration);

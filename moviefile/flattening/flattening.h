// Flattening inside the library. The calls that clients have too are described in kinemo/flattening.h.
#pragma once

#include "kinemo/flattening.h"

// Takes the target as a file specification, which it cannot change through this pointer.
Movie FlattenMovieData_priv(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                            std::int16_t script, std::uint32_t creationFlags);
// The same parameters, but the target is a data reference together with its type.
Movie FlattenMovieDataToDataRef_priv(Movie movie, std::uint32_t flags, Handle dataRef, OSType dataRefType,
                                     OSType creator, std::int16_t script, std::uint32_t creationFlags);
// Gives back no movie; `id` is the one pointer here through which it could answer.
void FlattenMovie_priv(Movie movie, std::uint32_t flags, const FSSpec* file, OSType creator,
                       std::int16_t script, std::uint32_t creationFlags, std::int16_t* id,
                       ConstStr255Param name);
// Hands its error back directly. FlattenSettings, which takes such a procedure and refCon, reads a
// null procedure as usual settings.
[[nodiscard]] OSErr FlattenMovieDataWithProc_priv(Movie movie, Handle dataRef, OSType dataRefType,
                                                  KMFlattenCallBackUPP procedure, Word refCon);

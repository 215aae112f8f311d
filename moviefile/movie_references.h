// Where a movie belongs, and the atom 'ftyp' of its file. The calls that clients have too are described in
// kinemo/movie_files.h and kinemo/opening.h.
#pragma once

#include "kinemo/types.h"

[[nodiscard]] OSErr SetMovieDefaultDataRef_priv(Movie movie, Handle dataRef, OSType type);
[[nodiscard]] OSErr GetMovieDefaultDataRef_priv(Movie movie, Handle* dataRef, OSType* type);
[[nodiscard]] OSErr SetMovieAnchorDataRef_priv(Movie movie, Handle dataRef, OSType type);
[[nodiscard]] OSErr GetMovieAnchorDataRef_priv(Movie movie, Handle* dataRef, OSType* type,
                                               std::uint32_t* flags);

[[nodiscard]] OSErr KMGetMovieFileTypePublicHandle_priv(Movie movie, Handle* atom);
[[nodiscard]] OSErr KMSetMovieFileTypePublicHandle_priv(Movie movie, Handle atom);
[[nodiscard]] OSErr KMIsMovieFileTypeInfoEnabled_priv(Movie movie, bool* enabled);
[[nodiscard]] OSErr KMEnableMovieFileTypeInfo_priv(Movie movie, bool enabled);

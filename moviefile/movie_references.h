// Where a movie belongs, and the atom 'ftyp' of its file. The calls that clients have too are described in
// kinemo/movie_files.h and kinemo/opening.h.
#pragma once

#include "kinemo/types.h"

OSErr SetMovieDefaultDataRef_priv(Movie movie, Handle dataRef, OSType type);
OSErr GetMovieDefaultDataRef_priv(Movie movie, Handle* dataRef, OSType* type);
OSErr SetMovieAnchorDataRef_priv(Movie movie, Handle dataRef, OSType type);
OSErr GetMovieAnchorDataRef_priv(Movie movie, Handle* dataRef, OSType* type, std::uint32_t* flags);

OSErr KMGetMovieFileTypePublicHandle_priv(Movie movie, Handle* atom);
OSErr KMSetMovieFileTypePublicHandle_priv(Movie movie, Handle atom);
OSErr KMIsMovieFileTypeInfoEnabled_priv(Movie movie, bool* enabled);
OSErr KMEnableMovieFileTypeInfo_priv(Movie movie, bool enabled);

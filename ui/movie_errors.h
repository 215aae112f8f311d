// Lists of errors; described in kinemo/movie_errors.h.
#pragma once

#include "kinemo/movie_errors.h"

KMAtomContainer KMGetMovieErrorList_priv(Movie movie);
OSErr KMClearMovieErrorList_priv(Movie movie);
OSErr KMAddMovieError_priv(Movie movie, Component component, std::int32_t number,
                           const ErrorReplacements* replacements);
OSErr KMAddMovieErrorWithFlags_priv(Movie movie, Component component, std::int32_t number,
                                    const ErrorReplacements* replacements, std::uint32_t flags);
std::int32_t KMCountMovieErrorsOfType_priv(Movie movie, std::int32_t kind);

// Lists of errors; described in kinemo/movie_errors.h.
#pragma once

#include <optional>
#include <string>

#include "kinemo/movie_errors.h"

struct ErrorText {
  std::int32_t kind;
  std::string message, details;  // of at most 255 characters
};
// The component's own text, or else the library's; then the component becomes NULL.
std::optional<ErrorText> findErrorText(Component* component, std::int32_t number,
                                       const ErrorReplacements* replacements);

// Adds a text of one's own to a list.
[[nodiscard]] OSErr addErrorText(KMAtomContainer list, MovieErrorKind kind, ConstStr255Param message);

KMAtomContainer KMGetMovieErrorList_priv(Movie movie);
[[nodiscard]] OSErr KMClearMovieErrorList_priv(Movie movie);
[[nodiscard]] OSErr KMAddMovieError_priv(Movie movie, Component component, std::int32_t number,
                                         const ErrorReplacements* replacements);
[[nodiscard]] OSErr KMAddMovieErrorWithFlags_priv(Movie movie, Component component, std::int32_t number,
                                                  const ErrorReplacements* replacements, std::uint32_t flags);
std::int32_t KMCountMovieErrorsOfType_priv(Movie movie, std::int32_t kind);

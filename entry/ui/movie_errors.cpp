/*
 * Hands two groups of calls through enter to their implementations: those for the list of errors
 * that belongs to a movie, and those that hold back questions to the user. No state of either is
 * kept here.
 */
#include "ui/movie_errors.h"

#include "entry/enter.h"
#include "ui/interaction.h"

// Returns the container itself, so there is no error code beside it.
KMAtomContainer KMGetMovieErrorList(Movie movie) { return enter(KMGetMovieErrorList_priv, movie); }
OSErr KMClearMovieErrorList(Movie movie) { return enter(KMClearMovieErrorList_priv, movie); }
OSErr KMAddMovieError(Movie movie, Component component, std::int32_t number,
                      const ErrorReplacements* replacements) {
  return enter(KMAddMovieError_priv, movie, component, number, replacements);
}
OSErr KMAddMovieErrorWithFlags(Movie movie, Component component, std::int32_t number,
                               const ErrorReplacements* replacements, std::uint32_t flags) {
  return enter(KMAddMovieErrorWithFlags_priv, movie, component, number, replacements, flags);
}
std::int32_t KMCountMovieErrorsOfType(Movie movie, std::int32_t kind) {
  return enter(KMCountMovieErrorsOfType_priv, movie, kind);
}

// Keep the result: KMEndUserInteractionSuppression wants such a number as before, and nothing here
// remembers it for the caller.
std::int32_t KMBeginUserInteractionSuppression() { return enter(KMBeginUserInteractionSuppression_priv); }
void KMEndUserInteractionSuppression(std::int32_t before) {
  enter(KMEndUserInteractionSuppression_priv, before);
}
bool KMIsUserInteractionAllowed() { return enter(KMIsUserInteractionAllowed_priv); }
bool KMIsUserInteractionAllowed2() { return enter(KMIsUserInteractionAllowed2_priv); }

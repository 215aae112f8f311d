#include "editing/editing.h"

#include "editing/progress.h"
#include "editing/reference_movies.h"

OSErr AddMovieSelection_priv(Movie, Movie) { return 0; }
OSErr NewMovieFromScrapPriv(Movie*, std::uint32_t, const MovieCreationOptions*) { return -102; }
void tossMovieEditCache_priv(Movie) {}
void PrivateUpdateMovieAlternates_priv(Movie) {}
void SelectMovieAlternates_priv(Movie) {}
void KMBandwidthTestDispose(BandwidthTest*) {}

// No movie is chosen, so the one that lists them is read as it is.
OSErr kmParseReferenceAtom(Handle, MovieChoiceList* list) {
  *list = nullptr;
  return 0;
}
void kmDisposeMovieChoiceList(MovieChoiceList) {}
OSErr kmGetReferenceDesiredSpeed(const PublicMovieReadState*, MovieChoiceList, std::uint32_t*) { return 0; }
OSErr kmSortReferenceMoviesWithSpeed(MovieChoiceList, std::uint32_t, KMAtomContainer* choices) {
  return KMNewAtomContainer_priv(choices);
}
OSErr KMBandwidthTestPreMovieCreate(const PublicMovieReadState*, Movie, MovieChoiceList, Handle*) {
  return paramErr;
}
OSErr KMBandwidthTestPostMovieCreate(Movie, Movie) { return 0; }

void GetMovieProgressProc_priv(Movie, MovieProgressProc* procedure, Word*) { *procedure = nullptr; }
OSErr InitProgressProc_priv(Movie, ProgressOperation, std::int64_t*) { return 0; }
void CloseProgressProc_priv(Movie) {}

#include "editing/editing.h"

#include "editing/reference_movies.h"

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

/*
 * Public calls for alternate tracks and the movie's language, handed through enter to their _priv
 * counterparts. Apart from GetTrackAlternate they return nothing, so a failure does not show in a
 * result.
 */
#include "kinemo/alternates.h"

#include "editing/alternates.h"
#include "entry/enter.h"

Track GetTrackAlternate(Track track) { return enter(GetTrackAlternate_priv, track); }
void SetTrackAlternate(Track track, Track alternate) { enter(SetTrackAlternate_priv, track, alternate); }
void SelectMovieAlternates(Movie movie) { enter(SelectMovieAlternates_priv, movie); }
void SetAutoTrackAlternatesEnabled(Movie movie, bool enable) {
  enter(SetAutoTrackAlternatesEnabled_priv, movie, enable);
}
void SetMovieLanguage(Movie movie, std::int32_t language) { enter(SetMovieLanguage_priv, movie, language); }

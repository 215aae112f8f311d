// Finding text in the text tracks of a movie.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

enum TextSearchFlags : std::uint32_t {
  searchTextBackward = 0x4,
  searchTextWraps = 0x8,  // a start behind the movie's end means its other end
  searchTextDontGoToFound = 0x10000,
  searchTextDontHilite = 0x20000,
  searchTextOneTrackOnly = 0x40000,
  searchTextEnabledTracksOnly = 0x80000,
};

inline constexpr OSErr textNotFound = -2062;

extern "C" {

// Searches from a time on, in one text track after the other, and moves the movie to what it finds and
// highlights it. The text is in the encoding of the language of the track that is searched.
//
// Each of the three addresses may be NULL. They say where to begin: the track, the movie time (below 0: now),
// and the character in the text that is shown then (below 0: not in that text, but in those behind it). They
// receive where the text was found. To go on, hand that back; forward, add 1 to the character first, or the
// same is found again. Texts come in the order in which they appear, and of those that appear at once the
// first track comes first. -1 when there is no text track, or when the time lies behind the movie.
OSErr MovieSearchText(Movie movie, const void* text, Size size, std::uint32_t flags, Track* track,
                      TimeValue* time, std::int32_t* offset);

}  // extern "C"

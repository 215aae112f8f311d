/*
 * Publishes the search for text in a movie, passing the text with its explicit size and the three
 * result pointers through enter.
 */
#include "kinemo/text_search.h"
#include "entry/enter.h"
#include "movie/text_search.h"

OSErr MovieSearchText(Movie movie, const void* text, Size size, std::uint32_t flags, Track* track,
                      TimeValue* time, std::int32_t* offset) {
  return enter(MovieSearchText_priv, movie, text, size, flags, track, time, offset);
}

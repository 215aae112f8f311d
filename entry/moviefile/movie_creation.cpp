/*
 * Passes two counted property arrays, input and output, through enter to
 * NewMovieFromProperties_priv, with the movie as a result.
 */
#include "kinemo/movie_creation.h"
#include "entry/enter.h"
#include "moviefile/open/from_properties.h"

OSErr NewMovieFromProperties(std::uint32_t inputCount, KMNewMovieProperty* input, std::uint32_t outputCount,
                             KMNewMovieProperty* output, Movie* movie) {
  return enter(NewMovieFromProperties_priv, inputCount, input, outputCount, output, movie);
}

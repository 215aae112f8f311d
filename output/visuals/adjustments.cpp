// The adjustments of a movie's colours as calls of their own.
#include "host/errors.h"
#include "kinemo/movie_visuals.h"
#include "movie/movie_properties.h"

namespace {

// Reads and writes a movie's brightness, contrast, saturation and hue as float properties of the
// 'visu' class. The public calls only choose the property, and the getters its neutral value; set
// and get check the arguments and hand over to the movie's property calls. The unnamed last
// parameter of the public calls is ignored.
OSErr set(Movie movie, OSType property, float value) {
  return movie ? KMSetMovieProperty_priv(movie, 'visu', property, sizeof value, &value) : OSErr{paramErr};
}

OSErr get(Movie movie, OSType property, float neutral, float* value) {
  // Checked before the neutral value is written, so this error leaves *value untouched.
  if (!movie || !value) return paramErr;
  *value = neutral;
  return KMGetMovieProperty_priv(movie, 'visu', property, sizeof *value, value, nullptr);
}

}  // namespace

OSErr SetMovieVisualBrightness(Movie movie, float value, std::uint32_t) { return set(movie, 'vbrt', value); }
OSErr SetMovieVisualContrast(Movie movie, float value, std::uint32_t) { return set(movie, 'vcon', value); }
OSErr SetMovieVisualSaturation(Movie movie, float value, std::uint32_t) { return set(movie, 'vsat', value); }
OSErr SetMovieVisualHue(Movie movie, float value, std::uint32_t) { return set(movie, 'vhue', value); }

OSErr GetMovieVisualBrightness(Movie movie, float* value, std::uint32_t) {
  return get(movie, 'vbrt', 0, value);
}
OSErr GetMovieVisualContrast(Movie movie, float* value, std::uint32_t) {
  // Neutral is 1 for contrast and saturation but 0 for hue and brightness, as in the defaults of
  // ColorAdjustments.
  return get(movie, 'vcon', 1, value);
}
OSErr GetMovieVisualSaturation(Movie movie, float* value, std::uint32_t) {
  return get(movie, 'vsat', 1, value);
}
OSErr GetMovieVisualHue(Movie movie, float* value, std::uint32_t) { return get(movie, 'vhue', 0, value); }

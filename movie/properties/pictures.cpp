// How the movie's pictures are shown.
#include "movie/apertures.h"
#include "movie/properties/table.h"
#include "output/visual_context.h"

namespace {

OSErr getAperture(const PropertyRead& read) { return read.answer(GetMovieApertureMode(read.movie)); }
OSErr setAperture(const PropertyWrite& write) {
  return SetMovieApertureMode(write.movie, write.as<OSType>());
}
OSErr getHasApertures(const PropertyRead& read) {
  return read.answer(doesAnyTrackHaveApertureModeDimensions(read.movie));
}

OSErr informOfContext(Movie movie, OSType property, PropertyInfo* info) {
  return movieVisualContextGetPropertyInfo(movie, 'visu', property, &info->type, &info->size, &info->flags);
}
OSErr getFromContext(const PropertyRead& read) {
  return movieVisualContextGetProperty(read.movie, 'visu', read.property, read.size, read.value,
                                       read.sizeUsed);
}
OSErr setInContext(const PropertyWrite& write) {
  return movieVisualContextSetProperty(write.movie, 'visu', write.property, write.size, write.value);
}

// clang-format off
constexpr MovieProperty rows[] = {
    {'visu', 'apmd', {'code', 4, readWrite | propertyNotifies}, getAperture, setAperture, true},
    {'visu', 'hamd', {'bool', 1, readOnly}, getHasApertures, nullptr},
    {'visu', 0, {}, getFromContext, setInContext, true, false, informOfContext},
};
// clang-format on

}  // namespace

std::span<const MovieProperty> pictureProperties() { return rows; }

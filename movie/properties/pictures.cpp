// How the movie's pictures are shown.
#include "movie/apertures.h"
#include "movie/properties/table.h"
#include "output/visual_context.h"

namespace {

OSErr getAperture(const PropertyRead& read) { return read.answer(GetMovieApertureMode(read.owner)); }
OSErr setAperture(const PropertyWrite& write) {
  // The mode is handed on unchecked, and whatever error SetMovieApertureMode returns becomes the
  // result of the write.
  return SetMovieApertureMode(write.owner, write.as<OSType>());
}
OSErr getHasApertures(const PropertyRead& read) {
  return read.answer(doesAnyTrackHaveApertureModeDimensions(read.owner));
}

// The row that uses this has property 0 and an empty description, so type, size and flags have to
// come from the visual context for the property actually asked about.
OSErr informOfVisualContext(Movie movie, OSType property, PropertyInfo* info) {
  return movieVisualContextGetPropertyInfo(movie, 'visu', property, &info->type, &info->size, &info->flags);
}
OSErr getFromContext(const PropertyRead& read) {
  // The caller's buffer, size and sizeUsed go through as they came, because the length of the
  // value is known to the context and not to the table.
  return movieVisualContextGetProperty(read.owner, 'visu', read.property, read.size, read.value,
                                       read.sizeUsed);
}
OSErr setInContext(const PropertyWrite& write) {
  return movieVisualContextSetProperty(write.owner, 'visu', write.property, write.size, write.value);
}

// clang-format off
constexpr MovieRow pictureRows[] = {
    {'visu', 'apmd', {'code', 4, readWrite | propertyNotifies}, getAperture, setAperture, true},
    {'visu', 'hamd', {'bool', 1, readOnly}, getHasApertures, nullptr},
    {'visu', 0, {}, getFromContext, setInContext, true, false, informOfVisualContext},
};
// clang-format on

}  // namespace

std::span<const MovieRow> pictureProperties() { return pictureRows; }

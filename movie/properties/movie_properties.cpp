/*
 * Finds the row that belongs to a movie property and lets it describe, read or write the value.
 * The three calls check the movie first, then search the settings and after them five tables; the
 * functions in the row do the work. A write also brings along the step that notifies the movie's
 * listeners.
 */
#include "movie/movie_properties.h"

#include "movie/properties/table.h"
#include "movie/settings.h"
#include "movie/valid.h"
#include "ui/interaction.h"

namespace {

const MovieRow* find(Movie movie, OSType propertyClass, OSType property) {
  // A setting goes before a table row with the same class and property and would hide it.
  if (const MovieRow* const row = findSetting(movie, propertyClass, property)) return row;
  return findProperty<Movie>(
      {ownProperties(), keptProperties(), performanceProperties(), pictureProperties(), soundProperties()},
      propertyClass, property);
}

}  // namespace

OSErr KMGetMoviePropertyInfo_priv(Movie movie, OSType propertyClass, OSType property, OSType* type,
                                  std::uint32_t* size, std::uint32_t* flags) {
  if (!isMovie(movie)) return invalidMovie;
  return getPropertyInfo(find(movie, propertyClass, property), movie, property, type, size, flags);
}

OSErr KMGetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                              void* value, std::uint32_t* sizeUsed) {
  if (!isMovie(movie)) return invalidMovie;
  // Stays in place until the row's function has returned.
  const UserIsLeftAlone alone(movie);
  const PropertyRead read{movie, propertyClass, property, size, value, sizeUsed};
  return getProperty(find(movie, propertyClass, property), read);
}

OSErr KMSetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value) {
  if (!isMovie(movie)) return invalidMovie;
  const UserIsLeftAlone alone(movie);
  const PropertyWrite write{movie, propertyClass, property, size, value};
  // The shared property code is handed this step, so it need not know how a movie reaches its
  // listeners.
  return setProperty(find(movie, propertyClass, property), write, [](Movie owner, OSType ofClass, OSType id) {
    notifyMovieListeners(owner, ofClass, id);
  });
}

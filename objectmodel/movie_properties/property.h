// The properties of movies that their objects answer themselves, by identifier; the class does not matter.
#pragma once

#include <span>
#include <type_traits>

#include "objectmodel/movies/movie_object.h"

struct MovieProperty {
  OSType id;
  // NULL: somebody else may know it.
  OSErr (*get)(KMOMovieObject& object, OSType id, ComponentMessage message);
  OSErr (*set)(KMOMovieObject& object, OSType id, ComponentMessage message);
};

[[nodiscard]] inline OSErr isReadOnly(KMOMovieObject&, OSType, ComponentMessage) {
  return propertyIsReadOnly;
}

// Reads the new value of a property and hands it on, to something that may answer an error.
template <typename T, typename Store>
[[nodiscard]] OSErr change(ComponentMessage message, OSType type, Store store) {
  T value{};
  const OSErr error = getParameter(message, 'data', type, &value);
  if (error != noErr) return error;
  if constexpr (std::is_same_v<decltype(store(value)), OSErr>) {
    return store(value);
  } else {
    store(value);
    return noErr;
  }
}

extern const std::span<const MovieProperty> playingProperties, stateProperties, contentProperties,
    timeProperties, placeProperties, soundProperties, identityProperties, panoramaProperties;

/*
 * Publishes the properties of a movie and their listeners through enter. A property is identified
 * by movie, class and code, and its value crosses as untyped bytes with a size. Asking for the
 * info first gives the type and size with which to read or write it.
 */
#include "movie/movie_properties.h"

#include "entry/enter.h"

OSErr KMGetMoviePropertyInfo(Movie movie, OSType propertyClass, OSType property, OSType* type,
                             std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMGetMoviePropertyInfo_priv, movie, propertyClass, property, type, size, flags);
}
OSErr KMGetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                         std::uint32_t* sizeUsed) {
  return enter(KMGetMovieProperty_priv, movie, propertyClass, property, size, value, sizeUsed);
}
// The value is const and goes in by pointer with its size, so the caller has to supply bytes in
// the layout that the property's type calls for.
OSErr KMSetMovieProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                         const void* value) {
  return enter(KMSetMovieProperty_priv, movie, propertyClass, property, size, value);
}
OSErr KMAddMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                 KMMoviePropertyListenerUPP listener, Word refCon) {
  return enter(KMAddMoviePropertyListener_priv, movie, propertyClass, property, listener, refCon);
}
// A listener registered with several refCons is named here by both together, so the refCon given
// when adding has to be passed again.
OSErr KMRemoveMoviePropertyListener(Movie movie, OSType propertyClass, OSType property,
                                    KMMoviePropertyListenerUPP listener, Word refCon) {
  return enter(KMRemoveMoviePropertyListener_priv, movie, propertyClass, property, listener, refCon);
}

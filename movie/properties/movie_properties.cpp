#include "movie/movie_properties.h"

#include "movie/properties/table.h"
#include "movie/valid.h"

namespace {

const MovieProperty* find(OSType propertyClass, OSType property) {
  for (const auto& table :
       {ownProperties(), keptProperties(), performanceProperties(), pictureProperties(), soundProperties()}) {
    for (const MovieProperty& row : table) {
      if (row.propertyClass == propertyClass && (row.property == property || row.property == 0)) return &row;
    }
  }
  return nullptr;
}

struct Found {
  const MovieProperty* row;
  PropertyInfo info;
};

OSErr find(Movie movie, OSType propertyClass, OSType property, Found* found) {
  if (!isMovie(movie)) return invalidMovie;
  found->row = find(propertyClass, property);
  if (!found->row) return noSuchProperty;
  found->info = found->row->info;
  return found->row->inform ? found->row->inform(movie, property, &found->info) : OSErr{noErr};
}

}  // namespace

OSErr KMGetMoviePropertyInfo_priv(Movie movie, OSType propertyClass, OSType property, OSType* type,
                                  std::uint32_t* size, std::uint32_t* flags) {
  Found found{};
  const OSErr error = find(movie, propertyClass, property, &found);
  if (error != noErr) return error;
  if (type) *type = found.info.type;
  if (size) *size = found.info.size;
  if (flags) *flags = found.info.flags;
  return noErr;
}

OSErr KMGetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                              void* value, std::uint32_t* sizeUsed) {
  Found found{};
  const OSErr error = find(movie, propertyClass, property, &found);
  if (error != noErr) return error;
  if (size < found.info.size) return bufferTooSmall;
  if (!(found.info.flags & propertyIsReadable)) return propertyNotAvailable;
  if (!found.row->get) return noSuchProperty;
  if (!value) return paramErr;
  return found.row->get({movie, propertyClass, property, size, value, sizeUsed});
}

OSErr KMSetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                              const void* value) {
  Found found{};
  OSErr error = find(movie, propertyClass, property, &found);
  if (error != noErr) return error;
  if (size != found.info.size) return bufferTooSmall;
  if (!(found.info.flags & propertyIsWritable)) return propertyIsReadOnly;
  if (!found.row->set) return noSuchProperty;
  if (!value && !found.row->valueMayBeMissing) return paramErr;
  error = found.row->set({movie, propertyClass, property, size, value});
  if (error == noErr && found.info.flags & propertyNotifies && !found.row->notifiesItself) {
    notifyMovieListeners(movie, propertyClass, property);
  }
  return error;
}

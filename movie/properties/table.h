// The tables of movie properties. Each row says what one property is, and how it is read and set.
#pragma once

#include <span>

#include "dataobjects/property_table.h"
#include "host/component_call.h"
#include "kinemo/types.h"

using PropertyRead = ReadOf<Movie>;
using PropertyWrite = WriteOf<Movie>;
using MovieRow = PropertyRow<Movie>;

inline constexpr std::uint32_t address = sizeof(void*);  // the size of objects and handles

// 'moov', 'chap' and 'kdbg': the movie itself.
std::span<const MovieRow> ownProperties();
// 'ctxt', 'cach', 'netw', 'pkey', 'wire', and those above that lie in the work context.
std::span<const MovieRow> keptProperties();
std::span<const MovieRow> performanceProperties();  // 'perf'
std::span<const MovieRow> pictureProperties();      // 'visu'
std::span<const MovieRow> soundProperties();        // 'audi' and 'auch'

// For components that have nothing to say about a property.
inline bool isUnknownProperty(ComponentResult result) {
  return notImplemented(result) || result == noSuchProperty;
}

// Tells the media handlers of all tracks. The first error is recorded; a handler that does not know the
// property is passed over.
void setMediaProperty(Movie movie, OSType propertyClass, OSType property, std::uint32_t size,
                      const void* value);

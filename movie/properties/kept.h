// Properties whose value lies in the movie's work context.
#pragma once

#include "kinemo/work_context.h"
#include "movie/properties/table.h"
#include "movie/records.h"

// Stores a number. The second form is for core objects, which the work context retains.
[[nodiscard]] OSErr keep(const PropertyWrite& write);
[[nodiscard]] OSErr keepObject(const PropertyWrite& write);

template <typename T>
T keptValue(Movie movie, OSType propertyClass, OSType property, T otherwise) {
  T value{};
  KMWorkContext context = (*movie)->workContext;
  const bool isThere = context && KMWorkContextGetValue(context, propertyClass, property, sizeof value,
                                                        &value, nullptr) == noErr;
  return isThere ? value : otherwise;
}

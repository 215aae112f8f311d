// For types whose records keep their C++ members in a struct `Fields fields`: `init` and `finalize`.
#pragma once

#include <new>

#include "host/mirel/runtime.h"

template <typename Record>
void beginFields(void* object) {
  using Fields = typename Record::Fields;
  new (&static_cast<Record*>(object)->fields) Fields;
}

template <typename Record>
void endFields(void* object) {
  using Fields = typename Record::Fields;
  static_cast<Record*>(object)->fields.~Fields();
}

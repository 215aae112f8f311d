// How drawing calls reach the port's procedures.
#pragma once

#include "host/grevel/port.h"

extern const GVProcs standardProcedures;

// Calls the current port's procedure of a kind, or the standard one where it has none:
// callProcedure<&GVProcs::rect>(paintVerb, &rect).
template <auto kind, typename... Arguments>
auto callProcedure(const Arguments&... arguments) {
  const GVProcs* own = currentPort()->procedures;
  const auto procedure = own && own->*kind ? own->*kind : standardProcedures.*kind;
  return procedure(arguments...);
}

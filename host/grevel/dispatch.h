// How drawing calls reach the port's procedures.
#pragma once

#include "host/grevel/port.h"

extern const GVProcs standardProcedures;

// The current port's procedure of a kind, the standard one where it has none: portProcedure(&GVProcs::bits).
template <typename Procedure>
Procedure portProcedure(Procedure GVProcs::*kind) {
  const GVProcs* own = currentPort()->procedures;
  return own && own->*kind ? own->*kind : standardProcedures.*kind;
}
